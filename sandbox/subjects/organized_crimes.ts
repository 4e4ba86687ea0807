/*
 * Provides the organized crimes of factions, which follow one of two systems depending on a flag
 * of the faction. No crime is stored: rounds, times, slots and participants are computed from the
 * clock and the current list of members on each request, so the API, the crimes tab and the status
 * icons agree with each other. The old system is served by the V1 selection and the tab, the new
 * one by the V2 route and the icons. Each of them gives an empty result or a short notice to
 * factions of the other system.
 */
import { type ApiCall, requireOwnFactionWithAccess, toKeyedObject } from "../api_call.ts";
import { seededInteger, seededPick } from "../seeded_random.ts";
import { type Html, html } from "../site/html.ts";
import { drawPlayerLink, type PageRequest } from "../site/page.ts";
import type { Faction, Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import { formatIconDuration } from "../texts.ts";
import { hourSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getMemberPlayers } from "./factions.ts";
import { getStatus } from "./status.ts";

declare module "../state.ts" {
  interface Faction {
    /**
     * Whether the faction plans organized crimes in the game's new way, in which members join by themselves. In the old
     * way, a planner selects them.
     */
    hasNewCrimeSystem: boolean;
  }
}

/** Returns the current round of organized crimes. Each round lasts 30 hours; its crime is ready after 9 hours. */
function getCrimeRoundAndTimes(world: World) {
  // Rounds are counted from `born`, not from midnight. 100 hours after it, the index is floor(100
  // / 30) = 3; that round began at hour 90, and its crime was ready at hour 99.
  const roundIndex = Math.floor((world.nowSeconds() - world.state.born) / (30 * hourSeconds));
  const roundStartedAt = world.state.born + roundIndex * 30 * hourSeconds;
  // The crime stays ready for the other 21 hours, until the next round replaces it.
  return { round: roundIndex, begins: roundStartedAt, ready: roundStartedAt + 9 * hourSeconds };
}

/**
 * Computes the faction's crime of the current round. The name and the pass rates are seeded
 * without the faction, so all factions have the same ones in a round and differ only in their
 * members.
 */
function getNewSystemFactionCrime(world: World, faction: Faction) {
  const { round, begins: startedAt, ready } = getCrimeRoundAndTimes(world);
  const factionMembers = getMemberPlayers(world, faction.id);
  // The slots take the members at positions 1, 3, 5 and 7, and a slot without such a member stays
  // empty: a faction of five fills the first two only. Just the locksmith needs an item, which is
  // the catalogue's first tool, and it is there in even rounds.
  const crimeSlots = ["Lookout", "Locksmith", "Driver", "Muscle"].map((position, n) => ({
    position,
    passRate: seededInteger(55, 90, "pass", round, n),
    user: factionMembers[n * 2 + 1]?.id ?? null,
    item:
      position === "Locksmith"
        ? { id: world.items.find(({ type }) => type === "Tool")?.id ?? 1, there: round % 2 === 0 }
        : null,
  }));
  const name = seededPick(["The Tram Job", "Museum at Midnight", "A Very Long Ladder"], round);
  return { id: 700_000 + round, name, begins: startedAt, ready, slots: crimeSlots };
}

/**
 * Returns the crime of the current round, then that of the previous one, which counts as done.
 */
function getOldSystemFactionCrimes(world: World, faction: Faction) {
  const { round, begins: startedAt, ready } = getCrimeRoundAndTimes(world);
  const factionMembers = getMemberPlayers(world, faction.id);
  // `round - n` is 0 for the current crime and 1 for the previous one, whose times thus lie 30
  // hours earlier. In round 0 the previous crime has the index -1 and began before `born`, which
  // does no harm to its id: 7,999,999. Both crimes list the first four current members, so a
  // change of members also changes the finished crime.
  return [round, round - 1].map((n) => ({
    id: 8_000_000 + n,
    crime: 3,
    name: "Borrow the Harbour Crane",
    started: startedAt - (round - n) * 30 * hourSeconds,
    ready: ready - (round - n) * 30 * hourSeconds,
    done: n < round,
    participants: factionMembers.slice(0, 4),
  }));
}

/**
 * Answers in the old format, with an empty set of crimes for a faction that uses the new system.
 */
function createOldSystemCrimesResponse(call: ApiCall): ApiResponse {
  const faction = requireOwnFactionWithAccess(call);
  const { world } = call;
  const oldCrimes = faction.hasNewCrimeSystem ? [] : getOldSystemFactionCrimes(world, faction);
  // A crime counts as initiated only when its round is over. Between its ready time and then,
  // `time_left` is 0 while `initiated` is still 0. A finished crime is dated 600 seconds after its
  // ready time and always succeeds with the same gains. The first participant is its planner, so
  // the faction must have at least one member.
  return {
    crimes: toKeyedObject(
      oldCrimes,
      ({ id }) => id,
      (crime) => ({
        crime_id: crime.crime,
        crime_name: crime.name,
        // Each participant's id with their status, or with null if the crime is finished.
        participants: crime.participants.map(
          (member) => new Map([[String(member.id), crime.done ? null : getStatus(world, member)]]),
        ),
        time_started: crime.started,
        time_ready: crime.ready,
        time_left: Math.max(0, crime.ready - world.nowSeconds()),
        time_completed: crime.done ? crime.ready + 600 : 0,
        initiated: crime.done ? 1 : 0,
        initiated_by: crime.done ? crime.participants[0]!.id : 0,
        planned_by: crime.participants[0]!.id,
        success: crime.done ? 1 : 0,
        money_gain: crime.done ? 4_200_000 : 0,
        respect_gain: crime.done ? 24 : 0,
      }),
    ),
  };
}

function createOwnNewSystemCrimeResponse({ world, caller }: ApiCall): ApiResponse {
  const faction = world.getFaction(caller.faction);
  if (!faction) return { organizedCrime: null };
  // The old system is reported as an error inside an ordinary response, so callers have to look
  // into `organizedCrime` to notice it.
  if (!faction.hasNewCrimeSystem) return { organizedCrime: { error: "Must be migrated to organized crimes 2.0" } };
  const crime = getNewSystemFactionCrime(world, faction);
  // A member without a slot gets the same null as a player without a faction.
  if (!crime.slots.some(({ user }) => user === caller.id)) return { organizedCrime: null };
  // The status depends on the slots alone and doesn't change when the crime is ready. `item &&`
  // and `user &&` pass on null for slots without a required item or a member. Members count as
  // having joined an hour after the round began.
  return {
    organizedCrime: {
      id: crime.id,
      name: crime.name,
      difficulty: 4,
      status: crime.slots.every(({ user }) => user) ? "Planning" : "Recruiting",
      created_at: crime.begins,
      ready_at: crime.ready,
      slots: crime.slots.map(({ position, passRate, user, item }) => ({
        position,
        item_requirement: item && { id: item.id, is_reusable: true, is_available: item.there },
        user: user && { id: user, joined_at: crime.begins + hourSeconds },
        checkpoint_pass_rate: passRate,
      })),
    },
  };
}

/** Draws the crimes tab of factions with the old system: current crimes, and members available for the next one. */
function drawOldSystemCrimesTab({ world, player }: PageRequest) {
  const faction = world.getFaction(player.faction);
  // The notice has the same id as the full tab, so the script can find and remove either of them.
  if (!faction || faction.hasNewCrimeSystem) {
    return html`<p id="faction-crimes">${faction ? "Your faction plans its crimes the new way." : "You have no faction."}</p>`;
  }
  // The two lists of members differ only in the last cell, which is a status in one and a checkbox
  // in the other.
  const drawMember = (member: Player, lastCell: Html) => html`<li class="member">${drawPlayerLink(member)}</li>
    <li class="level">${member.level}</li>${lastCell}`;
  const currentCrimes = getOldSystemFactionCrimes(world, faction).filter(({ done }) => !done);
  // The first four members take part in the current crime, so the list for the next one starts
  // with the fifth. It ends with the sixteenth, which makes twelve at most.
  return html`<div id="faction-crimes"><ul class="crimes-list">${currentCrimes.map(
    ({ name, participants }) => html`<li class="organize-wrap"><ul class="item"><li>${name}</li></ul>
      <div class="details-wrap"><ul>
        <li><ul class="title"><li class="member">Member</li><li class="level">Level</li><li class="stat">Status</li></ul></li>
        ${participants.map((member) => html`<li><ul>${drawMember(member, html`<li class="stat">Ready</li>`)}</ul></li>`)}
      </ul></div></li>`,
  )}
    <li><ul class="item"><li>Plan another</li></ul>
      <div class="plans-wrap"><div class="plans-list">
        <ul class="title"><li class="member">Member</li><li class="level">Level</li><li class="act">Select</li></ul>
        ${getMemberPlayers(world, faction.id)
          .slice(4, 16)
          .map(
            (member) =>
              html`<ul>${drawMember(member, html`<li class="act"><input type="checkbox" aria-label="Select"></li>`)}</ul>`,
          )}
      </div></div></li></ul></div>`;
}

/**
 * The script runs on each page of the site but only acts on the factions page while the hash
 * contains "tab=crimes". It runs once on loading and again whenever the hash changes, and removes
 * the tab before it fetches a new one. The response is inserted as it is, so the route has to
 * return a fragment and not a whole page.
 */
export const organizedCrimesSubject: Subject = {
  initialFactionValueGetters: {
    hasNewCrimeSystem: ({ name }) => name === "Harbour Lanterns" || name === "The Late Shift",
  },
  v1Selections: { faction: { crimes: createOldSystemCrimesResponse } },
  v2Routes: [[/^\/user\/organizedcrime$/, createOwnNewSystemCrimeResponse]],
  ajaxRoutes: [
    { path: "factions.php", queryPatterns: { step: /^crimes$/ }, respondWithHtmlOrJson: drawOldSystemCrimesTab },
  ],
  siteWideScript: `
async function showCrimes() {
  document.querySelector("#faction-crimes")?.remove();
  if (!location.pathname.endsWith("/factions.php") || !location.hash.includes("tab=crimes")) return;
  const tab = await (await fetch("factions.php?step=crimes")).text();
  document.querySelector(".content-title").insertAdjacentHTML("afterend", tab);
}
addEventListener("hashchange", showCrimes);
showCrimes();`,
  playerPropertySetters: {
    /** Sets `hasNewCrimeSystem` of the player's faction. */
    newCrimes(world, player, value) {
      const faction = world.getFaction(player.faction);
      // Only `true` itself turns the new system on; other values, such as 1 or "true", turn it
      // off. The change applies to all members, and nothing happens for a player without a
      // faction.
      if (faction) faction.hasNewCrimeSystem = value === true;
    },
  },
  // Gives an icon only to players who look at their own status and hold a slot in the current
  // crime of a faction with the new system.
  getPlayerStatusIcons(world, player, isOwnPlayer) {
    const faction = world.getFaction(player.faction);
    if (!isOwnPlayer || !faction?.hasNewCrimeSystem) return [];
    const { name, ready, slots } = getNewSystemFactionCrime(world, faction);
    if (!slots.some(({ user }) => user === player.id)) return [];
    const remainingSeconds = ready - world.nowSeconds();
    // The countdown icon has an end time. The other one replaces it from the second at which the
    // crime is ready until the round ends, and has none.
    return remainingSeconds > 0
      ? [
          {
            id: 85,
            title: "Organized Crime",
            description: `${name} - ${formatIconDuration(remainingSeconds)}`,
            until: ready,
          },
        ]
      : [{ id: 86, title: "Organized Crime", description: `${name} is ready` }];
  },
};
