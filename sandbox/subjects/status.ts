import { requireNumber } from "../control_fields.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import { getSeededRandomNumber, seededInteger, seededPick } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawPlayerLink, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { escapeHtml, formatDuration, formatTimeAgo } from "../texts.ts";
import { hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getLastSimulatedDefeat, getLootLevelText } from "./loot.ts";
import { isAtWar } from "./wars.ts";

declare module "../state.ts" {
  interface Player {
    /** Null for players who follow a daily routine, for whom `getRoutineStatusCauses` calculates the causes. */
    storedStatusCauses: StatusCauses | null;
    /** In epoch seconds. For players who can't be signed in to, `getLastAction` calculates another time. */
    lastActionAt: number;
  }
}

/** An attack between two players that nobody controls: the attacker's id, and the time in epoch seconds. */
export interface SimulatedAttack {
  by: number;
  at: number;
}

/**
 * A player's hospital stay, jail term and last flight, which determine their status and location. `beaten` is the
 * simulated attack that led to the hospital stay.
 */
export interface StatusCauses {
  hospital?: { until: number; place: string; details: string; beaten?: SimulatedAttack };
  jail?: { until: number; details: string };
  /** The last flight, which shows the player's location even after landing. */
  flight?: { from: string; to: string; departed: number; arrives: number };
  /** Whether these causes apply only until the hospital stay ends. Afterwards, the player's daily routine continues. */
  isOnlyForHospitalStay?: boolean;
}

export type Status = {
  description: string;
  details: string;
  state: string;
  color: string;
  until: number;
};

export const homeCity = "Zendra";

/** Countries that players can travel to: name, adjective, minutes of a one-way flight, price of the flight. */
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

export const getHospitalizedByHtml = ({ id, name }: Player) =>
  `Hospitalized by <a href="/profiles.php?XID=${id}">${escapeHtml(name)}</a>`;

export function getStatusCauses(world: World, player: Player): StatusCauses {
  const { storedStatusCauses } = player;
  const areStoredCausesOver =
    storedStatusCauses?.isOnlyForHospitalStay && (storedStatusCauses.hospital?.until ?? 0) <= world.nowSeconds();
  if (storedStatusCauses && !areStoredCausesOver) return storedStatusCauses;
  if (world.isLootBoss(player)) {
    const { defeatIndex, at, releasedAt } = getLastSimulatedDefeat(world, player);
    return createHospitalStayAfterAttack(world, player, at, releasedAt - at, defeatIndex);
  }
  const routineCauses = getRoutineStatusCauses(world, player);
  return isFreeInHomeCity(routineCauses, world.nowSeconds()) && isAtWar(world, player.faction)
    ? getWarStatusCauses(world, player)
    : routineCauses;
}

const isFreeInHomeCity = ({ hospital, jail, flight }: StatusCauses, now: number) =>
  (flight?.to ?? homeCity) === homeCity &&
  Math.max(flight?.arrives ?? 0, hospital?.until ?? 0, jail?.until ?? 0) <= now;

/** Returns a hospital stay after an attack by a random member of another faction. */
function createHospitalStayAfterAttack(
  world: World,
  player: Player,
  at: number,
  seconds: number,
  n: number,
): StatusCauses {
  const opponents = world.state.players.filter(
    ({ faction, key }) => !key && faction !== 0 && faction !== player.faction,
  );
  const opponent = seededPick(opponents, "foe", player.id, n);
  const attackerText = getHospitalizedByHtml(opponent);
  return { hospital: { until: at + seconds, place: homeCity, details: attackerText, beaten: { by: opponent.id, at } } };
}

