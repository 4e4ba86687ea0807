import { castOf } from "../cast.ts";
import { between, chance, pick } from "../chance.ts";
import { number } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { person, type View } from "../site/page.ts";
import type { Player } from "../state.ts";
import { named, type Subject } from "../subject.ts";
import { agoText, escapeHtml, spanText } from "../texts.ts";
import { hour, minute } from "../times.ts";
import type { World } from "../world.ts";
import { lastDefeat, lootDetails } from "./loot.ts";
import { isAtWar } from "./wars.ts";

declare module "../state.ts" {
  interface Player {
    /** Null: what somebody that nobody plays does all day, see `routine`. */
    plight: Plight | null;
    /** When somebody last played this one. */
    seen: number;
  }
}

/** By whom and when, if the clock brought it: that is an attack, too. */
export interface Beaten {
  by: number;
  at: number;
}

export interface Plight {
  hospital?: { until: number; place: string; details: string; beaten?: Beaten };
  jail?: { until: number; details: string };
  /** The last flight, also after its landing: it says where the player is. */
  flight?: { from: string; to: string; departed: number; arrives: number };
  /** Ends with the hospital stay; then the player's own routine goes on. */
  passing?: boolean;
}

export type Status = {
  description: string;
  details: string;
  state: string;
  color: string;
  until: number;
};

export const home = "Zendra";

/** Destination, what its hospital is called, one-way minutes by private plane, price of the flight. */
export const countries = [
  ["Mexico", "Mexican", 18, 6500],
  ["Cayman Islands", "Caymanian", 25, 10000],
  ["Canada", "Canadian", 29, 9000],
  ["Hawaii", "Hawaiian", 94, 11000],
  ["United Kingdom", "British", 111, 18000],
  ["Argentina", "Argentinian", 117, 21000],
  ["Switzerland", "Swiss", 123, 27000],
  ["Japan", "Japanese", 158, 32000],
  ["China", "Chinese", 169, 35000],
  ["UAE", "Emirati", 190, 32000],
  ["South Africa", "South African", 208, 40000],
] as const;

export const hospitalizedBy = ({ id, name }: Player) =>
  `Hospitalized by <a href="/profiles.php?XID=${id}">${escapeHtml(name)}</a>`;

export function plightOf(world: World, player: Player): Plight {
  const { plight } = player;
  const isOver = plight?.passing && (plight.hospital?.until ?? 0) <= world.now();
  if (plight && !isOver) return plight;
  if (world.isBoss(player)) {
    const { n, at, until } = lastDefeat(world, player);
    return beaten(world, player, at, until - at, n);
  }
  const usual = routine(world, player);
  return isAround(usual, world.now()) && isAtWar(world, player.faction) ? fights(world, player) : usual;
}

const isAround = ({ hospital, jail, flight }: Plight, now: number) =>
  (flight?.to ?? home) === home && Math.max(flight?.arrives ?? 0, hospital?.until ?? 0, jail?.until ?? 0) <= now;

/** By somebody of another faction whom nobody plays. */
function beaten(world: World, player: Player, at: number, seconds: number, n: number): Plight {
  const foes = world.state.players.filter(({ faction, key }) => !key && faction !== 0 && faction !== player.faction);
  const foe = pick(foes, "foe", player.id, n);
  const details = hospitalizedBy(foe);
  return { hospital: { until: at + seconds, place: home, details, beaten: { by: foe.id, at } } };
}

/** At war, every forty minutes many are put into hospital and come out again. */
function fights(world: World, player: Player): Plight {
  const round = 40 * minute;
  const offset = between(0, round, "round", player.id);
  const n = Math.floor((world.now() + offset) / round);
  const from = n * round - offset + between(0, 10 * minute, "hit", player.id, n);
  if (world.now() < from || chance("hurt", player.id, n) > 0.6) return {};
  return beaten(world, player, from, between(3, 29, "wound", player.id, n) * minute, n);
}

/** A day in shifts of eight hours: some of them bring a hospital bed, a cell or a journey there and back. */
function routine(world: World, player: Player): Plight {
  const shift = 8 * hour;
  const offset = between(0, shift, "offset", player.id);
  const n = Math.floor((world.now() + offset) / shift);
  const begins = n * shift - offset;
  const what = chance("shift", player.id, n);
  const from = begins + between(0, 50 * minute, "from", player.id, n);
  if (world.now() < from) return {};
  if (what < 0.22) return beaten(world, player, from, between(20, 400, "stay", player.id, n) * minute, n);
  if (what < 0.3) {
    const until = from + between(10, 240, "term", player.id, n) * minute;
    return { jail: { until, details: "Caught with a map and a ladder" } };
  }
  if (what > 0.62) return {};
  const [to, , minutes] = pick(countries, "to", player.id, n);
  const lands = from + minutes * minute;
  const leaves = lands + 10 * minute;
  return world.now() < leaves
    ? { flight: { from: home, to, departed: from, arrives: lands } }
    : { flight: { from: to, to: home, departed: leaves, arrives: leaves + minutes * minute } };
}

