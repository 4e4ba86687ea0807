import type { WatchDefcon } from "../../models/chaining/watch_defcon.ts";

export interface AlertLevelColorsAndAlarm {
  /** Colours of the border around the app and of the light beside the chain bar. Two colours alternate every second. */
  colors: readonly [string, string?];
  /** Sound and notification title that the user gets when the level begins. */
  alarmSoundAndTitle?: { soundUrl: string; title: string };
}

const transparentColor = "transparent";
const redColor = "#f44336";
const orangeColor = "#ff9800";
const greenColor = "#4caf50";
export const panicArmedColor = "#ffeb3b";

const createSoundUrlAndNotificationTitle = (sound: string, title: string) => ({
  soundUrl: `../sounds/alerts/${sound}.wav`,
  title,
});

export const colorsAndAlarmByAlertLevel: Record<WatchDefcon, AlertLevelColorsAndAlarm> = {
  off: { colors: [transparentColor] },
  cooldown: { colors: ["#4fc3f7"] },
  green1: { colors: [greenColor] },
  green2: { colors: [greenColor, transparentColor] },
  orange1: {
    colors: [orangeColor],
    alarmSoundAndTitle: createSoundUrlAndNotificationTitle("alert1", "RED CHAIN CAUTION!"),
  },
  orange2: {
    colors: [orangeColor, transparentColor],
    alarmSoundAndTitle: createSoundUrlAndNotificationTitle("alert2", "RED CHAIN CAUTION!"),
  },
  red1: { colors: [redColor], alarmSoundAndTitle: createSoundUrlAndNotificationTitle("warning1", "RED CHAIN ALERT!") },
  red2: {
    colors: [redColor, transparentColor],
    alarmSoundAndTitle: createSoundUrlAndNotificationTitle("warning2", "RED CHAIN ALERT!"),
  },
  panic: {
    colors: ["#000", panicArmedColor],
    alarmSoundAndTitle: createSoundUrlAndNotificationTitle("warning2", "CHAIN PANIC ALERT!"),
  },
  apiFail: {
    colors: ["#8e24aa", transparentColor],
    alarmSoundAndTitle: createSoundUrlAndNotificationTitle("connection", "API FAILED UNDER WATCH!"),
  },
};

export const watcherSwitchedOnSoundUrl = "../sounds/alerts/tick.wav";
export const allWatcherSoundUrls = [
  watcherSwitchedOnSoundUrl,
  ...Object.values(colorsAndAlarmByAlertLevel).flatMap((style) => style.alarmSoundAndTitle?.soundUrl ?? []),
];
