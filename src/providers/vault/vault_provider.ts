import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type VaultShares, VaultStatusModel } from "./vault_status.ts";

/** The last known distribution of the vault; every tab follows the same. */
export class VaultProvider {
  /** Null: none was set. */
  shares: VaultShares | null = null;
  isLoaded = false;

  constructor() {
    makeAutoObservable(this, { shares: observableRef }, { autoBind: true });
    unawaited(this._load(), "vault share");
  }

  setShares(shares: VaultShares | null) {
    this.shares = shares;
    const text = shares ? writeJson(VaultStatusModel.toJson({ ...shares, error: false })) : "";
    unawaited(prefs.setVaultShareCurrent(text), "vault share");
  }

  private async _load() {
    const text = await prefs.getVaultShareCurrent();
    const stored = read(text);
    runInAction(() => {
      this.shares ??= stored;
      this.isLoaded = true;
    });
  }
}

function read(text: string): VaultShares | null {
  if (text === "") return null;
  try {
    const { player, spouse, timestamp, total } = VaultStatusModel.fromJson(readJsonObject(text));
    if (player !== null && spouse !== null && timestamp !== null && total !== null)
      return { player, spouse, timestamp, total };
  } catch (error) {
    log(`vault share: ${errorText(error)}`);
  }
  return null;
}
