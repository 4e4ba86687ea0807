import { mdiAccountQuestionOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { CountComparison, ProfileSummary, TrainingComparison } from "../../providers/strength/training.ts";
import { ErrorMessage, LoadingMessage } from "../common/status_messages.tsx";
import { sslProbabilityByTone } from "./training_marks.tsx";
import { useRequest } from "./use_request.ts";

interface Props {
  playerId: number;
  /** Figures that were loaded before. If they have no training comparison, they are loaded again. */
  loadedFigures?: ProfileSummary;
}

/** Returns null if the game doesn't answer or has no player with this id. */
async function fetchPublicFigures(playerId: number): Promise<ProfileSummary | null> {
  const profileOrError = await the("ProfileCache").getProfile(playerId);
  return profileOrError instanceof ApiError ? null : profileOrError.summary;
}

/** Compares a player's public training figures with the user's own, and shows an estimate of the player's stats. */
export function EstimatedStats({ playerId, loadedFigures }: Props) {
  const [figures, retry] = useRequest(async () =>
    loadedFigures?.training
      ? loadedFigures
      : ((await fetchPublicFigures(playerId)) ?? (loadedFigures?.estimate ? loadedFigures : null)),
  );
  return (
    <section>
      <h2>TRAINING COMPARISON</h2>
      {figures === undefined && <LoadingMessage />}
      {figures === null && (
        <ErrorMessage title="" icon={mdiAccountQuestionOutline} text="The game sent no data about this player">
          <Button variant="outlined" onClick={retry}>
            Try again
          </Button>
        </ErrorMessage>
      )}
      {figures && <FiguresList figures={figures} />}
    </section>
  );
}

function FiguresList({ figures: { factionName, lastAction, estimate, training } }: { figures: ProfileSummary }) {
  return (
    <>
      {factionName && factionName !== "None" && <p className="k-t12 k-quiet">Faction: {factionName}</p>}
      {lastAction && <p className="k-t12 k-quiet">Online: {lastAction === "0 minutes ago" ? "now" : lastAction}</p>}
      {training ? (
        <TrainingCounts training={training} />
      ) : (
        <p className="st-row">Your own counts for comparison are missing</p>
      )}
      <p className="st-row">
        <span>&gt; Estimated stats:</span>
        <b>{estimate === "unk" ? "unknown" : estimate}</b>
      </p>
    </>
  );
}

function TrainingCounts({ training }: { training: TrainingComparison }) {
  const { xanax, refills, statEnhancers, energyDrinks, awards, sportsLabTone: sslTone, drugsTaken } = training;
  return (
    <>
      <TrainingCount label="Xanax" count={xanax} />
      <TrainingCount label="(E) Refills" count={refills} />
      <TrainingCount label="Enhancer(s)" count={statEnhancers} />
      <TrainingCount label="Cans" count={energyDrinks} />
      {awards && <TrainingCount label="Awards" count={awards} />}
      <div className="st-row">
        <span>&gt; SSL probability:</span>
        <span className={sslTone ? `k-${sslTone}` : ""}>{sslTone ? sslProbabilityByTone[sslTone] : "none"}</span>
        <p className="k-t12 k-quiet">
          [Sports Science Lab Gym]
          <br />
          Xanax: {drugsTaken.xanax} · Ecstasy: {drugsTaken.ecstasy} · LSD: {drugsTaken.lsd}
        </p>
      </div>
    </>
  );
}

function TrainingCount({ label, count: { difference, tone } }: { label: string; count: CountComparison }) {
  const amount = Math.abs(difference);
  const text = difference === 0 ? "SAME as" : difference > 0 ? `${amount} MORE than` : `${amount} LESS than`;
  return (
    <p className="st-row">
      <span>&gt; {label}:</span>
      <span className={tone ? `k-${tone}` : ""}>{text} you</span>
    </p>
  );
}
