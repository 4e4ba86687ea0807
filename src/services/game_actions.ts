/**
 * Tells which of the app's data may be outdated because the user has acted in the game since, e.g. spent energy. The app
 * requests such data again when the user comes from the game's web pages, however recent it is.
 */
let gameActionCount = 0;

/** Call this after every tap on the game's web pages, and after every tool's request that changes something there. */
export function recordGameAction() {
  gameActionCount++;
}

/**
 * Returns a function that tells whether the user has acted on the game's web pages since this call. Call this right
 * before a request: a response that was on its way during the action doesn't include the result.
 */
export function createGameActionCheck(): () => boolean {
  const initialCount = gameActionCount;
  return () => gameActionCount !== initialCount;
}
