/*
 * Reads a vault's transactions from the page of a property and works out how the money is shared
 * between the player and the spouse. `VaultView` gets the rows through a function, parses them and
 * continues the distribution saved in `VaultProvider` with them. `state` tells the outcome, and a
 * reaction hands a known one back to the provider until `dispose` is called.
 */
import { compareStructural, makeAutoObservable, reaction } from "mobx";
import { the } from "../../../../config/registry.ts";
import "../../../../providers/vault/vault_provider.ts";
import {
  calculateShares,
  parseTransaction,
  type VaultRowTexts,
  type VaultShares,
  type VaultTransaction,
} from "../../../../providers/vault/vault_status.ts";
import { UserHelper } from "../../../../services/user_helper.ts";

/**
 * Falls back to "Spouse" both without a spouse, when the id is 0, and when the name is empty.
 */
export const spouseName = (): string => (UserHelper.spouseId !== 0 && UserHelper.spouseName) || "Spouse";

/** Runs in the page of a property. Undefined: it lists no transactions, or not yet. */
export function readVault(): VaultRowTexts[] | undefined {
  const rows = [...document.querySelectorAll("ul.vault-trans-list > li:not(.title)")];
  if (rows.length === 0) return undefined;
  return rows.map((row) => {
    // A missing cell gives an empty text instead of an error, so the row stays in the list and
    // `parseTransaction` judges it.
    const text = (selector: string) => row.querySelector(selector)?.textContent?.trim() ?? "";
    return {
      date: text(".date .transaction-date"),
      time: text(".date .transaction-time"),
      who: row.querySelector(".user.t-overflow > .d-hide > .user.name")?.getAttribute("title") ?? "",
      type: text(".type"),
      amount: text("li.amount"),
      balance: text("li.balance"),
    };
  });
}

export type VaultState =
  | { is: "loading" | "unset" | "unreadable" }
  /** The saved distribution doesn't lead to what is there now. `isEarlier`: the page tells of a time before it. */
  | { is: "lost"; last: VaultShares; isEarlier: boolean }
  | { is: "known"; shares: VaultShares };

/** The vault that one tab shows. */
export class VaultView {
  private readonly _rows: () => readonly VaultRowTexts[] | null;
  private readonly _stop: () => void;

  constructor(rows: () => readonly VaultRowTexts[] | null) {
    // Must be set before the reaction starts, because that reads `state`, and with it the rows, at
    // once.
    this._rows = rows;
    // The type argument names the private fields, which TypeScript wouldn't accept as keys
    // otherwise.
    makeAutoObservable<VaultView, "_rows" | "_stop">(this, { _rows: false, _stop: false }, { autoBind: true });
    this._stop = reaction(
      () => this.state,
      (state) => {
        const { newest, _transactions: transactions } = this;
        // Hands the shares over only if they are as recent as the newest transaction on the page.
        if (state.is === "known" && transactions && newest?.date === state.shares.timestamp) {
          the("VaultProvider").applyTransactions(state.shares, transactions);
        }
      },
      { equals: compareStructural, fireImmediately: true },
    );
  }

  dispose() {
    this._stop();
  }

  /** The page lists transactions. */
  get isThere(): boolean {
    return this._rows() !== null;
  }
  /** The newest, with what the vault holds now. */
  get newest(): VaultTransaction | null {
    return this._transactions?.[0] ?? null;
  }

  get state(): VaultState {
    const { isLoaded, shares, lastTransactions: seen } = the("VaultProvider");
    // Without a player all transactions would be the spouse's.
    if (!isLoaded || !this.isThere || the("UserController").playerId === 0) return { is: "loading" };
    // Comes before the test for saved shares, so a page that can't be read is reported as such
    // even if no distribution was set.
    if (!this._transactions || !this.newest || this.newest.balance === null) return { is: "unreadable" };
    if (!shares) return { is: "unset" };
    const now = calculateShares(shares, this._transactions, seen);
    if (now) return { is: "known", shares: now };
    return { is: "lost", last: shares, isEarlier: this.newest.date < shares.timestamp };
  }

  private get _transactions(): readonly VaultTransaction[] | null {
    const { playerId } = the("UserController");
    const read = (this._rows() ?? []).map((row) => parseTransaction(row, playerId));
    // One unreadable row discards the whole list, since shares calculated with a gap would be
    // wrong.
    return read.some((one) => one === null) ? null : (read as VaultTransaction[]);
  }
}
