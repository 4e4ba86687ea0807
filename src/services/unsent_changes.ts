import { find } from "../config/registry.ts";
import { errorText, log } from "../utils/log.ts";
import { createLocalStorageValue } from "../utils/session_storage_value.ts";
import { getGameName } from "./unsaved_settings.ts";

const getPlayerId = () => find("UserController")?.playerId ?? 0;

/**
 * Changes by the user that the host may not have carried out, such as reminders that were set without a connection. The
 * browser keeps them, so that its next client can send them if the same player is still signed in. A change may be sent
 * twice, which must have the same effect as once.
 */
export class UnsentChanges<Change> {
  readonly #key: string;

  /** `key`: name of the changes in the browser's storage. */
  constructor(key: string) {
    this.#key = key;
  }

  getAll(): Change[] {
    const kept = this.#getStorage().get();
    return kept?.player === getPlayerId() ? kept.changes : [];
  }

  add(change: Change) {
    this.#setAll([...this.getAll(), change]);
  }

  /** Removes a change, or the first one of several equal ones. */
  remove(change: Change) {
    const text = JSON.stringify(change);
    const changes = this.getAll();
    const index = changes.findIndex((other) => JSON.stringify(other) === text);
    if (index >= 0) this.#setAll(changes.filter((_, i) => i !== index));
  }

  clear() {
    this.#setAll([]);
  }

  /** Keeps a change until `outcome` is settled. */
  keepUntilSettled<T>(change: Change, outcome: Promise<T>): Promise<T> {
    this.add(change);
    return outcome.finally(() => this.remove(change));
  }

  #setAll(changes: Change[]) {
    try {
      this.#getStorage().set(changes.length > 0 ? { player: getPlayerId(), changes } : null);
    } catch (error) {
      // The browser's storage is full. The change is still sent, but lost if this client ends first.
      log(`${this.#key}: ${errorText(error)}`);
    }
  }

  /** Returns access to the changes for the current game, with the player who made them. */
  #getStorage() {
    return createLocalStorageValue<{ player: number; changes: Change[] }>(`${this.#key} ${getGameName()}`);
  }
}
