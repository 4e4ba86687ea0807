/**
 * Returns a number from 0 to 1 that depends only on the arguments. The world looks random but is the same in every run.
 */
export function getSeededRandomNumber(...parts: (string | number)[]): number {
  let h = 2166136261;
  for (const c of parts.join("|")) h = Math.imul(h ^ c.charCodeAt(0), 16777619);
  h = Math.imul(h ^ (h >>> 16), 0x45d9f3b);
  h = Math.imul(h ^ (h >>> 15), 0x45d9f3b);
  return ((h ^ (h >>> 16)) >>> 0) / 2 ** 32;
}
export const seededInteger = (low: number, high: number, ...parts: (string | number)[]) =>
  low + Math.floor(getSeededRandomNumber(...parts) * (high - low + 1));
export const seededPick = <T>(list: readonly T[], ...parts: (string | number)[]): T =>
  list[Math.floor(getSeededRandomNumber(...parts) * list.length)]!;
