import { type Call, ownFaction } from "../call.ts";
import { between, pick } from "../chance.ts";
import type { Faction } from "../state.ts";
import type { Reply, Subject } from "../subject.ts";
import { iconSpan } from "../texts.ts";
import { hour } from "../times.ts";
import type { World } from "../world.ts";
import { membersOf } from "./factions.ts";
import { statusOf } from "./status.ts";

declare module "../state.ts" {
  interface Faction {
    /** New crimes have slots that members join; old ones have a planner. */
    newCrimes: boolean;
  }
}

/** Old and new crimes alike are ready every 30 hours, first 9 hours after the world began. */
function roundOf(world: World) {
  const round = Math.floor((world.now() - world.state.born) / (30 * hour));
  const begins = world.state.born + round * 30 * hour;
  return { round, begins, ready: begins + 9 * hour };
}

function newCrime(world: World, faction: Faction) {
  const { round, begins, ready } = roundOf(world);
  const members = membersOf(world, faction.id);
  const slots = ["Lookout", "Locksmith", "Driver", "Muscle"].map((position, n) => ({
    position,
    passRate: between(55, 90, "pass", round, n),
    user: members[n * 2 + 1]?.id ?? null,
    item:
      position === "Locksmith"
        ? { id: world.items.find(({ type }) => type === "Tool")?.id ?? 1, there: round % 2 === 0 }
        : null,
  }));
  const name = pick(["The Tram Job", "Museum at Midnight", "A Very Long Ladder"], round);
  return { id: 700_000 + round, name, begins, ready, slots };
}

function oldCrimes(world: World, faction: Faction) {
  const { round, begins, ready } = roundOf(world);
  const members = membersOf(world, faction.id);
  return [round, round - 1].map((n) => ({
    id: 8_000_000 + n,
    crime: 3,
    name: "Borrow the Harbour Crane",
    started: begins - (round - n) * 30 * hour,
    ready: ready - (round - n) * 30 * hour,
    done: n < round,
    participants: members.slice(0, 4),
  }));
}

function crimes(call: Call): Reply {
  const faction = ownFaction(call);
  const { world } = call;
  const list = faction.newCrimes ? [] : oldCrimes(world, faction);
  return {
    crimes: new Map(
      list.map((crime) => [
        String(crime.id),
        {
          crime_id: crime.crime,
          crime_name: crime.name,
          // Who has moved on since then is still listed, without a status.
          participants: crime.participants.map(
            (member) => new Map([[String(member.id), crime.done ? null : statusOf(world, member)]]),
          ),
          time_started: crime.started,
          time_ready: crime.ready,
          time_left: Math.max(0, crime.ready - world.now()),
          time_completed: crime.done ? crime.ready + 600 : 0,
          initiated: crime.done ? 1 : 0,
          initiated_by: crime.done ? crime.participants[0]!.id : 0,
          planned_by: crime.participants[0]!.id,
          success: crime.done ? 1 : 0,
          money_gain: crime.done ? 4_200_000 : 0,
          respect_gain: crime.done ? 24 : 0,
        },
      ]),
    ),
  };
}

function organizedCrime({ world, me }: Call): Reply {
  const faction = world.faction(me.faction);
  if (!faction) return { organizedCrime: null };
  if (!faction.newCrimes) return { organizedCrime: { error: "Must be migrated to organized crimes 2.0" } };
  const crime = newCrime(world, faction);
  if (!crime.slots.some(({ user }) => user === me.id)) return { organizedCrime: null };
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
        user: user && { id: user, joined_at: crime.begins + hour },
        checkpoint_pass_rate: passRate,
      })),
    },
  };
}

export const organizedCrimes: Subject = {
  faction: { newCrimes: ({ name }) => name === "Harbour Lanterns" || name === "The Late Shift" },
  v1: { faction: { crimes } },
  v2: [[/^\/user\/organizedcrime$/, organizedCrime]],
  icons(world, player, own) {
    const faction = world.faction(player.faction);
    if (!own || !faction?.newCrimes) return [];
    const { name, ready, slots } = newCrime(world, faction);
    if (!slots.some(({ user }) => user === player.id)) return [];
    const left = ready - world.now();
    return left > 0
      ? [{ id: 85, title: "Organized Crime", description: `${name} - ${iconSpan(left)}`, until: ready }]
      : [{ id: 86, title: "Organized Crime", description: `${name} is ready` }];
  },
};
