import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { Skeleton } from "../common/states.tsx";
import { Heatmap } from "./activity_drawings.tsx";
import { useAnswer } from "./use_answer.ts";

/** Shows at which hours a faction is usually active. */
export const FactionActivity = observer(({ factionId }: { factionId: number }) => {
  const { loading, answer: pattern } = useAnswer(find("FFScouterActivityController")?.factions, factionId);
  if (loading) return <Skeleton rows={1} />;
  if (pattern?.hasData) return <Heatmap hours={pattern.hourly()} />;
  return <p className="k-t12 k-quiet">{pattern ? "No activity data" : "FFScouter sent no data"}</p>;
});
