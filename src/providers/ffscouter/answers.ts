import { computed, observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { askerOfFFScouter, mayAskFFScouter } from "./access.ts";
import { errorCodes, type FFScouterResult } from "./ffscouter_comm.ts";

/** Each card on the screen wants an answer of its own; a long list must not ask for hundreds at once. */
const mostAtOnce = 4;
/** Nor must each card that is scrolled past hear anew that the service doesn't know the key. */
const refusedMs = 20_000;

/** Answers of the battle-score service, each about one subject: kept for a while, and asked for once by all who want it. */
export class Answers<T> {
  private readonly _known = observable.map<number, { atMs: number; answer: T }>([], { deep: false });
  /** By who is asked about, and in whose name. */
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

  /** Null: not known, or too old, or the service is switched off. */
  get(id: number): T | null {
    if (!this._mayAsk.get()) return null;
    const known = this._known.get(id);
    return known && clock.since(known.atMs) <= this._keepSeconds * 1000 ? known.answer : null;
  }

  /** Null: the service gave none; the next call asks again. */
  fetch(id: number): Promise<T | null> {
    const known = this.get(id);
    if (known !== null) return Promise.resolve(known);
    const question = `${id} ${askerOfFFScouter()}`;
    const pending = this._pending.get(question) ?? this._fetch(id).finally(() => this._pending.delete(question));
    this._pending.set(question, pending);
    return pending;
  }

  private async _fetch(id: number): Promise<T | null> {
    if (this._running < mostAtOnce) this._running++;
    else await new Promise<void>((go) => this._waiting.push(go));
    try {
      // While it waited, the player may have switched the service off.
      const asker = askerOfFFScouter();
      if (!asker || (asker === this._refused.asker && clock.since(this._refused.atMs) < refusedMs)) return null;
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
