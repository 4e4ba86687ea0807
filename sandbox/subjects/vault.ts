import { between, chance } from "../chance.ts";
import { fields, number } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { button, form, late, type View } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { dollars } from "../texts.ts";
import { hour } from "../times.ts";
import type { World } from "../world.ts";

interface Row {
  at: number;
  player: number;
  /** Below 0: taken out. */
  change: number;
  balance: number;
}

declare module "../state.ts" {
  interface Player {
    /** The vault at home, newest first. A couple has that of the older account. */
    vaultRows: Row[];
  }
}

const shownRows = 25;

const ownerOf = (world: World, player: Player): Player => {
  const spouse = world.player(player.spouse);
  return spouse && spouse.id < player.id ? spouse : player;
};

function move(world: World, player: Player, change: number): string {
  const owner = ownerOf(world, player);
  const balance = owner.money.vault + change;
  if (balance < 0 || player.money.wallet < change) return "There isn't that much.";
  player.money.wallet -= change;
  owner.money.vault = balance;
  owner.vaultRows.unshift({ at: world.now(), player: player.id, change, balance });
  return change < 0 ? `You take ${dollars(-change)}.` : `You put in ${dollars(change)}.`;
}

const two = (value: number) => String(value).padStart(2, "0");

function row(world: World, { at, player, change, balance }: Row) {
  const time = new Date(at * 1000);
  const date = `${two(time.getUTCDate())}/${two(time.getUTCMonth() + 1)}/${two(time.getUTCFullYear() % 100)}`;
  const { name, id } = world.player(player)!;
  return html`<li><div class="date"><span class="transaction-date">${date}</span>
    <span class="transaction-time">${time.toISOString().slice(11, 19)}</span></div>
    <div class="user t-overflow"><span class="d-hide"><a class="user name" title="${name} [${id}]">${name}</a></span></div>
    <div class="type">${change < 0 ? "Withdrawal" : "Deposit"}</div>
    <ul><li class="amount">${change < 0 ? "-" : "+"}${dollars(Math.abs(change))}</li>
    <li class="balance">${dollars(balance)}</li></ul></li>`;
}

function draw({ world, player }: View) {
  const { vaultRows, money } = ownerOf(world, player);
  return html`<p>Your vault holds ${dollars(money.vault)}.</p>
    ${form([button("Put in $1,000", "change", 1000), button("Take $1,000", "change", -1000)])}
    ${late(html`<ul class="vault-trans-list"><li class="title">Transactions</li>
      ${vaultRows.slice(0, shownRows).map((one) => row(world, one))}</ul>`)}`;
}

export const vault: Subject = {
  player: {
    vaultRows(player, world) {
      const rows: Row[] = [];
      let balance = player.money.vault;
      for (let n = 0; n < (balance > 0 ? 40 : 0); n++) {
        const change = Math.min(balance, between(-90, 100, "vault", player.id, n) * 10_000);
        const who = player.spouse && chance("vault who", player.id, n) < 0.4 ? player.spouse : player.id;
        if (change !== 0) rows.push({ at: world.now() - (n + 1) * 7 * hour, player: who, change, balance });
        balance -= change;
      }
      return rows;
    },
  },
  pages: [
    {
      path: "properties.php",
      title: "Properties",
      draw,
      act: ({ world, player }, sent) => move(world, player, Number(sent.get("change"))),
    },
  ],
  map: [["Getting by", "properties.php#/p=options&tab=vault", "Vault"]],
  changes: {
    /** Money in or out: { change }. */
    vault: (world, player, value) => void move(world, player, number(fields(value).change, "change")),
  },
};
