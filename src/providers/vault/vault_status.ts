import { bool, int, maybe, type RecordOf, record } from "../../models/record.ts";

/** How the vault's money was shared between the player and their spouse at one of its transactions. */
export const VaultStatusModel = record({
  player: maybe(int),
  spouse: maybe(int),
  /** Of the transaction, in milliseconds since the epoch. */
  timestamp: maybe(int),
  total: maybe(int),
  error: maybe(bool),
});
export type VaultStatusModel = RecordOf<typeof VaultStatusModel>;

/** A distribution that says all that is needed. */
export interface VaultShares {
  player: number;
  spouse: number;
  timestamp: number;
  total: number;
}

/** The texts of one row of the vault's list. */
export interface VaultRowTexts {
  /** "25/12/26" */
  date: string;
  /** "14:07:00" */
  time: string;
  /** "MaraQuill [12]" */
  who: string;
  type: string;
  amount: string;
  balance: string;
}

export interface VaultTransaction {
  date: number;
  isPlayers: boolean;
  /** Below 0: taken out. Null: it can't be read. */
  change: number | null;
  /** What the vault holds after it. */
  balance: number | null;
}

function amountIn(text: string): number | null {
  const digits = text.replace(/[$\s,+-]/g, "");
  const amount = Number(digits);
  return /^\d+$/.test(digits) && Number.isSafeInteger(amount) ? amount : null;
}

/** Null: it says no time, so nobody knows where in the list it belongs. */
export function readTransaction(row: VaultRowTexts, playerId: number): VaultTransaction | null {
  const [, day, month, year] = /^(\d\d)\/(\d\d)\/(\d\d)$/.exec(row.date) ?? [];
  const date = Date.parse(`20${year}-${month}-${day}T${row.time}Z`);
  if (!Number.isFinite(date)) return null;
  const amount = amountIn(row.amount);
  return {
    date,
    isPlayers: row.who.includes(`[${playerId}]`),
    change: amount === null ? null : row.type.includes("Deposit") ? amount : -amount,
    balance: amountIn(row.balance),
  };
}

/**
 * The shares after the newest transaction, from those at an earlier one; null: they can't be told any more. The list is
 * short: what lies too far back has left it. `seen`: the list that led to the saved ones.
 */
export function followShares(
  saved: VaultShares,
  transactions: readonly VaultTransaction[],
  seen: readonly VaultTransaction[] = [],
): VaultShares | null {
  const newest = transactions[0];
  if (!newest || newest.balance === null) return null;
  if (newest.date < saved.timestamp) {
    // A page from before the last visit to this vault, or one of another vault.
    return seen.some(({ date, balance }) => date === newest.date && balance === newest.balance) ? saved : null;
  }
  const known = transactions.findIndex(({ date, balance }) => date === saved.timestamp && balance === saved.total);
  if (known < 0) return null;
  let { player, spouse } = saved;
  for (const { isPlayers, change } of transactions.slice(0, known)) {
    if (change === null) return null;
    if (isPlayers) player += change;
    else spouse += change;
  }
  const { date: timestamp, balance: total } = newest;
  return player + spouse === total ? { player, spouse, timestamp, total } : null;
}
