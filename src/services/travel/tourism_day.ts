/**
 * Whether it is the game's tourism event, when players can carry twice as many items. It lasts two days in September.
 */
export function isTourismDay(now: number): boolean {
  const year = new Date(now).getUTCFullYear();
  return now > Date.UTC(year, 8, 26, 10, 30) && now < Date.UTC(year, 8, 28, 10, 30);
}
