import { fromBase64, toBase64 } from "../utils/base64.ts";
import { fromUtf8 } from "../utils/utf8.ts";

const mark = "KUVO_B64:";

/** The list of the player's scripts, a JSON text, as it stands in the settings. */
export const encodeScripts = (text: string): string => mark + toBase64(new TextEncoder().encode(text));
/** Older versions stored the text as it is. */
export const isEncoded = (stored: string): boolean => stored.startsWith(mark);
/** Throws for a damaged one. */
export const decodeScripts = (stored: string): string => fromUtf8(fromBase64(stored.slice(mark.length)));
