import { own } from "../call.ts";
import { ControlError, fields, number } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { button, form, late, type Page, type View } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { dollars } from "../texts.ts";
import { minute } from "../times.ts";
import type { World } from "../world.ts";
import { buyAbroad, shopAbroad } from "./foreign_shops.ts";
import { countries, hindrance, home, placeOf, plightOf, statusOf } from "./status.ts";

function fly(world: World, player: Player, to: string): string {
  const from = placeOf(world, player);
  const away = statusOf(world, player).state === "Abroad";
  if (!away) {
    const reason = hindrance(world, player);
    if (reason) return reason;
  }
  const flight = countries.find(([name]) => name === (away ? from : to));
  if (!flight || (away && to !== home)) return "Nobody flies there.";
  const [, , minutes, price] = flight;
  if (!away) {
    if (player.money.wallet < price) return "You can't pay for the flight.";
    player.money.wallet -= price;
  }
  player.plight = { flight: { from, to, departed: world.now(), arrives: world.now() + minutes * minute } };
  return `You are on your way to ${to}.`;
}

/** The agency at home, the shop abroad, and the view out of the plane in between. */
function travelPage({ world, player }: View) {
  const { state, description } = statusOf(world, player);
  if (state === "Abroad") return shopAbroad(world, player);
  if (state === "Traveling") {
    return html`<div class="airspaceScene___a1"><i></i></div>
      <div class="factWrapper___a1">Did you know? The harbour's gulls fly this route for nothing.</div>
      <p>${description}</p>`;
  }
  return late(
    form(
      countries.map(
        ([name, , minutes, price]) =>
          html`<p class="choice"><span>${name}: ${minutes} minutes, ${dollars(price)}</span> ${button("Fly", "to", name)}</p>`,
      ),
    ),
  );
}
const travelPageAt = (path: string, query?: Page["query"]): Page => ({
  path,
  query,
  title({ world, player }) {
    const { state } = statusOf(world, player);
    return state === "Abroad" ? placeOf(world, player) : state === "Traveling" ? "Traveling" : "Travel Agency";
  },
  draw: travelPage,
  act: ({ world, player }, sent) =>
    sent.has("item") ? buyAbroad(world, player, sent) : fly(world, player, sent.get("to") ?? ""),
});

export const travel: Subject = {
  v1: {
    user: {
      travel(call) {
        const { flight } = plightOf(call.world, own(call));
        return {
          travel: {
            destination: flight?.to ?? home,
            method: "Private",
            timestamp: flight?.arrives ?? 0,
            departed: flight?.departed ?? 0,
            time_left: Math.max(0, (flight?.arrives ?? 0) - call.world.now()),
          },
        };
      },
    },
  },
  pages: [travelPageAt("travelagency.php"), travelPageAt("page.php", { sid: /^travel$/ })],
  map: [["Getting by", "travelagency.php", "Travel agency"]],
  changes: {
    /** A country, or `{ to, seconds }`. */
    travel(world, player, value) {
      const to = typeof value === "string" ? value : fields(value).to;
      const from = placeOf(world, player);
      const minutes = countries.find(([name]) => name === to || (to === home && name === from))?.[2];
      if (typeof to !== "string" || (!minutes && to !== home))
        throw new ControlError(`"travel" must name one of: ${[home, ...countries.map(([name]) => name)].join(", ")}`);
      const lasts =
        fields(value).seconds === undefined ? (minutes ?? 0) * minute : number(fields(value).seconds, "seconds");
      const flight = { from, to, departed: world.now(), arrives: world.now() + lasts };
      player.plight = { ...plightOf(world, player), flight };
    },
  },
};
