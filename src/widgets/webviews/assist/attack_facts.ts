import { find, the } from "../../../config/registry.ts";
import type { OtherProfileKuvo } from "../../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import type { AttackAssist } from "../../../providers/cloud/firebase_functions.ts";
import type { Spy } from "../../../providers/spies/spy.ts";
import { estimateStats } from "../../../providers/strength/training.ts";
import { readTimestamp } from "../../../services/time_formatter.ts";
import { formatBigNumbers } from "../../../utils/numbers.ts";
import { withTimeout } from "../../../utils/with_timeout.ts";

/** Whoever calls for help is in the middle of a fight: what takes longer is left out. */
const longestMs = 4_000;

/** What can be left out, in the order in which the choice is stored. */
export const factChoices = ["life", "age", "estimatedStats", "exactStats", "ffsStats", "fairFight", "xanax"] as const;
export type FactChoice = (typeof factChoices)[number];

const counts = ["xanax", "refills", "drinks"] as const;
/** For a count that isn't known or not told. */
const unknown = "unk";

const nothingKnown = {
  attackName: "",
  attackLevel: "",
  attackLife: "",
  attackAge: "",
  estimatedStats: "",
  exactStats: "",
  ffsStats: "",
  fairFight: "",
  xanax: unknown,
  refills: unknown,
  drinks: unknown,
};

const seen = (value: number) => (value === -1 ? "?" : formatBigNumbers(value));

function spyText({ total, strength, speed, defense, dexterity, updatedAt: updated }: Spy): string {
  const single = [strength, speed, defense, dexterity].map(({ value }) => seen(value));
  const [str, spd, def, dex] = single;
  const age = updated ? `, updated ${readTimestamp(updated)}` : "";
  return `${seen(total.value)} (STR ${str}, SPD ${spd}, DEF ${def}, DEX ${dex})${age}`;
}

function profileFacts(profile: OtherProfileKuvo) {
  const { name, level, age, lifeCurrent, lifeMaximum, personalStats } = profile;
  const xanax = String(personalStats?.xanax ?? "?");
  const refills = String(personalStats?.energyRefills ?? "?");
  const drinks = String(personalStats?.energyDrinks ?? "?");
  const uses = `- Xanax: ${xanax}\n- Refills (E): ${refills}\n- Drinks (E): ${drinks}`;
  const spy = find("SpiesController")?.find(String(profile.playerId), name);
  return {
    attackName: name,
    attackLevel: String(level),
    attackLife: `${lifeCurrent ?? "?"} / ${lifeMaximum ?? "?"}`,
    attackAge: String(age),
    estimatedStats: `${estimateStats(profile)}\n${uses}\n(tap to get a comparison with you)`,
    exactStats: spy ? spyText(spy) : "",
    xanax,
    refills,
    drinks,
  };
}

async function scoreFacts(playerId: number) {
  const scores = the("SettingsProvider").preferFFScouterOverEstimated && find("FFScouterCacheController");
  if (!scores) return {};
  await scores.ensureFresh([playerId]);
  const entry = scores.get(playerId);
  if (!entry) return {};
  return { ffsStats: entry.displayText, fairFight: entry.fairFight === null ? "" : `${entry.fairFight.toFixed(2)}x` };
}

/** What the app knows of somebody whom the player is fighting. */
export async function attackFacts(playerId: number): Promise<AttackAssist> {
  const soon = <T>(work: Promise<T>) => withTimeout(work, longestMs, new Error("late")).catch(() => null);
  const [profile, scores] = await Promise.all([
    soon(ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) })),
    soon(scoreFacts(playerId)),
    // They may be looked at for the first time.
    soon(Promise.resolve(find("SpiesController")?.loaded)),
  ]);
  const isKnown = profile !== null && !(profile instanceof ApiError);
  return { attackId: String(playerId), ...nothingKnown, ...(isKnown && profileFacts(profile)), ...scores };
}

/** What the dialog has to say of each; empty: nothing is known, and there is nothing to choose. */
export function factText(facts: AttackAssist, choice: FactChoice): string {
  switch (choice) {
    case "life":
      return facts.attackLife;
    case "age":
      return facts.attackAge && `${facts.attackAge} days`;
    case "estimatedStats":
      // The counts have a line of their own.
      return facts.estimatedStats.split("\n- Xanax:")[0]!.trim();
    case "xanax":
      return counts.every((count) => facts[count] === unknown)
        ? ""
        : `X:${facts.xanax}  R:${facts.refills}  D:${facts.drinks}`;
    default:
      return facts[choice];
  }
}

/** What the faction is told. */
export function chosenFacts(facts: AttackAssist, has: (choice: FactChoice) => boolean): AttackAssist {
  const told = (choice: FactChoice, text: string) => (has(choice) ? text : "");
  const { xanax, refills, drinks } = has("xanax") ? facts : nothingKnown;
  return {
    ...facts,
    attackLevel: has("life") || has("age") ? facts.attackLevel : "",
    attackLife: told("life", facts.attackLife),
    attackAge: told("age", facts.attackAge),
    estimatedStats: told("estimatedStats", facts.estimatedStats),
    exactStats: told("exactStats", facts.exactStats),
    ffsStats: told("ffsStats", facts.ffsStats),
    fairFight: told("fairFight", facts.fairFight),
    xanax,
    refills,
    drinks,
  };
}
