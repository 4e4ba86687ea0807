const opaqueBlack = 0xff000000;
const hexDigitsPattern = /^[0-9a-f]{1,8}$/i;

/** Converts a stored value to a 32-bit ARGB colour. Unreadable values become black. */
export function getColorFromJson(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value)) return value >>> 0;
  if (typeof value !== "string") return opaqueBlack;
  const colorText = /^Color\((?:0x)?(.*)\)$/.exec(value)?.[1];
  if (colorText !== undefined) return hexDigitsPattern.test(colorText) ? Number.parseInt(colorText, 16) : opaqueBlack;
  const rgbText =
    value.length === 6 && !value.startsWith("#")
      ? value
      : value.length === 7 && value.startsWith("#")
        ? value.slice(1)
        : "";
  return hexDigitsPattern.test(rgbText) ? Number.parseInt(`FF${rgbText}`, 16) : opaqueBlack;
}

/** Formats a colour for CSS: "rgb(97 125 139 / 1)". */
export const toCssColor = (argb: number): string =>
  `rgb(${(argb >>> 16) & 255} ${(argb >>> 8) & 255} ${argb & 255} / ${Number((((argb >>> 24) & 255) / 255).toFixed(3))})`;
