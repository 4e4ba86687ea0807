/*
 * Gives each faction a stock of items and a number of points, and lets members spend the points on
 * refilling their energy or nerve bar. The faction's page includes the armoury as a hidden
 * section, and the script switches between it and the page's other content by the address's hash.
 * A refill arrives as a `step` sent to `factions.php`, which is translated into a bar's name,
 * checked and then paid for from the points that all members share.
 */
import { barAndCooldownEffectByType } from "../catalogue.ts";
import { html } from "../site/html.ts";
import type { PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import type { World } from "../world.ts";
import { getBar, setBar } from "./bars.ts";
import { getItemIdOfType } from "./items.ts";

declare module "../state.ts" {
  interface Faction {
    /** Number of pieces by item id that members may use. */
    armoury: Record<string, number>;
    /**
     * Shared by the faction's members: a refill by one leaves fewer for the others.
     */
    points: number;
  }
}

/**
 * A fixed price, however much of the bar is missing: filling up the last point costs as much as
 * filling an empty bar.
 */
const pointsPerRefill = 30;

/**
 * Returns a message for the player in every case. All checks come before the first change, so a
 * refused refill costs nothing and leaves the bar as it was.
 */
function refillBarWithFactionPoints(world: World, player: Player, bar: "energy" | "nerve"): string {
  const faction = world.getFaction(player.faction);
  if (!faction) return "You have no faction.";
  const { current, maximum } = getBar(world, player, bar);
  // Also covers a bar above its maximum, which a refill would otherwise lower.
  if (current >= maximum) return `Your ${bar} bar is full.`;
  // Exactly 30 points are enough and leave 0, so the number can't become negative here.
  if (faction.points < pointsPerRefill) return "Your faction has no points left.";
  faction.points -= pointsPerRefill;
  // Sets the bar to its maximum instead of adding to it, so the result doesn't depend on the
  // energy or nerve that was left.
  setBar(world, player, bar, maximum);
  return `You refilled your ${bar} for ${pointsPerRefill} of your faction's points.`;
}

/** The armoury on the faction's page. The script below shows it only at the armoury's address. */
export const drawArmouryOnFactionPage = ({ world, player }: PageRequest) => {
  // Undefined for a player without a faction; the section then shows 0 points and an empty list.
  const faction = world.getFaction(player.faction);
  // Starts hidden so that the armoury doesn't show before the script has looked at the hash. The
  // script finds the section by this id. The item ids are object keys and therefore strings, so
  // they are converted to numbers for `getItem`.
  return html`<section id="faction-armoury" hidden><h5>Armoury</h5>
    <p>${faction?.points ?? 0} points</p>
    <ul>${Object.entries(faction?.armoury ?? {}).map(
      ([id, count]) => html`<li><span class="name">${world.getItem(Number(id))!.name}</span> x${count}</li>`,
    )}</ul></section>`;
};

/**
 * Runs once at the start and again whenever the hash changes, since such a change doesn't reload
 * the page. `:scope >` limits the search to direct children of the section's parent; without it,
 * the armoury's own paragraph with the points would be hidden too. On pages without the section,
 * nothing happens.
 */
const armouryScript = `
const armoury = document.getElementById("faction-armoury");
if (armoury) {
  const show = () => {
    const isOpen = location.hash.includes("tab=armoury");
    for (const part of armoury.parentElement.querySelectorAll(":scope > :is(p, table)")) part.hidden = isOpen;
    armoury.hidden = !isOpen;
  };
  addEventListener("hashchange", show);
  show();
}
`;

export const armourySubject: Subject = {
  initialFactionValueGetters: {
    // The stock grows with the type's place in the catalogue: 20 pieces of the first, 27 of the
    // second, 34 of the third.
    armoury: (_, world) =>
      Object.fromEntries(
        Object.keys(barAndCooldownEffectByType).map((type, n) => [getItemIdOfType(world, type), 20 + n * 7]),
      ),
    // Enough for 40 refills at 30 points each.
    points: () => 1_200,
  },
  ajaxRoutes: [
    {
      path: "factions.php",
      queryPatterns: { rfcv: /./ },
      // `success` tells that the step is a known one. A refill that is refused, for example
      // because the bar is full, also has `success: true`, with the reason in `message`.
      respondWithHtmlOrJson({ world, player }, sentForm) {
        // "armouryRefillNerve" gives "Nerve". A missing step or any other text doesn't match, and
        // the empty array then leaves `bar` undefined instead of failing on null.
        const [, bar] = /^armouryRefill(Energy|Nerve)$/.exec(sentForm.get("step") ?? "") ?? [];
        if (!bar) return { success: false, message: "You can't do that." };
        // The step has the bar's name with a capital letter, while `getBar` and `setBar` are
        // called with the lower-case one.
        return {
          success: true,
          message: refillBarWithFactionPoints(world, player, bar === "Energy" ? "energy" : "nerve"),
        };
      },
    },
  ],
  siteWideScript: armouryScript,
};
