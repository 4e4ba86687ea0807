/**
 * How long before the landing a reminder comes, by the stored code. The three values are in seconds, minutes and
 * seconds.
 */
const aheadTimesByCode: Record<string, [notification: number, alarm: number, timer: number]> = {
  exact: [0, 0, 0],
  "0": [20, 0, 30],
  "1": [40, 1, 45],
  "2": [60, 2, 60],
  "3": [120, 5, 120],
  "4": [300, 5, 300],
};
const getAheadTimes = (code: string) =>
  (Object.hasOwn(aheadTimesByCode, code) ? aheadTimesByCode[code] : undefined) ?? aheadTimesByCode["0"]!;

export const travelReminderTimes = {
  notificationSeconds: (code: string) => getAheadTimes(code)[0],
  alarmMinutes: (code: string) => getAheadTimes(code)[1],
  timerSeconds: (code: string) => getAheadTimes(code)[2],
};
