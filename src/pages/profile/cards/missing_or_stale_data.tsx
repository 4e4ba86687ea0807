import { observer } from "mobx-react-lite";
import { createFormatterForGivenTime } from "../../../providers/create_formatter_for_time.ts";
import { CardErrorMessage, LoadingSkeleton } from "../../../widgets/common/status_messages.tsx";
import type { FetchedData } from "../fetched_data.ts";
import type { CardProps } from "./card_props.ts";

/** Shows why data is missing or stale, and how old it is. Renders nothing if the data is up to date. */
export const MissingOrStaleDataError = observer(({ data }: { data: FetchedData<unknown> }) => {
  const { fetchedAt, isFetched, missingOrStaleError } = data;
  if (!missingOrStaleError) return null;
  const ageText = isFetched ? `As of ${createFormatterForGivenTime(fetchedAt).formatHourWithDaysElapsed()}. ` : "";
  return <CardErrorMessage text={`${ageText}Error: ${missingOrStaleError.zendraErrorDetails}`} />;
});

/** Shows a loading placeholder, or the error, until the slowly changing data is loaded. */
export const MiscLoadingOrError = observer(({ page: { miscProfile }, rows }: CardProps & { rows?: number }) =>
  miscProfile.missingOrStaleError ? <MissingOrStaleDataError data={miscProfile} /> : <LoadingSkeleton rows={rows} />,
);
