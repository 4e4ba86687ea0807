/** A number from 0 to 1 that is always the same for the same parts: the world looks alive, yet never differs by luck. */
export function chance(...parts: (string | number)[]): number {
  let h = 2166136261;
  for (const c of parts.join("|")) h = Math.imul(h ^ c.charCodeAt(0), 16777619);
  h = Math.imul(h ^ (h >>> 16), 0x45d9f3b);
  h = Math.imul(h ^ (h >>> 15), 0x45d9f3b);
  return ((h ^ (h >>> 16)) >>> 0) / 2 ** 32;
}
export const between = (low: number, high: number, ...parts: (string | number)[]) =>
  low + Math.floor(chance(...parts) * (high - low + 1));
export const pick = <T>(list: readonly T[], ...parts: (string | number)[]): T =>
  list[Math.floor(chance(...parts) * list.length)]!;
