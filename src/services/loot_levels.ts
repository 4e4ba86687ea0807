import type { Status } from "../models/profile/shared_blocks.ts";

/** Seconds from a boss's release from hospital until each loot level begins. */
const levelStartSecondsAfterRelease = [0, 1_800, 5_400, 12_600, 27_000];

export const lootLevelNumbers = levelStartSecondsAfterRelease.map((_, index) => index + 1);

/** If the game's release time of a boss is later than the database's by more than this, the game's time is used. */
const maxDatabaseReleaseTimeErrorSeconds = 60;

/** Returns when a boss leaves or left hospital, in epoch seconds. `status`: the boss's present status in the game. */
export function getBossReleaseTime(databaseReleaseTime: number, status: Pick<Status, "until"> | null): number {
  const until = status?.until ?? 0;
  return databaseReleaseTime < until - maxDatabaseReleaseTimeErrorSeconds ? until : databaseReleaseTime;
}

/** Returns when a loot level begins, in epoch milliseconds. `releasedAt` is in epoch seconds. */
export const getLevelStartMs = (releasedAt: number, level: number): number =>
  (releasedAt + levelStartSecondsAfterRelease[level - 1]!) * 1000;

/**
 * Returns the boss's current loot level; 0 means that the boss is in hospital. A new level counts from one millisecond
 * after its start.
 */
export const getLootLevel = (releasedAt: number, now: number): number =>
  lootLevelNumbers.filter((level) => getLevelStartMs(releasedAt, level) < now).length;
