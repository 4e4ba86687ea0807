/*
 * Builds transaction rows as the vault page shows them, parses them as user 7 and checks which
 * shares come out, or that the result is null. Fixed cases start from one saved state and one
 * known row. A longer run feeds each result into the next calculation, so an error would carry
 * forward.
 */
import { expect, test } from "vitest";
import { calculateShares, parseTransaction, type VaultShares, type VaultTransactionTexts } from "./vault_status.ts";

/**
 * Month 11 is December. Time and total must equal those of `knownRow`, or the saved transaction
 * isn't found.
 */
const startShares: VaultShares = { player: 600, spouse: 400, timestamp: Date.UTC(2026, 11, 24, 9), total: 1000 };
/** Creates a row: day in December, player id, change such as "+500" or "-500", and the balance after that. */
const createRow = (day: number, who: number, change: string, balance: string): VaultTransactionTexts => ({
  date: `${day}/12/26`,
  time: "09:00:00",
  playerNameAndId: `Somebody [${who}]`,
  type: change.startsWith("-") ? "Withdrawal" : "Deposit",
  amount: `${change[0]}$${change.slice(1)}`,
  vaultBalance: `$${balance}`,
});
const knownRow = createRow(24, 7, "+1", "1,000");

// Rows are newest first. With both players, 600 + 1000 and 400 - 400 give 1600 and 0, which
// matches the newest balance of 1,600.
test.each<[string, VaultTransactionTexts[], [number, number] | null]>([
  ["nothing new", [knownRow], [600, 400]],
  [
    "transactions by both players",
    [createRow(26, 8, "-400", "1,600"), createRow(25, 7, "+1,000", "2,000"), knownRow],
    [1600, 0],
  ],
  // Counts every player except the user as the spouse, even if their name contains the user's id.
  [
    "a transaction by another player",
    [{ ...createRow(25, 77, "+5", "1,005"), playerNameAndId: "7 [77]" }, knownRow],
    [600, 405],
  ],
  ["a sum that doesn't fit", [createRow(25, 7, "+1,000", "2,001"), knownRow], null],
  ["an amount that can't be read", [createRow(25, 7, "+a lot", "2,000"), knownRow], null],
  ["the saved transaction is missing", [createRow(25, 7, "+1,000", "2,000")], null],
  ["a page from before the last visit", [createRow(23, 7, "+1", "999")], [600, 400]],
  ["another vault", [createRow(23, 7, "+1", "5,000")], null],
])("calculates the shares from transactions: %s", (_, rows, shares) => {
  // The earlier list has a balance of 999 on day 23, so a stale page with 999 keeps the shares
  // while 5,000 gives null.
  const [transactions, earlierTransactions] = [rows, [knownRow, createRow(23, 7, "+1", "999")]].map((some) =>
    some.map((one) => parseTransaction(one, 7)!),
  );
  const newShares = calculateShares(startShares, transactions!, earlierTransactions);
  expect(newShares && [newShares.player, newShares.spouse]).toEqual(shares);
});

test("keeps the sum of both shares equal to the balance over two hundred transactions", () => {
  let [balance, shares] = [startShares.total, startShares];
  const rows = [knownRow];
  for (let n = 0; n < 200; n++) {
    // The lower limit of `-balance` keeps the balance from going below zero, since `parseAmount`
    // drops minus signs.
    const change = Math.max(-balance, Math.floor(Math.random() * 5000) - 2400);
    balance += change;
    // One minute per row, from 00:00 to 03:19, keeps the times distinct and later than `knownRow`.
    const dateAndTime = { date: "25/12/26", time: `0${Math.floor(n / 60)}:${String(n % 60).padStart(2, "0")}:00` };
    const sign = change < 0 ? "-" : "+";
    rows.unshift({ ...createRow(25, n % 3 ? 7 : 8, `${sign}${Math.abs(change)}`, String(balance)), ...dateAndTime });
    const newShares = calculateShares(
      shares,
      rows.slice(0, 25).map((one) => parseTransaction(one, 7)!),
    );
    expect(newShares && newShares.player + newShares.spouse).toBe(balance);
    shares = newShares!;
  }
});

test("returns null for a row without a valid time", () =>
  expect(parseTransaction({ ...knownRow, date: "yesterday" }, 7)).toBeNull());
