import { secureAddress } from "../../../utils/secure_address.ts";

/** What the player typed as an address: without blanks, with a scheme. Null: nothing was typed. */
export function typedAddress(typed: string): string | null {
  const text = typed.replaceAll(" ", "");
  if (text === "") return null;
  return /https?:\/\//i.test(text) ? secureAddress(text) : `https://${text}`;
}

/** The next step of the page scale in percent; 0 is the engine's own. */
export function zoomed(scale: number, larger: boolean): number {
  if (scale === 0) return larger ? 100 : 350;
  if (larger) return Math.min(scale + 5, Math.max(scale, 350));
  return scale > 100 ? scale - 5 : scale;
}
