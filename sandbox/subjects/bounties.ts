import { between, chance } from "../chance.ts";
import { html } from "../site/html.ts";
import { person, type View } from "../site/page.ts";
import { turningList } from "../site/turning.ts";
import { named, type Subject } from "../subject.ts";
import { dollars } from "../texts.ts";
import { statusOf } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    bounty: { amount: number; reason: string } | null;
  }
}

const rows = ({ world }: View) =>
  world.state.players.flatMap((player) => {
    if (!player.bounty) return [];
    const { state, color } = statusOf(world, player);
    return html`<li>${person(player)} <b>${dollars(player.bounty.amount)}</b> <span class="level">Level: ${player.level}</span>
      <span class="user-${color}-status">${state}</span>
      <a href="loader.php?sid=attack&user2ID=${player.id}">Attack</a></li>`;
  });

const { page, answer } = turningList("bounties.php", "Bounties", rows, "bounties-list");

export const bounties: Subject = {
  player: {
    bounty: named(
      () => ({ TobiasFenn: { amount: 250_000, reason: "Ate Mara's sandwich" } }),
      ({ id, key }) => {
        if (key || chance("bounty", id) > 0.25) return null;
        return { amount: between(1, 80, "reward", id) * 25_000, reason: "Sings at night" };
      },
    ),
  },
  icons(_, { bounty }) {
    if (!bounty) return [];
    const description = `On this person's head for ${dollars(bounty.amount)} : "${bounty.reason}"`;
    return [{ id: 13, title: "Bounty", description }];
  },
  pages: [page],
  answers: [answer],
  map: [["Getting into trouble", "bounties.php", "Bounties"]],
};
