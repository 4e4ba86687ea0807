/*
 * Shows how a player's training figures differ from the user's, together with an estimate of the
 * player's stats. The top component gets a summary, either the one passed in or one from
 * ProfileCache, and shows a loading message, an error with a retry button, or the rows. The
 * components below it only turn the summary into text and leave out or replace what is missing.
 */
import { mdiAccountQuestionOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { CountComparison, ProfileSummary, TrainingComparisonWithUser } from "../../providers/strength/training.ts";
import { ErrorMessage, LoadingMessage } from "../common/status_messages.tsx";
import { sportsLabTrainingProbabilityByTone } from "./training_comparison_line.tsx";
import { useResponseAndRetry } from "./use_request.ts";

interface Props {
  playerId: number;
  /** A summary that was loaded before. Without a training comparison, it is loaded again. */
  loadedSummary?: ProfileSummary;
}

/** Returns null if the game doesn't answer or has no player with this id. */
async function fetchProfileSummary(playerId: number): Promise<ProfileSummary | null> {
  // An ApiError arrives as a returned value, not as an exception, so it has to be told apart by
  // its class.
  const profileOrError = await the("ProfileCache").getProfileWithSummary(playerId);
  return profileOrError instanceof ApiError ? null : profileOrError.summary;
}

/** Compares a player's public training figures with the user's own, and shows an estimate of the player's stats. */
export function TrainingComparisonAndEstimate({ playerId, loadedSummary }: Props) {
  // A loaded summary with a comparison is used without a request. Otherwise the profile is
  // fetched, and if that fails, an earlier summary that has at least an estimate is better than an
  // error. The result is undefined while loading and null if there is nothing to show, and the
  // checks below rely on that difference.
  const [summary, retry] = useResponseAndRetry(async () =>
    loadedSummary?.trainingComparison
      ? loadedSummary
      : ((await fetchProfileSummary(playerId)) ?? (loadedSummary?.estimate ? loadedSummary : null)),
  );
  return (
    <section>
      <h2>TRAINING COMPARISON</h2>
      {summary === undefined && <LoadingMessage />}
      {summary === null && (
        <ErrorMessage title="" icon={mdiAccountQuestionOutline} text="The game sent no data about this player">
          <Button variant="outlined" onClick={retry}>
            Try again
          </Button>
        </ErrorMessage>
      )}
      {summary && <ProfileSummaryList summary={summary} />}
    </section>
  );
}

function ProfileSummaryList({
  summary: { factionName, lastActionRelative, estimate, trainingComparison },
}: {
  summary: ProfileSummary;
}) {
  // "None" as faction and "unk" as estimate are ordinary strings that stand for a missing value,
  // so a check for empty text would not catch them.
  return (
    <>
      {factionName && factionName !== "None" && <p className="k-t12 k-quiet">Faction: {factionName}</p>}
      {lastActionRelative && (
        <p className="k-t12 k-quiet">Online: {lastActionRelative === "0 minutes ago" ? "now" : lastActionRelative}</p>
      )}
      {trainingComparison ? (
        <TrainingComparisonRows training={trainingComparison} />
      ) : (
        <p className="st-row">Counts for comparison are missing</p>
      )}
      <p className="st-row">
        <span>&gt; Estimated stats:</span>
        <b>{estimate === "unk" ? "unknown" : estimate}</b>
      </p>
    </>
  );
}

function TrainingComparisonRows({ training }: { training: TrainingComparisonWithUser }) {
  const {
    xanax,
    refills,
    statEnhancers,
    energyDrinks,
    awardCountComparison,
    sportsLabTrainingProbabilityTone: sslTone,
    otherPlayerDrugCounts,
  } = training;
  // The award row is left out if there is no comparison of awards. Without a tone, the probability
  // reads "none" and has no colour. The drug counts in brackets are the other player's own totals,
  // not differences from the user.
  return (
    <>
      <TrainingComparisonRow label="Xanax" count={xanax} />
      <TrainingComparisonRow label="(E) Refills" count={refills} />
      <TrainingComparisonRow label="Enhancer(s)" count={statEnhancers} />
      <TrainingComparisonRow label="Cans" count={energyDrinks} />
      {awardCountComparison && <TrainingComparisonRow label="Awards" count={awardCountComparison} />}
      <div className="st-row">
        <span>&gt; SSL probability:</span>
        <span className={sslTone ? `k-${sslTone}` : ""}>
          {sslTone ? sportsLabTrainingProbabilityByTone[sslTone] : "none"}
        </span>
        <p className="k-t12 k-quiet">
          [Sports Science Lab Gym]
          <br />
          Xanax: {otherPlayerDrugCounts.xanax} · Ecstasy: {otherPlayerDrugCounts.ecstasy} · LSD:{" "}
          {otherPlayerDrugCounts.lsd}
        </p>
      </div>
    </>
  );
}

/**
 * The difference is seen from the other player: 5 gives "5 MORE than you", -3 gives "3 LESS than
 * you", and 0 gives "SAME as you". The sign is expressed by the word, so the amount is absolute.
 */
function TrainingComparisonRow({ label, count: { difference, tone } }: { label: string; count: CountComparison }) {
  const amount = Math.abs(difference);
  const text = difference === 0 ? "SAME as" : difference > 0 ? `${amount} MORE than` : `${amount} LESS than`;
  return (
    <p className="st-row">
      <span>&gt; {label}:</span>
      <span className={tone ? `k-${tone}` : ""}>{text} you</span>
    </p>
  );
}
