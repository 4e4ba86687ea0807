import type { WatchDefcon } from "../../models/chaining/watch_defcon.ts";

export interface LevelLook {
  /** Around the app and beside the chain bar; two of them take turns, second by second. */
  colors: readonly [string, string?];
  /** What the player hears and reads when the level begins. */
  alarm?: { sound: string; title: string };
}

const clear = "transparent";
const red = "#f44336";
const orange = "#ff9800";
const green = "#4caf50";
export const armedColor = "#ffeb3b";

const alarm = (sound: string, title: string) => ({ sound: `../sounds/alerts/${sound}.wav`, title });

export const levelLooks: Record<WatchDefcon, LevelLook> = {
  off: { colors: [clear] },
  cooldown: { colors: ["#4fc3f7"] },
  green1: { colors: [green] },
  green2: { colors: [green, clear] },
  orange1: { colors: [orange], alarm: alarm("alert1", "RED CHAIN CAUTION!") },
  orange2: { colors: [orange, clear], alarm: alarm("alert2", "RED CHAIN CAUTION!") },
  red1: { colors: [red], alarm: alarm("warning1", "RED CHAIN ALERT!") },
  red2: { colors: [red, clear], alarm: alarm("warning2", "RED CHAIN ALERT!") },
  panic: { colors: ["#000", armedColor], alarm: alarm("warning2", "CHAIN PANIC ALERT!") },
  apiFail: { colors: ["#8e24aa", clear], alarm: alarm("connection", "API FAILED UNDER WATCH!") },
};

export const tick = "../sounds/alerts/tick.wav";
export const watcherSounds = [tick, ...Object.values(levelLooks).flatMap((look) => look.alarm?.sound ?? [])];
