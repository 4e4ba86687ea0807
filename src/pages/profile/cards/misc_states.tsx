import { observer } from "mobx-react-lite";
import { CardErrorMessage, LoadingSkeleton } from "../../../widgets/common/status_messages.tsx";
import type { CardProps } from "./card_props.ts";

/** Shows a loading placeholder, or the error, until the slowly changing data is loaded. */
export const MiscLoadingOrError = observer(({ page: { staleMiscError }, rows }: CardProps & { rows?: number }) =>
  staleMiscError ? (
    <CardErrorMessage text={`Error: ${staleMiscError.zendraErrorDetails}`} />
  ) : (
    <LoadingSkeleton rows={rows} />
  ),
);

/** Warns that the slowly changing data is old because newer requests failed. */
export const StaleMiscWarning = observer(({ page: { staleMiscError, miscFetchedAt, formatTime } }: CardProps) =>
  staleMiscError ? (
    <CardErrorMessage
      text={`As of ${formatTime(new Date(miscFetchedAt))}. Error: ${staleMiscError.zendraErrorDetails}`}
    />
  ) : null,
);
