/*
 * Gets a faction's pattern through the shared FFScouter hook and passes its hourly values to the
 * colour strip, with a placeholder while loading.
 */
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { LoadingSkeleton } from "../common/status_messages.tsx";
import { HourlyActivityColorStrip } from "./activity_charts.tsx";
import { useFFScouterPlayerOrFactionData } from "./use_ffscouter_data.ts";

/** Shows at which hours a faction is usually active. */
export const FactionActiveHours = observer(({ factionId }: { factionId: number }) => {
  const { isLoading, data: pattern } = useFFScouterPlayerOrFactionData(
    find("FFScouterActivityController")?.factionActivityCache,
    factionId,
  );
  if (isLoading) return <LoadingSkeleton rows={1} />;
  if (pattern?.hasData) return <HourlyActivityColorStrip activityByHourOfDay={pattern.hourly()} />;
  // A pattern without data and no pattern at all are different outcomes, so each has its own text.
  return <p className="k-t12 k-quiet">{pattern ? "No activity data" : "FFScouter sent no data"}</p>;
});
