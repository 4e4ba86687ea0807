/** Whether it is the time from 19 to 31 December, when the app shows a sleigh instead of a plane. */
export function isChristmasPeriod(now: Date): boolean {
  const year = now.getFullYear();
  return now > new Date(year, 11, 19) && now < new Date(year, 11, 31, 23, 59, 59);
}
