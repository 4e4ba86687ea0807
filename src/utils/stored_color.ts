const black = 0xff000000;
const hex = /^[0-9a-f]{1,8}$/i;

/** A 32-bit ARGB colour from whatever a stored value holds; what can't be read is black. */
export function getColorFromJson(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value)) return value >>> 0;
  if (typeof value !== "string") return black;
  const named = /^Color\((?:0x)?(.*)\)$/.exec(value)?.[1];
  if (named !== undefined) return hex.test(named) ? Number.parseInt(named, 16) : black;
  const opaque =
    value.length === 6 && !value.startsWith("#")
      ? value
      : value.length === 7 && value.startsWith("#")
        ? value.slice(1)
        : "";
  return hex.test(opaque) ? Number.parseInt(`FF${opaque}`, 16) : black;
}

/** For style sheets: "rgb(97 125 139 / 1)". */
export const cssColor = (argb: number): string =>
  `rgb(${(argb >>> 16) & 255} ${(argb >>> 8) & 255} ${argb & 255} / ${Number((((argb >>> 24) & 255) / 255).toFixed(3))})`;
