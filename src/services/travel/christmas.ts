/** From 19 to 31 December flights go by sleigh. */
export function isChristmasPeriod(now: Date): boolean {
  const year = now.getFullYear();
  return now > new Date(year, 11, 19) && now < new Date(year, 11, 31, 23, 59, 59);
}
