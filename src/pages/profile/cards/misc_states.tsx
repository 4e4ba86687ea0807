import { observer } from "mobx-react-lite";
import { CardErrorMessage, LoadingSkeleton } from "../../../widgets/common/status_messages.tsx";
import type { CardProps } from "./card_props.ts";

/** Shows a loading placeholder, or the error, until the slowly changing data is loaded. */
export const MiscLoadingOrError = observer(
  ({ page: { missingOrStaleMiscError }, rows }: CardProps & { rows?: number }) =>
    missingOrStaleMiscError ? (
      <CardErrorMessage text={`Error: ${missingOrStaleMiscError.zendraErrorDetails}`} />
    ) : (
      <LoadingSkeleton rows={rows} />
    ),
);

/** Warns that the slowly changing data is old because newer requests failed. */
export const StaleMiscWarning = observer(
  ({ page: { missingOrStaleMiscError, miscFetchedAt, formatTime } }: CardProps) =>
    missingOrStaleMiscError ? (
      <CardErrorMessage
        text={`As of ${formatTime(new Date(miscFetchedAt))}. Error: ${missingOrStaleMiscError.zendraErrorDetails}`}
      />
    ) : null,
);
