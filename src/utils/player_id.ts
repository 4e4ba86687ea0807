/** The game numbers its players. What is kept by player refuses everything else, once, where it comes in. */
export const isPlayerId = (text: string): boolean => /^[1-9]\d*$/.test(text);

/** As players type it: " 007" is "7". Null: it is no id. */
export const typedId = (text: string): string | null => /^\s*0*([1-9]\d*)\s*$/.exec(text)?.[1] ?? null;
