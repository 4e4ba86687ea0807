/**
 * Tells which of the app's data may be outdated because the user has acted in the game since, e.g. spent energy. The app
 * requests such data again when the user comes from the game's web pages, however recent it is.
 */
let gameActionCount = 0;

/**
 * Time after which the game has surely carried out an action. Counts only if the web page doesn't report the response,
 * because the browser has frozen the page.
 */
const maxResponseWaitMs = 5000;
let responseWaitTimer: ReturnType<typeof setTimeout> | undefined;

/** Call this after every tap on the game's web pages, and before every tool's request that changes something there. */
export function recordGameAction() {
  gameActionCount++;
  clearTimeout(responseWaitTimer);
  responseWaitTimer = setTimeout(recordGameResponse, maxResponseWaitMs);
}

/**
 * Counts the last action again, as data requested before the game's response may lack the result. Call this whenever a
 * web page of the game has received data.
 */
export function recordGameResponse() {
  if (responseWaitTimer === undefined) return;
  clearTimeout(responseWaitTimer);
  responseWaitTimer = undefined;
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
