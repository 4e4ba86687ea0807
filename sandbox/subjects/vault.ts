/*
 * Keeps a home vault that married couples share, with its balance, its list of transactions and
 * the page to use it. Both the form and the property setter go through moveMoney, which changes
 * wallet, vault and list together. The page and moveMoney both look up the vault's owner first, so
 * spouses see and change the same balance. New players get an invented history that fits their
 * starting balance.
 */
import { requireNumber, toFieldsOrEmpty } from "../control_fields.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import {
  drawAmountField,
  drawButton,
  drawDelayedContent,
  drawPostForm,
  type PageRequest,
  readAmount,
} from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import { hourSeconds } from "../times.ts";
import type { World } from "../world.ts";

interface HomeVaultTransaction {
  at: number;
  /**
   * Id of whoever moved the money, which may be the spouse of the vault's owner.
   */
  player: number;
  /** Negative for withdrawals. */
  change: number;
  /**
   * Balance right after this change.
   */
  balance: number;
}

declare module "../state.ts" {
  interface Player {
    /** Transactions of the home vault, the newest first. A married couple shares the vault of the older account. */
    vaultRows: HomeVaultTransaction[];
  }
}

/**
 * Limits only the display; the stored list isn't shortened.
 */
const maxShownRows = 25;

/**
 * The lower id counts as the older account: for spouses 5 and 9, both calls return player 5.
 * Without a spouse, players own their vault.
 */
const getVaultOwner = (world: World, player: Player): Player => {
  const spouse = world.getPlayer(player.spouse);
  return spouse && spouse.id < player.id ? spouse : player;
};

function moveMoney(world: World, player: Player, change: number): string {
  const owner = getVaultOwner(world, player);
  const balance = owner.money.vault + change;
  // The first test stops withdrawals beyond the vault's balance, the second deposits beyond the
  // wallet. Both come before any change, so a refusal leaves everything as it was.
  if (balance < 0 || player.money.wallet < change) return "There isn't that much.";
  // One signed amount serves both directions: a change of -200 takes 200 from the vault and adds
  // 200 to the wallet.
  player.money.wallet -= change;
  owner.money.vault = balance;
  // Adding at the front keeps the newest first, which the page relies on when it cuts the list.
  owner.vaultRows.unshift({ at: world.nowSeconds(), player: player.id, change, balance });
  return change < 0 ? `You take ${formatDollars(-change)}.` : `You put in ${formatDollars(change)}.`;
}

const padToTwoDigits = (value: number) => String(value).padStart(2, "0");

function drawTransaction(world: World, { at, player, change, balance }: HomeVaultTransaction) {
  const transactionDate = new Date(at * 1000);
  const date = `${padToTwoDigits(transactionDate.getUTCDate())}/${padToTwoDigits(transactionDate.getUTCMonth() + 1)}/${padToTwoDigits(transactionDate.getUTCFullYear() % 100)}`;
  const { name, id } = world.getPlayer(player)!;
  return html`<li><div class="date"><span class="transaction-date">${date}</span>
    <span class="transaction-time">${transactionDate.toISOString().slice(11, 19)}</span></div>
    <div class="user t-overflow"><span class="d-hide"><a class="user name" title="${name} [${id}]">${name}</a></span></div>
    <div class="type">${change < 0 ? "Withdrawal" : "Deposit"}</div>
    <ul><li class="amount">${change < 0 ? "-" : "+"}${formatDollars(Math.abs(change))}</li>
    <li class="balance">${formatDollars(balance)}</li></ul></li>`;
}

function drawVaultPage({ world, player }: PageRequest) {
  const { vaultRows, money } = getVaultOwner(world, player);
  return html`<p>Your vault holds ${formatDollars(money.vault)}.</p>
    ${drawPostForm([drawAmountField("amount"), drawButton("Put in", "direction", 1), drawButton("Take", "direction", -1)])}
    ${drawDelayedContent(html`<ul class="vault-trans-list"><li class="title">Transactions</li>
      ${vaultRows.slice(0, maxShownRows).map((one) => drawTransaction(world, one))}</ul>`)}`;
}

export const homeVaultSubject: Subject = {
  initialPlayerValueGetters: {
    // Works backwards from the present balance. Each row stores the balance after its change, and
    // subtracting the change gives the balance for the next older row. The rows are seven hours
    // apart, and an empty vault gets none.
    vaultRows(player, world) {
      const transactions: HomeVaultTransaction[] = [];
      let balance = player.money.vault;
      for (let n = 0; n < (balance > 0 ? 40 : 0); n++) {
        // The cap keeps older balances from going negative: with 300,000 left, a drawn deposit of
        // 500,000 becomes 300,000, so the balance before it was 0.
        const change = Math.min(balance, seededInteger(-90, 100, "vault", player.id, n) * 10_000);
        const playerId =
          player.spouse && getSeededRandomNumber("vault who", player.id, n) < 0.4 ? player.spouse : player.id;
        // A change can be 0, by the draw or by the cap at an empty balance; such a row is left
        // out.
        if (change !== 0)
          transactions.push({ at: world.nowSeconds() - (n + 1) * 7 * hourSeconds, player: playerId, change, balance });
        balance -= change;
      }
      return transactions;
    },
  },
  pages: [
    {
      path: "properties.php",
      title: "Properties",
      draw: drawVaultPage,
      handleForm({ world, player }, sentForm) {
        const amount = readAmount(sentForm, "amount");
        if (!amount) return "How much?";
        // The buttons send 1 or -1, which turns the amount into a deposit or a withdrawal.
        return moveMoney(world, player, amount * Number(sentForm.get("direction")));
      },
    },
  ],
  cityMapEntries: [["Getting by", "properties.php#/p=options&tab=vault", "Vault"]],
  playerPropertySetters: {
    /** Moves money from the wallet into the vault, or back if `change` is negative: `{ change }`. */
    vault: (world, player, value) =>
      void moveMoney(world, player, requireNumber(toFieldsOrEmpty(value).change, "change")),
  },
};
