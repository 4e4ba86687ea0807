import { find, the } from "../../../config/registry.ts";
import type { OtherProfileKuvo } from "../../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import type { AttackAssistRequest } from "../../../providers/cloud/firebase_functions.ts";
import type { Spy } from "../../../providers/spies/spy.ts";
import { estimateStatsFromProfile } from "../../../providers/strength/training.ts";
import { readTimestamp } from "../../../services/time_formatter.ts";
import { formatBigNumbers } from "../../../utils/numbers.ts";
import { withTimeout } from "../../../utils/with_timeout.ts";

/** Maximum time for collecting the data. The user is in a fight, so slower data is left out. */
const maxFetchMs = 4_000;

/** The data that can be left out of the request. The stored setting lists them in this order. */
export const optionalFactNames = [
  "life",
  "age",
  "estimatedStats",
  "exactStats",
  "ffsStats",
  "fairFight",
  "xanax",
] as const;
export type OptionalFactName = (typeof optionalFactNames)[number];

const usageCountFactNames = ["xanax", "refills", "drinks"] as const;
/** Value of a count that is unknown or left out. */
const unknownCountText = "unk";

const emptyFacts = {
  attackName: "",
  attackLevel: "",
  attackLife: "",
  attackAge: "",
  estimatedStats: "",
  exactStats: "",
  ffsStats: "",
  fairFight: "",
  xanax: unknownCountText,
  refills: unknownCountText,
  drinks: unknownCountText,
};

const formatStat = (value: number) => (value === -1 ? "?" : formatBigNumbers(value));

function formatSpyStats({ total, strength, speed, defense, dexterity, updatedAt: updated }: Spy): string {
  const statTexts = [strength, speed, defense, dexterity].map(({ value }) => formatStat(value));
  const [str, spd, def, dex] = statTexts;
  const age = updated ? `, updated ${readTimestamp(updated)}` : "";
  return `${formatStat(total.value)} (STR ${str}, SPD ${spd}, DEF ${def}, DEX ${dex})${age}`;
}

function getProfileAndSpyFacts(profile: OtherProfileKuvo) {
  const { name, level, age, lifeCurrent, lifeMaximum, personalStats } = profile;
  const xanax = String(personalStats?.xanax ?? "?");
  const refills = String(personalStats?.energyRefills ?? "?");
  const drinks = String(personalStats?.energyDrinks ?? "?");
  const usageText = `- Xanax: ${xanax}\n- Refills (E): ${refills}\n- Drinks (E): ${drinks}`;
  const spy = find("SpiesController")?.findSpy(String(profile.playerId), name);
  return {
    attackName: name,
    attackLevel: String(level),
    attackLife: `${lifeCurrent ?? "?"} / ${lifeMaximum ?? "?"}`,
    attackAge: String(age),
    estimatedStats: `${estimateStatsFromProfile(profile)}\n${usageText}\n(tap to get a comparison with you)`,
    exactStats: spy ? formatSpyStats(spy) : "",
    xanax,
    refills,
    drinks,
  };
}

async function fetchFfScouterFacts(playerId: number) {
  const scoreCache = the("SettingsProvider").preferFFScouterOverEstimated && find("FFScouterCacheController");
  if (!scoreCache) return {};
  await scoreCache.ensureFresh([playerId]);
  const playerScore = scoreCache.get(playerId);
  if (!playerScore) return {};
  return {
    ffsStats: playerScore.displayText,
    fairFight: playerScore.fairFight === null ? "" : `${playerScore.fairFight.toFixed(2)}x`,
  };
}

/** Collects the opponent's data for a request for help. Data that can't be fetched in time is left out. */
export async function fetchFactsForAssistRequest(playerId: number): Promise<AttackAssistRequest> {
  const resolveNullOnTimeout = <T>(work: Promise<T>) =>
    withTimeout(work, maxFetchMs, new Error("late")).catch(() => null);
  const [profile, ffScouterFacts] = await Promise.all([
    resolveNullOnTimeout(ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) })),
    resolveNullOnTimeout(fetchFfScouterFacts(playerId)),
    // Waits for the saved spy reports, which may not be loaded yet.
    resolveNullOnTimeout(Promise.resolve(find("SpiesController")?.whenLoaded)),
  ]);
  const hasProfile = profile !== null && !(profile instanceof ApiError);
  return {
    attackId: String(playerId),
    ...emptyFacts,
    ...(hasProfile && getProfileAndSpyFacts(profile)),
    ...ffScouterFacts,
  };
}

/** Returns the text for one kind of data in the dialog; empty if it is unknown. */
export function getFactText(facts: AttackAssistRequest, choice: OptionalFactName): string {
  switch (choice) {
    case "life":
      return facts.attackLife;
    case "age":
      return facts.attackAge && `${facts.attackAge} days`;
    case "estimatedStats":
      // Leaves out the numbers of used items, which have their own line.
      return facts.estimatedStats.split("\n- Xanax:")[0]!.trim();
    case "xanax":
      return usageCountFactNames.every((count) => facts[count] === unknownCountText)
        ? ""
        : `X:${facts.xanax}  R:${facts.refills}  D:${facts.drinks}`;
    default:
      return facts[choice];
  }
}

/** Returns the data without the kinds that the user has deselected. */
export function removeDeselectedFacts(
  facts: AttackAssistRequest,
  isChosen: (choice: OptionalFactName) => boolean,
): AttackAssistRequest {
  const keepIfChosen = (choice: OptionalFactName, text: string) => (isChosen(choice) ? text : "");
  const { xanax, refills, drinks } = isChosen("xanax") ? facts : emptyFacts;
  return {
    ...facts,
    attackLevel: isChosen("life") || isChosen("age") ? facts.attackLevel : "",
    attackLife: keepIfChosen("life", facts.attackLife),
    attackAge: keepIfChosen("age", facts.attackAge),
    estimatedStats: keepIfChosen("estimatedStats", facts.estimatedStats),
    exactStats: keepIfChosen("exactStats", facts.exactStats),
    ffsStats: keepIfChosen("ffsStats", facts.ffsStats),
    fairFight: keepIfChosen("fairFight", facts.fairFight),
    xanax,
    refills,
    drinks,
  };
}
