import { find } from "../config/registry.ts";
import { clock } from "../utils/clock.ts";

/** Number of the user's actions in the game. */
let actionCount = 0;
/** Number of the game's responses to them. */
let responseCount = 0;

/**
 * Time after which the game has surely carried out an action. Counts only if the web page doesn't report the response,
 * because the browser has frozen the page.
 */
const maxResponseWaitMs = 5000;
let responseWaitTimer: ReturnType<typeof setTimeout> | undefined;

/** Call this after every tap on the game's web pages, and before every tool's request that changes something there. */
export function recordGameAction() {
  actionCount++;
  clearTimeout(responseWaitTimer);
  responseWaitTimer = setTimeout(recordGameResponse, maxResponseWaitMs);
}

/** Call this whenever a web page of the game has received data. The first data after an action counts as its response. */
export function recordGameResponse() {
  if (responseWaitTimer === undefined) return;
  clearTimeout(responseWaitTimer);
  responseWaitTimer = undefined;
  responseCount++;
}

/**
 * A request for data that the user's actions in the game change, e.g. their energy. Tells when to request the data
 * again. Create this right before sending the request.
 */
export class GameDataRequest {
  /** In epoch milliseconds. 0 if no request has been sent yet. */
  readonly sentAt: number;
  readonly #actionCount = actionCount;
  readonly #responseCount = responseCount;

  constructor(sentAt = clock.now()) {
    this.sentAt = sentAt;
  }

  /** Whether the user has acted in the game since, so that the response may lack the result. */
  get isOutdated(): boolean {
    return actionCount !== this.#actionCount || responseCount !== this.#responseCount;
  }

  /**
   * Whether to request the data again: it is older than `maxAgeSeconds`, or the game has carried out an action since.
   * While the game's pages are on the screen, where almost every tap is an action, such data also has to be older than
   * `minAgeBesideGameSeconds`, because the game limits the requests per minute.
   */
  isDueAgain(maxAgeSeconds: number, minAgeBesideGameSeconds = maxAgeSeconds): boolean {
    const ageSeconds = Math.abs(clock.now() - this.sentAt) / 1000;
    if (ageSeconds >= maxAgeSeconds) return true;
    const hasGameResponded = responseCount !== this.#responseCount;
    return hasGameResponded && (ageSeconds >= minAgeBesideGameSeconds || !find("WebViewProvider")?.isBrowserOnScreen);
  }
}
