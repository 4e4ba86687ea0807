import { compareStructural, makeAutoObservable, observableRef, runInAction } from "mobx";
import { registerImportedProviderFactory, the } from "../../config/registry.ts";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type VaultShares, VaultStatusModel, type VaultTransaction } from "./vault_status.ts";

/** Stores how much of the vault's money belongs to the user and how much to their spouse, for all browser tabs. */
export class VaultProvider {
  isLoaded = false;
  /** The game's list of transactions from which the shares were last calculated, newest first. */
  transactionsOfLastCalculation: readonly VaultTransaction[];
  private _shares: VaultShares | null = null;
  /** Id of the user who set the shares, or 0 if unknown. */
  private _sharesOwnerUserId = 0;
  readonly #transactionSessionStorage = createSessionStorageValue<readonly VaultTransaction[]>("kuvo_vaultSeen");

  constructor() {
    this.transactionsOfLastCalculation = this.#transactionSessionStorage.get() ?? [];
    makeAutoObservable<VaultProvider, "_shares">(
      this,
      { transactionsOfLastCalculation: observableRef, _shares: observableRef },
      { autoBind: true },
    );
    unawaited(this._loadShares(), "vault share");
  }

  /**
   * The current shares, or null if the user has set none. A former user's shares stay stored until this user sets their
   * own.
   */
  get shares(): VaultShares | null {
    return this._sharesOwnerUserId === 0 || this._sharesOwnerUserId === the("UserController").playerId
      ? this._shares
      : null;
  }

  setShares(shares: VaultShares | null) {
    this._shares = shares;
    this._sharesOwnerUserId = the("UserController").playerId;
    const text = shares ? writeJson(VaultStatusModel.toJson({ ...shares, error: false })) : "";
    unawaited(prefs.setVaultShareCurrent(text), "vault share");
    unawaited(prefs.setVaultSharePlayer(this._sharesOwnerUserId), "vault share");
  }

  /** Saves the shares that were calculated from these transactions. */
  saveCalculatedShares(shares: VaultShares, transactions: readonly VaultTransaction[]) {
    this.transactionsOfLastCalculation = transactions;
    this.#transactionSessionStorage.set(transactions);
    if (!compareStructural(shares, this.shares)) this.setShares(shares);
  }

  private async _loadShares() {
    const shares = parseShares(await prefs.getVaultShareCurrent());
    const playerId = await prefs.getVaultSharePlayer();
    runInAction(() => {
      this._shares = shares;
      this._sharesOwnerUserId = playerId;
      this.isLoaded = true;
    });
  }
}

function parseShares(text: string): VaultShares | null {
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

registerImportedProviderFactory("VaultProvider", () => new VaultProvider());
