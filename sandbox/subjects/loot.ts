import { permanentNpcNames } from "../../src/config/npc_names.ts";
import { getLootLevel } from "../../src/services/loot_levels.ts";
import { seededInteger } from "../seeded_random.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";

/** Ids of the bosses in joint attacks, in the order in which they are attacked. */
const jointAttackBossIds = [19, 15, 4];
/** Bosses that are attacked at other times. */
const separatelyAttackedBossIds = [20, 21];
const trackedBossIds = [4, 15, 19, 20, 21];

/** Time between two joint attacks. Long enough for a boss to leave hospital and reach the highest loot level. */
const jointAttackIntervalSeconds = 10 * hourSeconds;
const jointAttackDurationSeconds = 10 * minuteSeconds;
/** Time after a joint attack before the next one is announced. */
const secondsFromAttackToNextAnnouncement = 30 * minuteSeconds;

const romanNumerals = ["I", "II", "III", "IV", "V"];

/** A simulated defeat of a boss. The times are epoch seconds. */
export interface BossDefeat {
  defeatIndex: number;
  at: number;
  releasedAt: number;
}

/** Returns the last simulated defeat of a boss. Attacks by players aren't included. */
export function getLastSimulatedDefeat(world: World, { id }: Player): BossDefeat {
  const attackOffset = separatelyAttackedBossIds.includes(id)
    ? seededInteger(0, jointAttackIntervalSeconds, "boss", id)
    : (jointAttackBossIds.indexOf(id) + 1) * 2 * minuteSeconds;
  const n = Math.floor((world.nowSeconds() - attackOffset) / jointAttackIntervalSeconds);
  const at = n * jointAttackIntervalSeconds + attackOffset;
  return { defeatIndex: n, at, releasedAt: at + seededInteger(30, 120, "ward", id, n) * minuteSeconds };
}

const getReleaseTime = (world: World, boss: Player) =>
  Math.max(getLastSimulatedDefeat(world, boss).releasedAt, boss.storedStatusCauses?.hospital?.until ?? 0);

/** Returns the loot level as text for a boss outside hospital, and "" for everybody else. */
export function getLootLevelText(world: World, player: Player): string {
  const level = world.isLootBoss(player) ? getLootLevel(getReleaseTime(world, player), world.clock.now()) : 0;
  return level > 0 ? `Loot level ${romanNumerals[level - 1]}` : "";
}

const getReleaseTimeEntries = (world: World) =>
  trackedBossIds.map((id) => [String(id), getReleaseTime(world, world.getPlayer(id)!)] as const);

/** Returns the data about bosses that the app's cloud provides. */
export const getCloudDataAboutBosses = (world: World) => ({
  npcs: trackedBossIds.join(", "),
  hospital: Object.fromEntries(getReleaseTimeEntries(world)),
  lootRangersActive: true,
});

/** Returns the loot service's response: the time of the next joint attack, and when each boss leaves hospital. */
function createLootResponseBody(world: World) {
  const now = world.nowSeconds();
  const secondsSinceAttack = now % jointAttackIntervalSeconds;
  const isAttackRunning = secondsSinceAttack < jointAttackDurationSeconds;
  const isNextAttackUnplanned =
    !isAttackRunning && secondsSinceAttack < jointAttackDurationSeconds + secondsFromAttackToNextAnnouncement;
  return {
    time: {
      clear: isAttackRunning || isNextAttackUnplanned ? 0 : now - secondsSinceAttack + jointAttackIntervalSeconds,
      current: now,
      attack: isAttackRunning,
      reason: isNextAttackUnplanned ? "everybody has been patched up" : null,
    },
    npcs: Object.fromEntries(
      getReleaseTimeEntries(world).map(([id, out]) => [
        id,
        { name: permanentNpcNames[id]!, hosp_out: out, clear: jointAttackBossIds.includes(Number(id)) },
      ]),
    ),
    order: jointAttackBossIds,
  };
}

/** Non-player characters that are attacked for loot. Their loot grows with the time since they left hospital. */
export const lootSubject: Subject = {
  outsideServiceHandlersByName: {
    loot: ({ world, path }) => (path === "/loot" ? { body: createLootResponseBody(world) } : undefined),
  },
};
