/*
 * Adds factions to the simulated game: state fields with their starting values, JSON for the v1
 * and v2 APIs, a page and a status icon. The exported subject ties these together, its getters
 * filling the fields that the handlers later read. Membership is taken from each player's
 * `faction` id, so member lists are derived by filtering the players whenever they are needed.
 * Leaders are found by comparing `position` strings.
 */
import { type ApiCall, getRequestedFaction, getRequestedPlayer } from "../api_call.ts";
import { requireNumber } from "../control_fields.ts";
import { seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawPlayerLink, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { daySeconds, getDaysSince } from "../times.ts";
import type { World } from "../world.ts";
import { drawArmouryOnFactionPage } from "./armoury.ts";
import { getChain } from "./chain.ts";
import { getLastAction, getStatus } from "./status.ts";
import { getAllWars } from "./wars.ts";

declare module "../state.ts" {
  interface Faction {
    /**
     * In seconds, on the same clock as `world.nowSeconds()`; the API turns it into an age in days.
     */
    founded: number;
    respect: number;
    bestChain: number;
  }
  interface Player {
    /**
     * A free title, which may be empty. "Leader" and "Co-leader" are compared literally in
     * `getBasicFactionData`, so another spelling would leave those fields at 0.
     */
    position: string;
    /** When the player joined the faction. */
    joined: number;
    /** Whether the player's API key may read the faction's attacks and crimes. */
    factionAccess: boolean;
  }
}

/**
 * Positions fixed by name. An empty string is an entry too and differs from a missing name, for
 * which the `position` getter chooses a title.
 */
const positionByPlayerName: Record<string, string> = {
  MaraQuill: "Co-leader",
  TobiasFenn: "Planner",
  OdetteMarsh: "Recruit",
  PietNovice: "",
  InesCalloway: "Leader",
};

/** Returns the faction's members, the leader first, then by the time they joined. */
export const getMemberPlayers = (world: World, faction: number) =>
  world.state.players.filter((player) => player.faction === faction).sort((a, b) => a.joined - b.joined);

/**
 * The lookup decides whether there is a faction, not the id. An id that matches no faction gives
 * "None" and 0 days, while `faction_id` still holds that id.
 */
export function getPlayerFactionJson(world: World, player: Player) {
  const faction = world.getFaction(player.faction);
  return {
    position: faction ? player.position : "None",
    faction_id: player.faction,
    days_in_faction: faction ? getDaysSince(world, player.joined) : 0,
    faction_name: faction ? escapeHtml(faction.name) : "None",
    faction_tag: faction ? escapeHtml(faction.tag) : "",
  };
}

function getBasicFactionData(call: ApiCall): ApiResponse {
  const { world } = call;
  const faction = getRequestedFaction(call);
  // Returns empty fields for an unknown faction, as the real game does.
  if (!faction) {
    return {
      ID: null,
      name: null,
      tag: null,
      leader: null,
      "co-leader": null,
      respect: null,
      age: null,
      best_chain: null,
      members: [],
    };
  }
  // In order of joining, so if several members hold a position, the longest-serving one is
  // reported for it.
  const members = getMemberPlayers(world, faction.id);
  // Gives 0 when nobody holds the position, whereas an unknown faction has null there.
  const getMemberIdByPosition = (position: string) => members.find((member) => member.position === position)?.id ?? 0;
  // The members are in a `Map` because a plain object would list number-like keys in ascending
  // order and lose the order of joining.
  return {
    ID: faction.id,
    name: escapeHtml(faction.name),
    tag: escapeHtml(faction.tag),
    leader: getMemberIdByPosition("Leader"),
    "co-leader": getMemberIdByPosition("Co-leader"),
    respect: faction.respect,
    age: getDaysSince(world, faction.founded),
    best_chain: faction.bestChain,
    members: new Map(
      members.map((member) => [
        String(member.id),
        {
          name: member.name,
          level: member.level,
          days_in_faction: getDaysSince(world, member.joined),
          last_action: getLastAction(world, member),
          status: getStatus(world, member),
          position: member.position,
        },
      ]),
    ),
  };
}

/**
 * Shows the faction in `ID` only for `step=profile`. Any other step, such as `step=your` in the
 * city map link, shows the viewer's own.
 */
function drawFactionPage(request: PageRequest) {
  const { world, player, query } = request;
  const faction = world.getFaction(query.get("step") === "profile" ? Number(query.get("ID")) : player.faction);
  if (!faction) return html`<p>There is no such faction.</p>`;
  const chain = getChain(world, faction);
  // Takes the first war without an end in which the faction takes part. It compares objects rather
  // than ids, so `sides` must hold the same objects that `world.getFaction` returns.
  const war = getAllWars(world).find(({ sides, end }) => !end && sides.some((side) => side.faction === faction));
  // A war without an end may still lie ahead, and then its start is added. `Date` needs
  // milliseconds, hence the factor 1000; the first 16 characters of the ISO text are the date and
  // the time in UTC, down to the minute.
  return html`
    <p>Respect ${faction.respect.toLocaleString("en-US")}, best chain ${faction.bestChain}</p>
    <p>${chain.timeout ? `Chain: ${chain.current} hits, ${chain.timeout} seconds left` : "No chain"}</p>
    ${
      war &&
      html`<p>Ranked war: ${war.sides.map(({ faction: { name }, score }) => html`<b>${name}</b> ${score} `)}
      ${war.start > world.nowSeconds() && `starts ${new Date(war.start * 1000).toISOString().slice(0, 16).replace("T", " ")}`}</p>`
    }
    <table><tr><th>Member</th><th>Level</th><th>Position</th><th>Status</th></tr>
    ${getMemberPlayers(world, faction.id).map(
      (member) => html`<tr><td>${drawPlayerLink(member)}</td><td>${member.level}</td><td>${member.position}</td>
        <td>${getStatus(world, member).description}</td></tr>`,
    )}</table>
    ${drawArmouryOnFactionPage(request)}`;
}

export const factionsSubject: Subject = {
  playerPropertySetters: {
    /** Moves the player to the faction with this id; 0 for none. */
    faction(_, player, value) {
      // Changes only the id; `position` and `joined` keep their values.
      player.faction = requireNumber(value, "faction");
    },
  },
  initialFactionValueGetters: {
    // No starting value of `joined` goes back further than these 1,500 days, so nobody is a member
    // for longer than the faction exists.
    founded: (_, world) => world.nowSeconds() - 1_500 * daySeconds,
    respect: createInitialValueGetterByOwnerName(
      () => ({ "Harbour Lanterns": 2_418_330, "Fox & Thistle": 1_906_712, "The Late Shift": 18_450 }),
      () => 9_120,
    ),
    bestChain: createInitialValueGetterByOwnerName(
      () => ({ "Harbour Lanterns": 1_000, "Fox & Thistle": 500, "The Late Shift": 50 }),
      () => 25,
    ),
  },
  initialPlayerValueGetters: {
    // Chooses the player's position. If no player with a fixed position is the leader, the first other member is.
    position: (player, { state }) => {
      // The getter of `joined` reads the position, so this one has to be filled in first. A leader
      // gets 1,300 days there and others at most 990, unless their name has a fixed time.
      const fixedPosition = positionByPlayerName[player.name];
      // A test for truthiness would skip the fixed empty position and give that player a title.
      if (fixedPosition !== undefined) return fixedPosition;
      const factionMembers = state.players.filter(({ faction }) => faction === player.faction);
      // Looks in the table of fixed names instead of at `position`, so the result doesn't depend
      // on which members have theirs already.
      const hasLeader = factionMembers.some(({ name }) => positionByPlayerName[name] === "Leader");
      // Players with a key can lead only through the table. If A has a key, B and C have none and
      // no leader is fixed, B becomes the leader and A and C are members.
      return !hasLeader && factionMembers.find(({ key }) => !key) === player ? "Leader" : "Member";
    },
    joined: createInitialValueGetterByOwnerName(
      (now) => ({
        MaraQuill: now - 1_400 * daySeconds,
        TobiasFenn: now - 1_100 * daySeconds,
        InesCalloway: now - 1_500 * daySeconds,
      }),
      ({ id, position }, world) =>
        world.nowSeconds() - (position === "Leader" ? 1_300 : seededInteger(20, 990, "joined", id)) * daySeconds,
    ),
    factionAccess: ({ name }) => name !== "OdetteMarsh" && name !== "PietNovice",
  },
  v1Selections: { faction: { "": getBasicFactionData, basic: getBasicFactionData } },
  v2UserSelections: {
    faction: {
      isPublic: true,
      // Gives null for a player without a faction, where `getPlayerFactionJson` gives placeholder
      // texts.
      newFormat(call) {
        const player = getRequestedPlayer(call);
        const faction = call.world.getFaction(player.faction);
        return {
          faction: faction
            ? {
                id: faction.id,
                name: escapeHtml(faction.name),
                tag: escapeHtml(faction.tag),
                position: player.position,
                days_in_faction: getDaysSince(call.world, player.joined),
              }
            : null,
        };
      },
    },
  },
  getPlayerStatusIcons(world, player) {
    const faction = world.getFaction(player.faction);
    return faction ? [{ id: 9, title: "Faction", description: `${player.position} of ${faction.name}` }] : [];
  },
  pages: [
    {
      path: "factions.php",
      title: ({ world, player }) => world.getFaction(player.faction)?.name ?? "Faction",
      draw: drawFactionPage,
    },
  ],
  cityMapEntries: [["Getting into trouble", "factions.php?step=your", "Faction"]],
};
