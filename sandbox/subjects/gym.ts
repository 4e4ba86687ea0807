/*
 * Keeps four battle stats on the player, lets them grow in exchange for energy, and reports them
 * on the gym page and through the API. Percentage modifiers are worked out anew from education,
 * faction and home for each response; they change neither the stored stats nor the total. A posted
 * training goes through one function that checks the request, raises the stat and writes back the
 * remaining energy. The old API format is the same function for v1 and v2.
 */
import { type ApiCall, requireOwnPlayer } from "../api_call.ts";
import { requireNumber } from "../control_fields.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawButton, drawPostForm } from "../site/page.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import type { World } from "../world.ts";
import { getBar, setBar } from "./bars.ts";
import { getUnableToActReason } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    strength: number;
    defense: number;
    speed: number;
    dexterity: number;
  }
}

/**
 * The order here is the order of the keys in the API responses. The list also decides which posted
 * names can be trained.
 */
export const statNames = ["strength", "speed", "dexterity", "defense"] as const;
type StatName = (typeof statNames)[number];

export const getTotalStats = (player: Player) => player.strength + player.defense + player.speed + player.dexterity;

/** Returns the bonuses and penalties on a battle stat, in percent. */
function getModifiersOfBattleStat(player: Player, stat: StatName) {
  // One percent per earlier course, at most 20: 7 courses give 7, 35 give 20. Without any course
  // the value is 0, and the filter below drops the entry.
  const statEffects = [{ value: Math.min(20, player.earlierCourseIds.length), reason: "from education" }];
  if (player.faction)
    statEffects.push({
      value: seededInteger(1, 15, stat, player.faction),
      reason: "from your faction's training hall",
    });
  if (stat === "speed" && player.ownedPropertyKind > 2)
    statEffects.push({ value: -3, reason: "from too many stairs at home" });
  return statEffects
    .filter(({ value }) => value !== 0)
    .map(({ value, reason }) => ({
      value,
      effect: `${value > 0 ? "+" : ""}${value}% ${stat} ${reason}`,
      type: "general",
    }));
}
const sumModifiersOfBattleStat = (player: Player, stat: StatName) =>
  getModifiersOfBattleStat(player, stat).reduce((sum, { value }) => sum + value, 0);

/**
 * Flat format: each stat gives three keys, such as "speed", "speed_modifier" with the summed
 * percentage, and "speed_info" with the texts.
 */
function getBattleStatsV1(call: ApiCall): ApiResponse {
  const player = requireOwnPlayer(call);
  return Object.fromEntries([
    ...statNames.map((stat) => [stat, player[stat]]),
    ["total", getTotalStats(player)],
    ...statNames.map((stat) => [`${stat}_modifier`, sumModifiersOfBattleStat(player, stat)]),
    ...statNames.map((stat) => [`${stat}_info`, getModifiersOfBattleStat(player, stat).map(({ effect }) => effect)]),
  ]);
}

function trainStat(world: World, player: Player, stat: string): string {
  // Narrows the posted text to a known stat name, so that the addition below can't touch another
  // field of the player.
  const statName = statNames.find((one) => one === stat);
  if (!statName) return "There is no such machine.";
  const blockedReason = getUnableToActReason(world, player);
  if (blockedReason) return blockedReason;
  const energy = getBar(world, player, "energy").current;
  if (energy < 5) return "You are too tired to train.";
  // Spends all energy in steps of 5. With 33 energy and a stat of 10,000, there are 6 trainings,
  // each worth 5 + 10,000 / 2,000 = 10, so the gain is 60 and 3 energy remain.
  const trainingCount = Math.floor(energy / 5);
  const statGain = Math.round(trainingCount * (5 + player[statName] / 2_000));
  player[statName] += statGain;
  setBar(world, player, "energy", energy % 5);
  return `You trained ${trainingCount} times and gained ${statGain.toLocaleString("en-US")} ${statName}.`;
}

/**
 * The starting value doubles with every 5 levels. At level 10 and a random number of 0.4 it is 2
 * ** 8 * 1 * 10 = 2,560. Stat and id are the seed, so a player's four stats differ.
 */
const createInitialStatGetter = (stat: StatName) =>
  createInitialValueGetterByOwnerName<Player, number>(
    () => ({ PietNovice: 10 }),
    ({ id, level }) => Math.round(2 ** (6 + level / 5) * (0.6 + getSeededRandomNumber(stat, id)) * 10),
  );

export const gymSubject: Subject = {
  initialPlayerValueGetters: {
    strength: createInitialStatGetter("strength"),
    defense: createInitialStatGetter("defense"),
    speed: createInitialStatGetter("speed"),
    dexterity: createInitialStatGetter("dexterity"),
  },
  v1Selections: { user: { battlestats: getBattleStatsV1 } },
  v2UserSelections: {
    battlestats: {
      newFormat: ({ caller }) => ({
        battlestats: {
          ...Object.fromEntries(
            statNames.map((stat) => [
              stat,
              {
                value: caller[stat],
                modifier: sumModifiersOfBattleStat(caller, stat),
                modifiers: getModifiersOfBattleStat(caller, stat),
              },
            ]),
          ),
          total: getTotalStats(caller),
        },
      }),
      oldFormat: getBattleStatsV1,
    },
  },
  pages: [
    {
      path: "gym.php",
      title: "Gym",
      draw: ({ world, player }) => html`<p>You have ${getBar(world, player, "energy").current} energy.</p>
      ${drawPostForm(
        (["strength", "defense", "speed", "dexterity"] as const).map(
          (stat) =>
            html`<p class="choice"><span>${stat}: ${player[stat].toLocaleString("en-US")}</span> ${drawButton("Train", "train", stat)}</p>`,
        ),
      )}`,
      // A form without "train" gives "", which matches no stat and is refused.
      handleForm: ({ world, player }, sentForm) => trainStat(world, player, sentForm.get("train") ?? ""),
    },
  ],
  cityMapEntries: [["Getting by", "gym.php", "Gym"]],
  playerPropertySetters: {
    strength(_, player, value) {
      player.strength = requireNumber(value, "strength");
    },
  },
};
