/*
 * Gives some players a bounty at the start and shows it in a paged list and as a status icon. Both
 * read the same `bounty` field, so they agree on who has one.
 */
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawPlayerLink, type PageRequest } from "../site/page.ts";
import { definePagedList } from "../site/paged_list.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import { getStatus } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /**
     * Null means that nobody has set a bounty, and the list and the icon leave such a player out.
     */
    bounty: { amount: number; reason: string } | null;
  }
}

const drawBountyRows = ({ world }: PageRequest) =>
  world.state.players.flatMap((player) => {
    if (!player.bounty) return [];
    const { state, color } = getStatus(world, player);
    return html`<li>${drawPlayerLink(player)} <b>${formatDollars(player.bounty.amount)}</b> <span class="level">Level: ${player.level}</span>
      <span class="user-${color}-status">${state}</span>
      <a href="loader.php?sid=attack&user2ID=${player.id}">Attack</a></li>`;
  });

/**
 * The page and its list route come from one definition, and the subject below must register both.
 */
const { page, listAjaxRoute } = definePagedList("bounties.php", "Bounties", drawBountyRows, "bounties-list");

export const bountiesSubject: Subject = {
  initialPlayerValueGetters: {
    bounty: createInitialValueGetterByOwnerName(
      () => ({ TobiasFenn: { amount: 250_000, reason: "Ate Mara's sandwich" } }),
      ({ id, key }) => {
        // Players with a key start without a bounty, as do others whose random number exceeds
        // 0.25.
        if (key || getSeededRandomNumber("bounty", id) > 0.25) return null;
        // A separate seed keeps the amount independent of the draw above. A drawn 12 gives
        // $300,000.
        return { amount: seededInteger(1, 80, "reward", id) * 25_000, reason: "Sings at night" };
      },
    ),
  },
  getPlayerStatusIcons(_, { bounty }) {
    if (!bounty) return [];
    const description = `On this person's head for ${formatDollars(bounty.amount)} : "${bounty.reason}"`;
    return [{ id: 13, title: "Bounty", description }];
  },
  pages: [page],
  ajaxRoutes: [listAjaxRoute],
  cityMapEntries: [["Getting into trouble", "bounties.php", "Bounties"]],
};
