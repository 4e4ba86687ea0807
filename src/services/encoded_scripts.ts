import { decodeBase64Text, toBase64 } from "../utils/base64.ts";

const encodingPrefix = "KUVO_B64:";

/** Encodes the list of userscripts, a JSON text, for the settings. */
export const encodeUserScriptList = (text: string): string => encodingPrefix + toBase64(new TextEncoder().encode(text));
/** Whether the stored list of userscripts is encoded. Older versions stored plain JSON. */
export const isUserScriptListEncoded = (stored: string): boolean => stored.startsWith(encodingPrefix);
/** Decodes the stored list of userscripts. Throws if the list is damaged. */
export const decodeUserScriptList = (stored: string): string => decodeBase64Text(stored.slice(encodingPrefix.length));
