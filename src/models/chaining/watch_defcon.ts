/** The chain watcher's alert levels. "apiFail" means that the game doesn't respond. */
export const watchDefconLevelNames = [
  "cooldown",
  "green1",
  "green2",
  "orange1",
  "orange2",
  "red1",
  "red2",
  "panic",
  "off",
  "apiFail",
] as const;

export type WatchDefcon = (typeof watchDefconLevelNames)[number];
