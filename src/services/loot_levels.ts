/** Seconds from a boss's release from hospital until its loot reaches each level. */
const offsets = [0, 1_800, 5_400, 12_600, 27_000];

export const lootLevels = offsets.map((_, place) => place + 1);

/** In milliseconds since the epoch; the release is in seconds. */
export const levelStart = (released: number, level: number): number => (released + offsets[level - 1]!) * 1000;

/** 0: in hospital. At the very second of a new level the last one still holds. */
export const lootLevelAt = (released: number, now: number): number =>
  lootLevels.filter((level) => levelStart(released, level) < now).length;
