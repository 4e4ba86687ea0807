/** How long before the landing an alert comes, by the code that is stored: seconds, minutes and seconds. */
const ahead: Record<string, [notification: number, alarm: number, timer: number]> = {
  exact: [0, 0, 0],
  "0": [20, 0, 30],
  "1": [40, 1, 45],
  "2": [60, 2, 60],
  "3": [120, 5, 120],
  "4": [300, 5, 300],
};
const of = (code: string) => (Object.hasOwn(ahead, code) ? ahead[code] : undefined) ?? ahead["0"]!;

export const travelAhead = {
  notificationSeconds: (code: string) => of(code)[0],
  alarmMinutes: (code: string) => of(code)[1],
  timerSeconds: (code: string) => of(code)[2],
};
