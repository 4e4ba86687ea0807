/*
 * Sells flights, shows the page that fits the player's stage of travel and reports the flight to
 * the API. The stage comes from getStatus: at home the page lists tickets, in the air it shows the
 * view, and abroad it becomes the shop. A flight is one entry in the player's stored status
 * causes, holding its origin, destination, departure and arrival. Submitted forms and the property
 * setter write that entry, and the v1 selection reads it back.
 */
import { requireOwnPlayer } from "../api_call.ts";
import { ControlError, requireNumber, toFieldsOrEmpty } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { drawButton, drawDelayedContent, drawPostForm, type PageDefinition, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import { minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { buyInForeignShop, drawForeignShop } from "./foreign_shops.ts";
import {
  countries,
  getLocationOrDestination,
  getStatus,
  getStatusCauses,
  getUnableToActReason,
  homeCity,
} from "./status.ts";

/** Takes the price from the player's wallet and starts the flight. Returns a message for the player. */
function payAndStartFlight(world: World, player: Player, to: string): string {
  const departureCountry = getLocationOrDestination(world, player);
  const isAbroad = getStatus(world, player).state === "Abroad";
  // Only a player who isn't abroad can be stopped by their status here. Someone abroad skips this
  // check, so the way home stays open.
  if (!isAbroad) {
    const blockedReason = getUnableToActReason(world, player);
    if (blockedReason) return blockedReason;
  }
  // The table has no row for the home city, so a return flight takes its duration from the row of
  // the country being left. An outbound flight uses the row of its destination.
  const flight = countries.find(([name]) => name === (isAbroad ? departureCountry : to));
  // From abroad the only valid destination is the home city. An empty or unknown name sent from
  // home finds no row and ends here, before any money moves.
  if (!flight || (isAbroad && to !== homeCity)) return "Nobody flies there.";
  const [, , minutes, price] = flight;
  // Only the outbound flight costs money; the return is free. Checking the wallet before
  // subtracting keeps it from going below zero.
  if (!isAbroad) {
    if (player.money.wallet < price) return "You can't pay for the flight.";
    player.money.wallet -= price;
  }
  // This replaces all stored causes with the flight, whereas the travel setter below keeps the
  // others.
  player.storedStatusCauses = {
    flight: {
      from: departureCountry,
      to,
      departed: world.nowSeconds(),
      arrives: world.nowSeconds() + minutes * minuteSeconds,
    },
  };
  return `You are on your way to ${to}.`;
}

/** Draws the travel page: the travel agency at home, a view from the plane during flights, and the shop abroad. */
function drawTravelPage({ world, player }: PageRequest) {
  const { state, description } = getStatus(world, player);
  if (state === "Abroad") return drawForeignShop(world, player);
  if (state === "Traveling") {
    return html`<div class="airspaceScene___a1"><i></i></div>
      <div class="factWrapper___a1">Did you know? The harbour's gulls fly this route for nothing.</div>
      <p>${description}</p>`;
  }
  return drawDelayedContent(
    drawPostForm(
      countries.map(
        ([name, , minutes, price]) =>
          html`<p class="choice"><span>${name}: ${minutes} minutes, ${formatDollars(price)}</span> ${drawButton("Fly", "to", name)}</p>`,
      ),
    ),
  );
}
/**
 * Builds the same page for two addresses, one of which also needs a matching query.
 */
const defineTravelPage = (path: string, queryPatterns?: PageDefinition["queryPatterns"]): PageDefinition => ({
  path,
  queryPatterns,
  title({ world, player }) {
    const { state } = getStatus(world, player);
    return state === "Abroad"
      ? getLocationOrDestination(world, player)
      : state === "Traveling"
        ? "Traveling"
        : "Travel Agency";
  },
  draw: drawTravelPage,
  // Forms of the shop and of the ticket list arrive at the same page, so the presence of an "item"
  // field tells them apart.
  handleForm: ({ world, player }, sentForm) =>
    sentForm.has("item")
      ? buyInForeignShop(world, player, sentForm)
      : payAndStartFlight(world, player, sentForm.get("to") ?? ""),
});

export const travelSubject: Subject = {
  v1Selections: {
    user: {
      travel(call) {
        const { flight } = getStatusCauses(call.world, requireOwnPlayer(call));
        // Without a flight, the home city and zeros are reported. The lower bound of 0 keeps
        // time_left from turning negative once the arrival time has passed.
        return {
          travel: {
            destination: flight?.to ?? homeCity,
            method: "Private",
            timestamp: flight?.arrives ?? 0,
            departed: flight?.departed ?? 0,
            time_left: Math.max(0, (flight?.arrives ?? 0) - call.world.nowSeconds()),
          },
        };
      },
    },
  },
  pages: [defineTravelPage("travelagency.php"), defineTravelPage("page.php", { sid: /^travel$/ })],
  cityMapEntries: [["Getting by", "travelagency.php", "Travel agency"]],
  playerPropertySetters: {
    /** Starts a free flight to a country: its name, or `{ to, seconds }` for a flight of this duration. */
    travel(world, player, value) {
      const to = typeof value === "string" ? value : toFieldsOrEmpty(value).to;
      const departureCountry = getLocationOrDestination(world, player);
      // As in a paid flight, a trip home takes the minutes of the country being left.
      const minutes = countries.find(([name]) => name === to || (to === homeCity && name === departureCountry))?.[2];
      // The home city is accepted even without a matching row; the duration then falls back to 0,
      // so the flight arrives at once.
      if (typeof to !== "string" || (!minutes && to !== homeCity))
        throw new ControlError(
          `"travel" must name one of: ${[homeCity, ...countries.map(([name]) => name)].join(", ")}`,
        );
      // Only a missing `seconds` selects the table's duration; an explicit 0 is used as given.
      const durationSeconds =
        toFieldsOrEmpty(value).seconds === undefined
          ? (minutes ?? 0) * minuteSeconds
          : requireNumber(toFieldsOrEmpty(value).seconds, "seconds");
      const flight = {
        from: departureCountry,
        to,
        departed: world.nowSeconds(),
        arrives: world.nowSeconds() + durationSeconds,
      };
      player.storedStatusCauses = { ...getStatusCauses(world, player), flight };
    },
  },
};
