import { uses } from "../catalogue.ts";
import { html } from "../site/html.ts";
import type { View } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import type { World } from "../world.ts";
import { barOf, setBar } from "./bars.ts";
import { typed } from "./items.ts";

declare module "../state.ts" {
  interface Faction {
    /** How many of each item its members may use. */
    armoury: Record<string, number>;
    points: number;
  }
}

const refillPoints = 30;

function refill(world: World, player: Player, bar: "energy" | "nerve"): string {
  const faction = world.faction(player.faction);
  if (!faction) return "You have no faction.";
  const { current, maximum } = barOf(world, player, bar);
  if (current >= maximum) return `Your ${bar} bar is full.`;
  if (faction.points < refillPoints) return "Your faction has no points left.";
  faction.points -= refillPoints;
  setBar(world, player, bar, maximum);
  return `You refilled your ${bar} for ${refillPoints} of your faction's points.`;
}

/** Part of the faction's page, which shows it at the address of the armoury. */
export const armouryPart = ({ world, player }: View) => {
  const faction = world.faction(player.faction);
  return html`<section id="faction-armoury" hidden><h5>Armoury</h5>
    <p>${faction?.points ?? 0} points</p>
    <ul>${Object.entries(faction?.armoury ?? {}).map(
      ([id, count]) => html`<li><span class="name">${world.item(Number(id))!.name}</span> x${count}</li>`,
    )}</ul></section>`;
};

const script = `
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

export const armoury: Subject = {
  faction: {
    armoury: (_, world) => Object.fromEntries(Object.keys(uses).map((type, n) => [typed(world, type), 20 + n * 7])),
    points: () => 1_200,
  },
  answers: [
    {
      path: "factions.php",
      query: { rfcv: /./ },
      answer({ world, player }, sent) {
        const [, bar] = /^armouryRefill(Energy|Nerve)$/.exec(sent.get("step") ?? "") ?? [];
        if (!bar) return { success: false, message: "You can't do that." };
        return { success: true, message: refill(world, player, bar === "Energy" ? "energy" : "nerve") };
      },
    },
  ],
  script,
};
