import { compareStructural, makeAutoObservable, observableRef, runInAction } from "mobx";
import { provideWithPages, the } from "../../config/registry.ts";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { overReload } from "../../utils/over_reload.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type VaultShares, VaultStatusModel, type VaultTransaction } from "./vault_status.ts";

/** The last known distribution of the vault; every tab follows the same. */
export class VaultProvider {
  isLoaded = false;
  /** The list of transactions that was followed last, newest first. */
  seen: readonly VaultTransaction[];
  private _shares: VaultShares | null = null;
  /** Whose they are. */
  private _playerId = 0;
  private readonly _seenBefore = overReload<readonly VaultTransaction[]>("kuvo_vaultSeen");

  constructor() {
    this.seen = this._seenBefore.get() ?? [];
    makeAutoObservable<VaultProvider, "_shares" | "_seenBefore">(
      this,
      { seen: observableRef, _shares: observableRef, _seenBefore: false },
      { autoBind: true },
    );
    unawaited(this._load(), "vault share");
  }

  /** Null: the player has set none. Another one's stay until this one sets their own. */
  get shares(): VaultShares | null {
    return this._playerId === 0 || this._playerId === the("UserController").playerId ? this._shares : null;
  }

  setShares(shares: VaultShares | null) {
    this._shares = shares;
    this._playerId = the("UserController").playerId;
    const text = shares ? writeJson(VaultStatusModel.toJson({ ...shares, error: false })) : "";
    unawaited(prefs.setVaultShareCurrent(text), "vault share");
    unawaited(prefs.setVaultSharePlayer(this._playerId), "vault share");
  }

  /** What the shares have become by these transactions. */
  follow(shares: VaultShares, transactions: readonly VaultTransaction[]) {
    this.seen = transactions;
    this._seenBefore.set(transactions);
    if (!compareStructural(shares, this.shares)) this.setShares(shares);
  }

  private async _load() {
    const shares = read(await prefs.getVaultShareCurrent());
    const playerId = await prefs.getVaultSharePlayer();
    runInAction(() => {
      this._shares = shares;
      this._playerId = playerId;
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

provideWithPages("VaultProvider", () => new VaultProvider());
