/*
 * Stores a faction's hit chain as a few numbers and works out its length, time limit, bonus and
 * cooldown from the clock at each read, so that no timer has to run. The API selection reports
 * that result. The player setter either adds one hit, which builds on the computed chain, or
 * replaces the whole chain. As time passes, a chain goes from running to cooling down to empty
 * without a write to the state.
 */
import { GameApiError, getRequestedFaction } from "../api_call.ts";
import { ControlError, requireNumber, toFieldsOrEmpty, type UncheckedJsonFields } from "../control_fields.ts";
import type { Faction } from "../state.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Faction {
    /** `pace` is the seconds between two hits that the members add by themselves until `partyEnds`; 0 for none. */
    chain: { hits: number; start: number; last: number; pace: number; partyEnds: number } | null;
  }
}

/**
 * Must stay in ascending order, because getChain takes the first milestone above the length as the
 * next one.
 */
const chainMilestones = [10, 25, 50, 100, 250, 500, 1_000, 2_500, 5_000, 10_000, 25_000, 50_000, 100_000];

/**
 * With 27 hits, the last of them 220 seconds ago, and a pace of 100, two automatic hits are added:
 * the length is 29, the next milestone 50, the modifier 1.25 and the timeout 280 seconds, counted
 * from the second automatic hit.
 */
export function getChain(world: World, faction: Faction) {
  const now = world.nowSeconds();
  const emptyChain = { current: 0, max: 10, timeout: 0, modifier: 1, cooldown: 0, start: 0 };
  if (!faction.chain) return emptyChain;
  const { hits, start, last, pace, partyEnds } = faction.chain;
  // The lower bound of 0 covers a last hit that is later than `partyEnds` or in the future.
  const automaticHitCount = pace ? Math.max(0, Math.floor((Math.min(now, partyEnds) - last) / pace)) : 0;
  const hitCount = hits + automaticHitCount;
  const endsAt = last + automaticHitCount * pace + 5 * minuteSeconds;
  const activeChain = {
    current: hitCount,
    max: chainMilestones.find((milestone) => milestone > hitCount) ?? hitCount,
    modifier: 1 + chainMilestones.filter((milestone) => milestone <= hitCount).length * 0.125,
    start,
  };
  // The cap takes effect when the last hit lies in the future, as after setting a timeout of more
  // than five minutes.
  if (endsAt > now) return { ...emptyChain, ...activeChain, timeout: Math.min(5 * minuteSeconds, endsAt - now) };
  // The cooldown starts when the chain breaks and lasts six seconds per hit: 100 hits that broke
  // 200 seconds ago leave 400 seconds.
  const cooldown = hitCount < 10 ? 0 : endsAt + hitCount * 6 - now;
  return cooldown > 0 ? { ...emptyChain, ...activeChain, cooldown } : emptyChain;
}

/** Adds a hit to the faction's chain and returns its new length. */
export function addChainHit(world: World, faction: Faction): number {
  const now = world.nowSeconds();
  const { current, start, timeout } = getChain(world, faction);
  // A chain in cooldown has a length but no timeout, so a hit then starts a new chain at 1,
  // without automatic hits.
  const isChainRunning = current > 0 && timeout > 0;
  const hits = isChainRunning ? current + 1 : 1;
  const automaticHitFields = isChainRunning && faction.chain ? faction.chain : { pace: 0, partyEnds: 0 };
  // `hits` now includes the automatic hits so far, so `last` has to move to now as well, or
  // getChain would count them twice.
  faction.chain = { ...automaticHitFields, hits, start: isChainRunning ? start : now, last: now };
  return hits;
}

/**
 * Sets a chain with this number of hits. It breaks after `timeout` seconds, or is over with `cooldown` seconds
 * remaining.
 */
function setChain(world: World, faction: Faction, sentData: UncheckedJsonFields) {
  const { hits = 0, timeout = 5 * minuteSeconds, cooldown = 0, pace = 0 } = sentData;
  const hitCount = requireNumber(hits, "hits");
  const secondsUntilEnd = cooldown
    ? requireNumber(cooldown, "cooldown") - hitCount * 6
    : requireNumber(timeout, "timeout");
  // Places the last hit so that getChain arrives at the requested time. For 100 hits and a
  // cooldown of 400, the chain ended 600 - 400 = 200 seconds ago and the last hit was 500 seconds
  // ago.
  const lastHitAt = world.nowSeconds() + secondsUntilEnd - 5 * minuteSeconds;
  const automaticHitFields = {
    pace: requireNumber(pace, "pace"),
    partyEnds: pace ? world.nowSeconds() + 3 * hourSeconds : 0,
  };
  faction.chain = hitCount > 0 ? { ...automaticHitFields, hits: hitCount, start: lastHitAt, last: lastHitAt } : null;
}

export const chainSubject: Subject = {
  initialFactionValueGetters: {
    chain: createInitialValueGetterByOwnerName(
      (now) => ({
        "Harbour Lanterns": {
          hits: 27,
          start: now - hourSeconds,
          last: now - 20,
          pace: 100,
          partyEnds: now + 3 * hourSeconds,
        },
      }),
      () => null,
    ),
  },
  v1Selections: {
    faction: {
      chain(call) {
        const faction = getRequestedFaction(call);
        if (!faction) throw new GameApiError(7);
        const { current, max, timeout, modifier, cooldown, start } = getChain(call.world, faction);
        return { chain: { current, max, timeout, modifier, cooldown, start } };
      },
    },
  },
  playerPropertySetters: {
    /** The chain of the player's faction: "hit" adds one, `{ hits, timeout, cooldown, pace }` sets it. */
    chain(world, player, value) {
      const faction = world.getFaction(player.faction);
      if (!faction) throw new ControlError(`${player.name} is in no faction`);
      if (value === "hit") addChainHit(world, faction);
      else setChain(world, faction, toFieldsOrEmpty(value));
    },
  },
};
