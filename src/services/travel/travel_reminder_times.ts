/**
 * How long before the landing a reminder comes, by the code in the user's settings. Notifications and timers are in
 * seconds, alarms in minutes.
 */
const reminderLeadTimesByCode: Record<string, [notification: number, alarm: number, timer: number]> = {
  exact: [0, 0, 0],
  "0": [20, 0, 30],
  "1": [40, 1, 45],
  "2": [60, 2, 60],
  "3": [120, 5, 120],
  "4": [300, 5, 300],
};
const getReminderLeadTimes = (code: string) =>
  (Object.hasOwn(reminderLeadTimesByCode, code) ? reminderLeadTimesByCode[code] : undefined) ??
  reminderLeadTimesByCode["0"]!;

export const travelReminderLeadTimes = {
  getNotificationLeadSeconds: (code: string) => getReminderLeadTimes(code)[0],
  getAlarmLeadMinutes: (code: string) => getReminderLeadTimes(code)[1],
  getTimerLeadSeconds: (code: string) => getReminderLeadTimes(code)[2],
};
