/** The game numbers its players. What is kept by player refuses everything else, once, where it comes in. */
export const isPlayerId = (text: string): boolean => /^[1-9]\d*$/.test(text);
