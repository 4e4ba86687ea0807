/** Whether the text is a player id: a positive whole number without leading zeros. */
export const isPlayerId = (text: string): boolean => /^[1-9]\d*$/.test(text);

/** Converts an id as players type it: " 007" becomes "7". Returns null if the text is no id. */
export const parsePlayerIdOrNull = (text: string): string | null => /^\s*0*([1-9]\d*)\s*$/.exec(text)?.[1] ?? null;
