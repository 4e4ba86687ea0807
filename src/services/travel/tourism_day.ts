/** For two days a year players carry twice as much home. */
export function isTourismDay(now: number): boolean {
  const year = new Date(now).getUTCFullYear();
  return now > Date.UTC(year, 8, 26, 10, 30) && now < Date.UTC(year, 8, 28, 10, 30);
}