/** Returns the status causes of a member during a war. In each period of 40 minutes, many members get into hospital. */
function getWarStatusCauses(world: World, player: Player): StatusCauses {
  const periodSeconds = 40 * minuteSeconds;
  const periodOffset = seededInteger(0, periodSeconds, "round", player.id);
  const n = Math.floor((world.nowSeconds() + periodOffset) / periodSeconds);
  const attackedAt = n * periodSeconds - periodOffset + seededInteger(0, 10 * minuteSeconds, "hit", player.id, n);
  if (world.nowSeconds() < attackedAt || getSeededRandomNumber("hurt", player.id, n) > 0.6) return {};
  return createHospitalStayAfterAttack(
    world,
    player,
    attackedAt,
    seededInteger(3, 29, "wound", player.id, n) * minuteSeconds,
    n,
  );
}

/**
 * Returns the status causes of players who can't be signed in to. Each eight hours of their routine may include a
 * hospital stay, jail, or a journey.
 */
function getRoutineStatusCauses(world: World, player: Player): StatusCauses {
  const shiftSeconds = 8 * hourSeconds;
  const shiftOffset = seededInteger(0, shiftSeconds, "offset", player.id);
  const n = Math.floor((world.nowSeconds() + shiftOffset) / shiftSeconds);
  const shiftStart = n * shiftSeconds - shiftOffset;
  const routineKind = getSeededRandomNumber("shift", player.id, n);
  const routineStartsAt = shiftStart + seededInteger(0, 50 * minuteSeconds, "from", player.id, n);
  if (world.nowSeconds() < routineStartsAt) return {};
  if (routineKind < 0.22)
    return createHospitalStayAfterAttack(
      world,
      player,
      routineStartsAt,
      seededInteger(20, 400, "stay", player.id, n) * minuteSeconds,
      n,
    );
  if (routineKind < 0.3) {
    const jailedUntil = routineStartsAt + seededInteger(10, 240, "term", player.id, n) * minuteSeconds;
    return { jail: { until: jailedUntil, details: "Caught with a map and a ladder" } };
  }
  if (routineKind > 0.62) return {};
  const [to, , minutes] = seededPick(countries, "to", player.id, n);
  const landsAt = routineStartsAt + minutes * minuteSeconds;
  const leavesAt = landsAt + 10 * minuteSeconds;
  return world.nowSeconds() < leavesAt
    ? { flight: { from: homeCity, to, departed: routineStartsAt, arrives: landsAt } }
    : { flight: { from: to, to: homeCity, departed: leavesAt, arrives: leavesAt + minutes * minuteSeconds } };
}

/** Returns the country where the player is or to which they are flying; `homeCity` at home. */
export const getLocationOrDestination = (world: World, player: Player) =>
  getStatusCauses(world, player).flight?.to ?? homeCity;
const isFlying = (world: World, player: Player) =>
  (getStatusCauses(world, player).flight?.arrives ?? 0) > world.nowSeconds();

export function getStatus(world: World, player: Player): Status {
  const now = world.nowSeconds();
  const { hospital, jail, flight } = getStatusCauses(world, player);
  if (hospital && hospital.until > now) {
    const country = countries.find(([name]) => name === hospital.place)?.[1];
    const hospitalText = country ? `In ${/^[AE]/.test(country) ? "an" : "a"} ${country} hospital` : "In hospital";
    return {
      description: `${hospitalText} for ${formatDuration(hospital.until - now)}`,
      details: hospital.details,
      state: "Hospital",
      color: "red",
      until: hospital.until,
    };
  }
  if (jail && jail.until > now) {
    const description = `In jail for ${formatDuration(jail.until - now)}`;
    return { description, details: jail.details, state: "Jail", color: "red", until: jail.until };
  }
  const awayStatus = { details: "", color: "blue", until: 0 };
  if (flight && flight.arrives > now) {
    const description =
      flight.to === homeCity ? `Returning to ${homeCity} from ${flight.from}` : `Traveling to ${flight.to}`;
    return { ...awayStatus, description, state: "Traveling" };
  }
  if (flight && flight.to !== homeCity) return { ...awayStatus, description: `In ${flight.to}`, state: "Abroad" };
  return { description: "Okay", details: getLootLevelText(world, player), state: "Okay", color: "green", until: 0 };
}

