import type { WatchDefcon } from "../../models/chaining/watch_defcon.ts";

export interface AlertLevelSignals {
  /** Colours of the border around the app and of the light beside the chain bar. Two colours alternate every second. */
  colors: readonly [string, string?];
  /** Sound and notification title that the user gets when the level begins. */
  alarm?: { sound: string; title: string };
}

const transparentColor = "transparent";
const redColor = "#f44336";
const orangeColor = "#ff9800";
const greenColor = "#4caf50";
export const panicArmedColor = "#ffeb3b";

const createAlarm = (sound: string, title: string) => ({ sound: `../sounds/alerts/${sound}.wav`, title });

export const alertLevelSignals: Record<WatchDefcon, AlertLevelSignals> = {
  off: { colors: [transparentColor] },
  cooldown: { colors: ["#4fc3f7"] },
  green1: { colors: [greenColor] },
  green2: { colors: [greenColor, transparentColor] },
  orange1: { colors: [orangeColor], alarm: createAlarm("alert1", "RED CHAIN CAUTION!") },
  orange2: { colors: [orangeColor, transparentColor], alarm: createAlarm("alert2", "RED CHAIN CAUTION!") },
  red1: { colors: [redColor], alarm: createAlarm("warning1", "RED CHAIN ALERT!") },
  red2: { colors: [redColor, transparentColor], alarm: createAlarm("warning2", "RED CHAIN ALERT!") },
  panic: { colors: ["#000", panicArmedColor], alarm: createAlarm("warning2", "CHAIN PANIC ALERT!") },
  apiFail: { colors: ["#8e24aa", transparentColor], alarm: createAlarm("connection", "API FAILED UNDER WATCH!") },
};

export const watcherOnSound = "../sounds/alerts/tick.wav";
export const watcherSounds = [
  watcherOnSound,
  ...Object.values(alertLevelSignals).flatMap((style) => style.alarm?.sound ?? []),
];
