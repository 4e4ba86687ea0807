/**
 * How long before the landing a reminder comes, by the code in the user's settings. Notifications and timers are in
 * seconds, alarms in minutes.
 */
const leadSecondsOrMinutesByCode: Record<string, [notification: number, alarm: number, timer: number]> = {
  exact: [0, 0, 0],
  "0": [20, 0, 30],
  "1": [40, 1, 45],
  "2": [60, 2, 60],
  "3": [120, 5, 120],
  "4": [300, 5, 300],
};
const getLeadSecondsOrMinutes = (code: string) =>
  (Object.hasOwn(leadSecondsOrMinutesByCode, code) ? leadSecondsOrMinutesByCode[code] : undefined) ??
  leadSecondsOrMinutesByCode["0"]!;

export const travelReminderLeadTimes = {
  getNotificationLeadSeconds: (code: string) => getLeadSecondsOrMinutes(code)[0],
  getAlarmLeadMinutes: (code: string) => getLeadSecondsOrMinutes(code)[1],
  getTimerLeadSeconds: (code: string) => getLeadSecondsOrMinutes(code)[2],
};
