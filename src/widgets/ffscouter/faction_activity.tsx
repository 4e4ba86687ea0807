import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { Ghost } from "../common/states.tsx";
import { Heatmap } from "./activity_drawings.tsx";
import { useAnswer } from "./use_answer.ts";

/** At which hours a faction is usually busy. */
export const FactionActivity = observer(({ factionId }: { factionId: number }) => {
  const { loading, answer: pattern } = useAnswer(find("FFScouterActivityController")?.factions, factionId);
  if (loading) return <Ghost rows={1} />;
  return pattern?.hasData ? <Heatmap hours={pattern.hourly()} /> : <p className="k-t12 k-quiet">No activity data</p>;
});
