import { mdiAccountQuestionOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { Compared, PublicFigures, Training } from "../../providers/strength/training.ts";
import { Loading, Problem } from "../common/states.tsx";
import { probability } from "./training_marks.tsx";
import { useAsked } from "./use_asked.ts";

interface Props {
  playerId: number;
  /** What whoever opened this knows already; without a comparison there may be more by now. */
  given?: PublicFigures;
}

/** Null: the game doesn't answer, or knows nobody with this id. */
async function ask(playerId: number): Promise<PublicFigures | null> {
  const reading = await the("ProfileReadings").get(playerId);
  return reading instanceof ApiError ? null : reading.figures;
}

/** What the game tells everybody, beside the player's own counts. */
export function EstimatedStats({ playerId, given }: Props) {
  const [figures, again] = useAsked(async () =>
    given?.training ? given : ((await ask(playerId)) ?? (given?.estimate ? given : null)),
  );
  return (
    <section>
      <h2>TRAINING COMPARISON</h2>
      {figures === undefined && <Loading />}
      {figures === null && (
        <Problem title="" icon={mdiAccountQuestionOutline} text="The game told nothing of this player">
          <Button variant="outlined" onClick={again}>
            Try again
          </Button>
        </Problem>
      )}
      {figures && <Figures figures={figures} />}
    </section>
  );
}

function Figures({ figures: { factionName, lastAction, estimate, training } }: { figures: PublicFigures }) {
  return (
    <>
      {factionName && factionName !== "None" && <p className="k-t12 k-quiet">Faction: {factionName}</p>}
      {lastAction && <p className="k-t12 k-quiet">Online: {lastAction === "0 minutes ago" ? "now" : lastAction}</p>}
      {training ? <Counts training={training} /> : <p className="st-row">Your own counts for comparison are missing</p>}
      <p className="st-row">
        <span>&gt; Estimated stats:</span>
        <b>{estimate === "unk" ? "unknown" : estimate}</b>
      </p>
    </>
  );
}

function Counts({ training }: { training: Training }) {
  const { xanax, refills, enhancers, cans, awards, gymLock, taken } = training;
  return (
    <>
      <Count label="Xanax" count={xanax} />
      <Count label="(E) Refills" count={refills} />
      <Count label="Enhancer(s)" count={enhancers} />
      <Count label="Cans" count={cans} />
      {awards && <Count label="Awards" count={awards} />}
      <div className="st-row">
        <span>&gt; SSL probability:</span>
        <span className={gymLock ? `k-${gymLock}` : ""}>{gymLock ? probability[gymLock] : "none"}</span>
        <p className="k-t12 k-quiet">
          [Sports Science Lab Gym]
          <br />
          Xanax: {taken.xanax} · Ecstasy: {taken.ecstasy} · LSD: {taken.lsd}
        </p>
      </div>
    </>
  );
}

function Count({ label, count: { difference, tone } }: { label: string; count: Compared }) {
  const amount = Math.abs(difference);
  const text = difference === 0 ? "SAME as" : difference > 0 ? `${amount} MORE than` : `${amount} LESS than`;
  return (
    <p className="st-row">
      <span>&gt; {label}:</span>
      <span className={tone ? `k-${tone}` : ""}>{text} you</span>
    </p>
  );
}
