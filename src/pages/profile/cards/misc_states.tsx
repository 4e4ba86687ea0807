import { observer } from "mobx-react-lite";
import { CardErrorMessage, LoadingSkeleton } from "../../../widgets/common/status_messages.tsx";
import type { CardProps } from "./card_props.ts";

/** Shows a loading placeholder, or the error, until the slowly changing data is loaded. */
export const MiscLoadingOrError = observer(({ page: { miscError }, rows }: CardProps & { rows?: number }) =>
  miscError ? <CardErrorMessage text={`Error: ${miscError.zendraErrorDetails}`} /> : <LoadingSkeleton rows={rows} />,
);

/** Warns that the slowly changing data is old because newer requests failed. */
export const StaleMiscWarning = observer(({ page: { miscError, miscFetchedAt, formatTime } }: CardProps) =>
  miscError ? (
    <CardErrorMessage text={`As of ${formatTime(new Date(miscFetchedAt))}. Error: ${miscError.zendraErrorDetails}`} />
  ) : null,
);
