import { compareStructural, makeAutoObservable, reaction } from "mobx";
import { the } from "../../../../config/registry.ts";
import "../../../../providers/vault/vault_provider.ts";
import {
  calculateShares,
  parseTransaction,
  type VaultShares,
  type VaultTransaction,
  type VaultTransactionTexts,
} from "../../../../providers/vault/vault_status.ts";
import { UserHelper } from "../../../../services/user_helper.ts";

export const getSpouseNameOrPlaceholder = (): string =>
  (UserHelper.spouseId !== 0 && UserHelper.spouseName) || "Spouse";

/**
 * Runs in the page of a property. Returns the texts of the vault's transactions, or `undefined` if there are none yet.
 */
export function readVaultTransactionTexts(): VaultTransactionTexts[] | undefined {
  const rows = [...document.querySelectorAll("ul.vault-trans-list > li:not(.title)")];
  if (rows.length === 0) return undefined;
  return rows.map((row) => {
    const readText = (selector: string) => row.querySelector(selector)?.textContent?.trim() ?? "";
    return {
      date: readText(".date .transaction-date"),
      time: readText(".date .transaction-time"),
      playerNameAndId: row.querySelector(".user.t-overflow > .d-hide > .user.name")?.getAttribute("title") ?? "",
      type: readText(".type"),
      amount: readText("li.amount"),
      vaultBalance: readText("li.balance"),
    };
  });
}

export type VaultSharesOrProblem =
  | { is: "loading" | "unset" | "unreadable" }
  /** The saved shares don't match the current transactions. `isEarlier`: the page is older than the saved shares. */
  | { is: "lost"; last: VaultShares; isEarlier: boolean }
  | { is: "known"; shares: VaultShares };

/** The state of the vault in one tab's web page. */
export class VaultTracker {
  readonly #getCurrentRowTexts: () => readonly VaultTransactionTexts[] | null;
  readonly #stopReaction: () => void;

  constructor(getCurrentRowTexts: () => readonly VaultTransactionTexts[] | null) {
    this.#getCurrentRowTexts = getCurrentRowTexts;
    makeAutoObservable(this, {}, { autoBind: true });
    this.#stopReaction = reaction(
      () => this.sharesOrProblem,
      (state) => {
        const { newestTransaction, _transactions: transactions } = this;
        if (state.is === "known" && transactions && newestTransaction?.date === state.shares.timestamp) {
          the("VaultProvider").saveCalculatedShares(state.shares, transactions);
        }
      },
      { equals: compareStructural, fireImmediately: true },
    );
  }

  dispose() {
    this.#stopReaction();
  }

  /** Whether the page lists transactions of a vault. */
  get hasTransactions(): boolean {
    return this.#getCurrentRowTexts() !== null;
  }
  /** The newest transaction, which contains the vault's current balance. */
  get newestTransaction(): VaultTransaction | null {
    return this._transactions?.[0] ?? null;
  }

  get sharesOrProblem(): VaultSharesOrProblem {
    const { isLoaded, shares, transactionsOfLastCalculation } = the("VaultProvider");
    // Waits for a signed-in player, as all transactions would otherwise count as the spouse's.
    if (!isLoaded || !this.hasTransactions || the("UserController").playerId === 0) return { is: "loading" };
    if (!this._transactions || !this.newestTransaction || this.newestTransaction.balance === null)
      return { is: "unreadable" };
    if (!shares) return { is: "unset" };
    const currentShares = calculateShares(shares, this._transactions, transactionsOfLastCalculation);
    if (currentShares) return { is: "known", shares: currentShares };
    return { is: "lost", last: shares, isEarlier: this.newestTransaction.date < shares.timestamp };
  }

  private get _transactions(): readonly VaultTransaction[] | null {
    const { playerId } = the("UserController");
    const parsedRows = (this.#getCurrentRowTexts() ?? []).map((row) => parseTransaction(row, playerId));
    return parsedRows.some((one) => one === null) ? null : (parsedRows as VaultTransaction[]);
  }
}
