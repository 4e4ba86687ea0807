import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { LoginMethod, StoredLoginSummary } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";

/** The user's login to the game's website. Passwords and other secrets stay in the host. */
export class NativeUserProvider {
  playerEmail = "";
  playerLastLoginMethod: LoginMethod | "none" = "none";
  /** Whether the game's website refused this login when it was last used. */
  wasLastLoginRefused = false;
  /** Resolves once the host has sent the login data. */
  whenLoaded: Promise<void> = Promise.resolve();
  /** Number of changes. A response that was requested before the latest change is ignored. */
  #loginChangeCount = 0;

  constructor() {
    makeAutoObservable(this, { whenLoaded: false }, { autoBind: true });
  }

  get hasStoredLogin() {
    return this.playerLastLoginMethod !== "none";
  }

  loadPreferences(): Promise<void> {
    this.whenLoaded = this._loadLoginWithoutPassword();
    return this.whenLoaded;
  }

  private async _loadLoginWithoutPassword() {
    const changeCountAtStart = this.#loginChangeCount;
    const storedLogin = await platform().gameLogin.getStoredLogin(the("UserController").playerId);
    if (changeCountAtStart === this.#loginChangeCount) this.applyStoredLogin(storedLogin);
  }

  /** Takes over the login data from the host. Null means that the user has no stored login. */
  applyStoredLogin(login: StoredLoginSummary | null) {
    runInAction(() => {
      this.#loginChangeCount++;
      this.playerEmail = login?.email ?? "";
      this.playerLastLoginMethod = login?.method ?? "none";
      this.wasLastLoginRefused = login?.isRefused === true;
    });
  }

  async eraseUserPreferences() {
    this.applyStoredLogin(null);
    await platform().gameLogin.deleteStoredLogin();
  }
}
