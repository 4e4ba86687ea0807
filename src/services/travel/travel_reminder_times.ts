/**
 * How long before the landing a reminder comes, by the code in the user's settings. Notifications and timers are in
 * seconds, alarms in minutes.
 */
const leadTimesByCode: Record<string, [notification: number, alarm: number, timer: number]> = {
  exact: [0, 0, 0],
  "0": [20, 0, 30],
  "1": [40, 1, 45],
  "2": [60, 2, 60],
  "3": [120, 5, 120],
  "4": [300, 5, 300],
};
const getLeadTimes = (code: string) =>
  (Object.hasOwn(leadTimesByCode, code) ? leadTimesByCode[code] : undefined) ?? leadTimesByCode["0"]!;

export const travelReminderTimes = {
  getNotificationLeadSeconds: (code: string) => getLeadTimes(code)[0],
  getAlarmLeadMinutes: (code: string) => getLeadTimes(code)[1],
  getTimerLeadSeconds: (code: string) => getLeadTimes(code)[2],
};
