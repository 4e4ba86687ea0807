import { computed, observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { canUseFFScouter, getFFScouterKeyRevisionIfUsable } from "./ffscouter_access.ts";
import { type FFScouterResult, ffScouterErrorCodeByName } from "./ffscouter_comm.ts";

/**
 * Maximum number of requests at the same time. Each card on the screen needs its own, and a long list must not send
 * hundreds at once.
 */
const maxParallelRequests = 4;
/**
 * How long no request is sent after the service has refused an unknown API key. Otherwise each card that is scrolled
 * past would be refused again.
 */
const keyRefusalPauseMs = 20_000;

/**
 * Fetches and caches responses of the FFScouter service, each about one player or faction. All callers with the same id
 * share one request.
 */
export class FFScouterRequestCache<T> {
  private readonly _responseByPlayerOrFaction = observable.map<number, { atMs: number; response: T }>([], {
    deep: false,
  });
  /** Running requests, by the id of the player or faction and by the API key. */
  private readonly _runningRequests = new Map<string, Promise<T | null>>();
  /** Computed value, so that cards are redrawn only when the result changes, not after each change of a setting. */
  private readonly _observableCanUseFFScouter = computed(canUseFFScouter);
  private readonly _maxAgeSeconds: number;
  private readonly _sendRequest: (key: string, id: number) => Promise<FFScouterResult<T>>;
  private _lastKeyRefusal = { keyRevision: "", atMs: 0 };
  private _runningRequestCount = 0;
  private readonly _waitingRequestStarters: (() => void)[] = [];

  constructor(maxAgeSeconds: number, sendRequest: (key: string, id: number) => Promise<FFScouterResult<T>>) {
    this._maxAgeSeconds = maxAgeSeconds;
    this._sendRequest = sendRequest;
  }

  /** Returns the cached response. Null: there is none, it is too old, or the service is switched off. */
  getCachedResponse(id: number): T | null {
    if (!this._observableCanUseFFScouter.get()) return null;
    const cachedEntry = this._responseByPlayerOrFaction.get(id);
    return cachedEntry && clock.getMsSince(cachedEntry.atMs) <= this._maxAgeSeconds * 1000
      ? cachedEntry.response
      : null;
  }

  /** Returns the cached response or fetches a new one. Null: the service sent none; the next call tries again. */
  fetchResponse(id: number): Promise<T | null> {
    const cachedResponse = this.getCachedResponse(id);
    if (cachedResponse !== null) return Promise.resolve(cachedResponse);
    const requestKey = `${id} ${getFFScouterKeyRevisionIfUsable()}`;
    const pendingRequest =
      this._runningRequests.get(requestKey) ??
      this._requestAndCacheResponse(id).finally(() => this._runningRequests.delete(requestKey));
    this._runningRequests.set(requestKey, pendingRequest);
    return pendingRequest;
  }

  private async _requestAndCacheResponse(id: number): Promise<T | null> {
    if (this._runningRequestCount < maxParallelRequests) this._runningRequestCount++;
    else await new Promise<void>((start) => this._waitingRequestStarters.push(start));
    try {
      // Sends no request if the user has switched the service off while this request was waiting, or right after a
      // refusal.
      const keyRevision = getFFScouterKeyRevisionIfUsable();
      if (
        !keyRevision ||
        (keyRevision === this._lastKeyRefusal.keyRevision &&
          clock.getMsSince(this._lastKeyRefusal.atMs) < keyRefusalPauseMs)
      )
        return null;
      const result = await this._sendRequest(the("UserController").alternativeFFScouterKey, id);
      if (!result.success) {
        if (result.errorCode === ffScouterErrorCodeByName.keyNotRegistered)
          this._lastKeyRefusal = { keyRevision, atMs: clock.now() };
        return null;
      }
      runInAction(() => this._responseByPlayerOrFaction.set(id, { atMs: clock.now(), response: result.data }));
      return result.data;
    } finally {
      const startNextRequest = this._waitingRequestStarters.shift();
      if (startNextRequest) startNextRequest();
      else this._runningRequestCount--;
    }
  }
}
