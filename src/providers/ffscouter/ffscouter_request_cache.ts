import { computed, observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { getFFScouterAccessId, mayAskFFScouter } from "./ffscouter_access.ts";
import { errorCodes, type FFScouterResult } from "./ffscouter_comm.ts";

/**
 * Maximum number of requests at the same time. Each card on the screen needs its own, and a long list must not send
 * hundreds at once.
 */
const maxParallelRequests = 4;
/**
 * How long no request is sent after the service has refused an unknown API key. Otherwise each card that is scrolled
 * past would be refused again.
 */
const refusalPauseMs = 20_000;

/**
 * Fetches and caches responses of the FFScouter service, each about one player or faction. All callers with the same id
 * share one request.
 */
export class FFScouterRequestCache<T> {
  private readonly _known = observable.map<number, { atMs: number; answer: T }>([], { deep: false });
  /** Running requests, by the id of the player or faction and by the API key. */
  private readonly _pending = new Map<string, Promise<T | null>>();
  private readonly _mayAsk = computed(mayAskFFScouter);
  private readonly _keepSeconds: number;
  private readonly _ask: (key: string, id: number) => Promise<FFScouterResult<T>>;
  private _refused = { asker: "", atMs: 0 };
  private _running = 0;
  private readonly _waiting: (() => void)[] = [];

  constructor(keepSeconds: number, ask: (key: string, id: number) => Promise<FFScouterResult<T>>) {
    this._keepSeconds = keepSeconds;
    this._ask = ask;
  }

  /** Returns the cached response. Null: there is none, it is too old, or the service is switched off. */
  get(id: number): T | null {
    if (!this._mayAsk.get()) return null;
    const known = this._known.get(id);
    return known && clock.since(known.atMs) <= this._keepSeconds * 1000 ? known.answer : null;
  }

  /** Returns the cached response or fetches a new one. Null: the service sent none; the next call tries again. */
  fetch(id: number): Promise<T | null> {
    const known = this.get(id);
    if (known !== null) return Promise.resolve(known);
    const question = `${id} ${getFFScouterAccessId()}`;
    const pending = this._pending.get(question) ?? this._fetch(id).finally(() => this._pending.delete(question));
    this._pending.set(question, pending);
    return pending;
  }

  private async _fetch(id: number): Promise<T | null> {
    if (this._running < maxParallelRequests) this._running++;
    else await new Promise<void>((go) => this._waiting.push(go));
    try {
      // The player may have switched the service off while this request was waiting.
      const asker = getFFScouterAccessId();
      if (!asker || (asker === this._refused.asker && clock.since(this._refused.atMs) < refusalPauseMs)) return null;
      const result = await this._ask(the("UserController").alternativeFFScouterKey, id);
      if (!result.success) {
        if (result.errorCode === errorCodes.keyNotRegistered) this._refused = { asker, atMs: clock.now() };
        return null;
      }
      runInAction(() => this._known.set(id, { atMs: clock.now(), answer: result.data }));
      return result.data;
    } finally {
      const next = this._waiting.shift();
      if (next) next();
      else this._running--;
    }
  }
}
