import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { KnownLogin, LoginMethod } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";

/** The current player's login to the game's website, as far as the page knows it: the host keeps what is secret of it. */
export class NativeUserProvider {
  playerEmail = "";
  playerLastLoginMethod: LoginMethod | "none" = "none";
  /** The game's website didn't take it when it was used last. */
  isRefused = false;
  /** Completes once the host has said what there is. */
  loaded: Promise<void> = Promise.resolve();
  /** Counts changes: what was asked for before the latest one is out of date. */
  private _changes = 0;

  constructor() {
    makeAutoObservable<this, "_changes">(this, { loaded: false, _changes: false }, { autoBind: true });
  }

  get isLoggedIn() {
    return this.playerLastLoginMethod !== "none";
  }

  loadPreferences(): Promise<void> {
    this.loaded = this._load();
    return this.loaded;
  }

  private async _load() {
    const changes = this._changes;
    const known = await platform().gameLogin.known(the("UserController").playerId);
    if (changes === this._changes) this.take(known);
  }

  /** Null: there is none, or it isn't this player's. */
  take(login: KnownLogin | null) {
    runInAction(() => {
      this._changes++;
      this.playerEmail = login?.email ?? "";
      this.playerLastLoginMethod = login?.method ?? "none";
      this.isRefused = login?.isRefused === true;
    });
  }

  async eraseUserPreferences() {
    this.take(null);
    await platform().gameLogin.forget();
  }
}