/** The country that the player stands in or is flying to. */
export const placeOf = (world: World, player: Player) => plightOf(world, player).flight?.to ?? home;
const isFlying = (world: World, player: Player) => (plightOf(world, player).flight?.arrives ?? 0) > world.now();

export function statusOf(world: World, player: Player): Status {
  const now = world.now();
  const { hospital, jail, flight } = plightOf(world, player);
  if (hospital && hospital.until > now) {
    const country = countries.find(([name]) => name === hospital.place)?.[1];
    const where = country ? `In ${/^[AE]/.test(country) ? "an" : "a"} ${country} hospital` : "In hospital";
    return {
      description: `${where} for ${spanText(hospital.until - now)}`,
      details: hospital.details,
      state: "Hospital",
      color: "red",
      until: hospital.until,
    };
  }
  if (jail && jail.until > now) {
    const description = `In jail for ${spanText(jail.until - now)}`;
    return { description, details: jail.details, state: "Jail", color: "red", until: jail.until };
  }
  const away = { details: "", color: "blue", until: 0 };
  if (flight && flight.arrives > now) {
    const description = flight.to === home ? `Returning to ${home} from ${flight.from}` : `Traveling to ${flight.to}`;
    return { ...away, description, state: "Traveling" };
  }
  if (flight && flight.to !== home) return { ...away, description: `In ${flight.to}`, state: "Abroad" };
  return { description: "Okay", details: lootDetails(world, player), state: "Okay", color: "green", until: 0 };
}

export function lastActionOf(world: World, player: Player) {
  const now = world.now();
  let timestamp = player.seen;
  if (!player.key) {
    const slot = 20 * minute;
    let n = Math.floor(now / slot);
    while (chance("awake", player.id, n) > 0.3) n--;
    timestamp = Math.min(now, n * slot + between(0, slot, "act", player.id, n));
  }
  const ago = Math.max(0, now - timestamp);
  const status = ago < 5 * minute ? "Online" : ago < 15 * minute ? "Idle" : "Offline";
  return { status, timestamp, relative: agoText(ago) };
}

/** The new form gives null where the old one gives 0 or an empty text. */
export function statusV2(world: World, player: Player) {
  const { description, details, state, color, until } = statusOf(world, player);
  return { description, details: details || null, state, color, until: until || null };
}

/** Why the player can do nothing now. */
export function hindrance(world: World, player: Player): string | undefined {
  const { state, description } = statusOf(world, player);
  return state === "Okay" ? undefined : `You can't do that now: ${description}.`;
}

const inState = (state: string) => (view: View) => {
  const { world } = view;
  const list = world.state.players.filter((player) => statusOf(world, player).state === state);
  return html`<ul class="users-list">${list.map(
    (player) =>
      html`<li>${person(player)} <span>level ${player.level}</span> <span>${statusOf(world, player).description}</span></li>`,
  )}</ul>`;
};

/** Hospital, jail, journeys: what keeps a player from doing things. */
export const status: Subject = {
  player: {
    plight: named<Player, Plight | null>(
      (now) => ({
        TobiasFenn: { flight: { from: home, to: "Japan", departed: now - 40 * minute, arrives: now + 118 * minute } },
        InesCalloway: {
          flight: { from: home, to: "Switzerland", departed: now - 3 * hour, arrives: now - 57 * minute },
        },
      }),
      (player, world) => {
        const { odette, foe } = castOf(world);
        if (player !== odette) return player.key ? {} : null;
        return { hospital: { until: world.now() + 47 * minute, place: home, details: hospitalizedBy(foe) } };
      },
    ),
    seen: ({ id }, world) => world.now() - between(0, 3 * hour, "seen", id),
  },
  icons(world, player) {
    const { state, details, until } = statusOf(world, player);
    if (state === "Hospital") {
      return [{ id: 15, title: "Hospital", description: details.replace(/<[^>]*>/g, ""), until }];
    }
    return state === "Jail" ? [{ id: 16, title: "Jail", description: details, until }] : [];
  },
  pages: [{ path: "hospitalview.php", title: "Hospital", draw: inState("Hospital") }],
  map: [["Getting into trouble", "hospitalview.php", "Hospital"]],
  changes: {
    hospital(world, player, value) {
      const place = isFlying(world, player) ? home : placeOf(world, player);
      const until = world.now() + number(value, "hospital");
      player.plight = { ...plightOf(world, player), hospital: { until, place, details: "Slipped on a banana peel" } };
    },
    jail(world, player, value) {
      const until = world.now() + number(value, "jail");
      player.plight = { ...plightOf(world, player), jail: { until, details: "Caught with a map and a ladder" } };
    },
  },
};
