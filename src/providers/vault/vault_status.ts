import { bool, int, nullable, type RecordOf, record } from "../../models/record.ts";

/** The stored shares of the vault's money: how much belonged to the user and to their spouse after a transaction. */
export const VaultStatusModel = record({
  player: nullable(int),
  spouse: nullable(int),
  /** Time of the transaction, in epoch milliseconds. */
  timestamp: nullable(int),
  total: nullable(int),
  error: nullable(bool),
});
export type VaultStatusModel = RecordOf<typeof VaultStatusModel>;

/** The user's (`player`) and the spouse's shares of the vault's money, without missing values. */
export interface VaultShares {
  player: number;
  spouse: number;
  /** Time of the last transaction that the shares include, in epoch milliseconds. */
  timestamp: number;
  /** Balance of the vault after that transaction. */
  total: number;
}

/** The texts of one row in the vault's list of transactions. */
export interface VaultTransactionTexts {
  /** Day, month and year, e.g. "25/12/26". */
  date: string;
  /** Time of day, e.g. "14:07:00". */
  time: string;
  /** Name and id of the player who made the transaction, e.g. "MaraQuill [12]". */
  playerNameAndId: string;
  type: string;
  amount: string;
  vaultBalance: string;
}

export interface VaultTransaction {
  /** Time of the transaction, in epoch milliseconds. */
  date: number;
  /** Whether the user made the transaction. Otherwise it counts as the spouse's. */
  isByUser: boolean;
  /** Negative for a withdrawal. Null if the text can't be parsed. */
  change: number | null;
  /** Balance of the vault after the transaction. */
  balance: number | null;
}

function parseAmount(text: string): number | null {
  const digits = text.replace(/[$\s,+-]/g, "");
  const amount = Number(digits);
  return /^\d+$/.test(digits) && Number.isSafeInteger(amount) ? amount : null;
}

/** Parses a row. Returns null if the row has no valid time, because its position in the list is then unknown. */
export function parseTransaction(row: VaultTransactionTexts, userId: number): VaultTransaction | null {
  const [, day, month, year] = /^(\d\d)\/(\d\d)\/(\d\d)$/.exec(row.date) ?? [];
  const date = Date.parse(`20${year}-${month}-${day}T${row.time}Z`);
  if (!Number.isFinite(date)) return null;
  const amount = parseAmount(row.amount);
  return {
    date,
    isByUser: row.playerNameAndId.includes(`[${userId}]`),
    change: amount === null ? null : row.type.includes("Deposit") ? amount : -amount,
    balance: parseAmount(row.vaultBalance),
  };
}

/**
 * Calculates the current shares from the saved shares and the transactions since. `earlierTransactions` is the list
 * from which the saved shares were calculated. Returns null if that isn't possible, e.g. because the game no longer
 * lists the last transaction that the saved shares include.
 */
export function calculateShares(
  savedShares: VaultShares,
  transactions: readonly VaultTransaction[],
  earlierTransactions: readonly VaultTransaction[] = [],
): VaultShares | null {
  const newest = transactions[0];
  if (!newest || newest.balance === null) return null;
  if (newest.date < savedShares.timestamp) {
    // All listed transactions are older than the saved shares. Keeps the shares if the web page was loaded before the
    // last visit to this vault, but returns null if it shows another vault.
    return earlierTransactions.some(({ date, balance }) => date === newest.date && balance === newest.balance)
      ? savedShares
      : null;
  }
  const savedIndex = transactions.findIndex(
    ({ date, balance }) => date === savedShares.timestamp && balance === savedShares.total,
  );
  if (savedIndex < 0) return null;
  let { player, spouse } = savedShares;
  for (const { isByUser, change } of transactions.slice(0, savedIndex)) {
    if (change === null) return null;
    if (isByUser) player += change;
    else spouse += change;
  }
  const { date: timestamp, balance: total } = newest;
  return player + spouse === total ? { player, spouse, timestamp, total } : null;
}
