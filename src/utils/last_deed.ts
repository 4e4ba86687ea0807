/** When the player last tapped or pressed a key, by `performance.now()`. */
export const lastDeed = { at: Number.NEGATIVE_INFINITY };
