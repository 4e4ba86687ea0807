import { find } from "../config/registry.ts";
import { clock, taskTicker } from "../utils/clock.ts";
import { unawaited } from "../utils/unawaited.ts";
import { getGamePage } from "./game_page.ts";

/** An action of the user on an attack page. */
interface AttackAction {
  playerId: number;
  /** When the game carried out the action, in epoch milliseconds. */
  at: number;
  /** From when on the player counts as possibly beaten because of the action, in epoch milliseconds. */
  possiblyBeatenAt: number;
}
/**
 * Delay until a player counts as possibly beaten after the first action on their attack page. That action only starts
 * the fight. But if no other follows, somebody else may have beaten the player before.
 */
const fightStartDelayMs = 2000;
/** The same delay after later actions in a quick fight. Usually more actions follow, and all share one request. */
const quickFightDelayMs = 750;
/** Maximum time between two actions of a quick fight. */
const maxQuickFightGapMs = 1000;

/** Number of the user's actions that the game has carried out. */
let actionCount = 0;
/** The actions on attack pages since the app's start. */
const attackActions: AttackAction[] = [];
/** Number of all requests so far. */
let requestCount = 0;
const updateCallbacks = new Set<() => unknown>();

/** Call this whenever the game has carried out what the user has tapped, on its web pages or in a tool of the app. */
export function recordGameAction() {
  actionCount++;
  const gamePage = getGamePage(find("WebViewProvider")?.currentTabUrl() ?? "");
  if (gamePage?.kind === "attack" && gamePage.idInUrl !== null) recordAttackAction(gamePage.idInUrl);
  runUpdateCallbacks();
}

function recordAttackAction(playerId: number) {
  const lastAction = attackActions.at(-1);
  const isQuickFight = clock.getMsSince(lastAction?.at ?? 0) < maxQuickFightGapMs;
  const delayMs = lastAction?.playerId !== playerId ? fightStartDelayMs : isQuickFight ? quickFightDelayMs : 0;
  const at = clock.now();
  attackActions.push({ playerId, at, possiblyBeatenAt: at + delayMs });
  // Adds some milliseconds, as a timer may fire slightly early.
  if (delayMs > 0) setTimeout(runUpdateCallbacks, delayMs + 10);
}

function runUpdateCallbacks() {
  for (const updateIfDue of updateCallbacks) unawaited(updateIfDue, "update after an action in the game");
}

/**
 * Calls `updateIfDue` every second and as soon as the game has carried out an action of the user, until the returned
 * function is called.
 */
export function keepGameDataUpdated(
  updateIfDue: () => unknown,
  options?: { runsInWaitingClient: boolean },
): () => void {
  const stopTicker = taskTicker.runEverySeconds(1, updateIfDue, options);
  updateCallbacks.add(updateIfDue);
  return () => {
    stopTicker();
    updateCallbacks.delete(updateIfDue);
  };
}

/** Whether the user sees the game's pages, maybe beside the app. */
export const isGameOnScreen = () =>
  find("WebViewProvider")?.isBrowserOnScreen || find("Navigation")?.currentRouteName === "WebViewPanic";

/**
 * A request for data that the user's actions in the game change, e.g. their energy. Tells when to request the data
 * again, and which of two responses is newer. Create this right before sending the request.
 */
export class GameDataRequest {
  /** In epoch milliseconds. 0 if no request has been sent yet. */
  readonly sentAt: number;
  readonly #actionCount = actionCount;
  readonly #attackActionCount = attackActions.length;
  readonly #number = ++requestCount;

  constructor(sentAt = clock.now()) {
    this.sentAt = sentAt;
  }

  /**
   * Whether this request was sent later. A response is outdated unless its request is newer than that of the last
   * accepted response.
   */
  isNewerThan(other: GameDataRequest): boolean {
    return this.#number > other.#number;
  }

  /** Whether the game has carried out an action since this request, so that the response may lack the result. */
  get isOutdated(): boolean {
    return actionCount !== this.#actionCount;
  }
  /** Ids of the players whom the user has attacked since this request and may have beaten. */
  get possiblyBeatenPlayerIds(): number[] {
    const now = clock.now();
    return attackActions
      .slice(this.#attackActionCount)
      .filter(({ possiblyBeatenAt }) => possiblyBeatenAt <= now)
      .map(({ playerId }) => playerId);
  }

  /**
   * Whether to request the data again, when checked by `keepGameDataUpdated`: `maxAgeSeconds` after the last time, or
   * already after `maxAgeAfterActionSeconds` if the game has carried out an action since. By default, actions count
   * after one second when the user has left the game's pages, and not at all while they are on the screen, where almost
   * every tap is an action: the game limits the requests per minute.
   */
  isDueAgain(maxAgeSeconds: number, maxAgeAfterActionSeconds = isGameOnScreen() ? maxAgeSeconds : 1): boolean {
    // Rounds, as the checks may come slightly early.
    const ageSeconds = Math.round(Math.abs(clock.now() - this.sentAt) / 1000);
    return ageSeconds >= maxAgeSeconds || (this.isOutdated && ageSeconds >= maxAgeAfterActionSeconds);
  }
}