export function getLastAction(world: World, player: Player) {
  const now = world.nowSeconds();
  let timestamp = player.lastActionAt;
  if (!player.key) {
    const activityPeriod = 20 * minuteSeconds;
    let n = Math.floor(now / activityPeriod);
    while (getSeededRandomNumber("awake", player.id, n) > 0.3) n--;
    timestamp = Math.min(now, n * activityPeriod + seededInteger(0, activityPeriod, "act", player.id, n));
  }
  const secondsAgo = Math.max(0, now - timestamp);
  const status = secondsAgo < 5 * minuteSeconds ? "Online" : secondsAgo < 15 * minuteSeconds ? "Idle" : "Offline";
  return { status, timestamp, relative: formatTimeAgo(secondsAgo) };
}

/** Returns the status in the format of API version 2, with null instead of 0 or "". */
export function getStatusV2(world: World, player: Player) {
  const { description, details, state, color, until } = getStatus(world, player);
  return { description, details: details || null, state, color, until: until || null };
}

/** Returns why the player can't act at the moment, or undefined if they can. */
export function getUnableToActReason(world: World, player: Player): string | undefined {
  const { state, description } = getStatus(world, player);
  return state === "Okay" ? undefined : `You can't do that now: ${description}.`;
}

const createPlayersInStateRenderer = (state: string) => (request: PageRequest) => {
  const { world } = request;
  const playersInState = world.state.players.filter((player) => getStatus(world, player).state === state);
  return html`<ul class="users-list">${playersInState.map(
    (player) =>
      html`<li>${drawPlayerLink(player)} <span>level ${player.level}</span> <span>${getStatus(world, player).description}</span></li>`,
  )}</ul>`;
};

/** Players' status: okay, in hospital, in jail, travelling or abroad. */
export const statusSubject: Subject = {
  initialPlayerValueGetters: {
    storedStatusCauses: createInitialValueGetterByOwnerName<Player, StatusCauses | null>(
      (now) => ({
        TobiasFenn: {
          flight: {
            from: homeCity,
            to: "Japan",
            departed: now - 40 * minuteSeconds,
            arrives: now + 118 * minuteSeconds,
          },
        },
        InesCalloway: {
          flight: {
            from: homeCity,
            to: "Switzerland",
            departed: now - 3 * hourSeconds,
            arrives: now - 57 * minuteSeconds,
          },
        },
      }),
      (player, world) => {
        const { odette, foe: opponent } = getNamedPlayersAndRivals(world);
        if (player !== odette) return player.key ? {} : null;
        return {
          hospital: {
            until: world.nowSeconds() + 47 * minuteSeconds,
            place: homeCity,
            details: getHospitalizedByHtml(opponent),
          },
        };
      },
    ),
    lastActionAt: ({ id }, world) => world.nowSeconds() - seededInteger(0, 3 * hourSeconds, "seen", id),
  },
  getPlayerStatusIcons(world, player) {
    const { state, details, until } = getStatus(world, player);
    if (state === "Hospital") {
      return [{ id: 15, title: "Hospital", description: details.replace(/<[^>]*>/g, ""), until }];
    }
    return state === "Jail" ? [{ id: 16, title: "Jail", description: details, until }] : [];
  },
  pages: [{ path: "hospitalview.php", title: "Hospital", draw: createPlayersInStateRenderer("Hospital") }],
  cityMapEntries: [["Getting into trouble", "hospitalview.php", "Hospital"]],
  playerPropertySetters: {
    hospital(world, player, value) {
      const place = isFlying(world, player) ? homeCity : getLocationOrDestination(world, player);
      const until = world.nowSeconds() + requireNumber(value, "hospital");
      player.storedStatusCauses = {
        ...getStatusCauses(world, player),
        hospital: { until, place, details: "Slipped on a banana peel" },
      };
    },
    jail(world, player, value) {
      const until = world.nowSeconds() + requireNumber(value, "jail");
      player.storedStatusCauses = {
        ...getStatusCauses(world, player),
        jail: { until, details: "Caught with a map and a ladder" },
      };
    },
  },
};
