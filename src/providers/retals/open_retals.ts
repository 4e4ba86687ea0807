import type { FactionAttack, FactionAttacksModel } from "../../models/faction/faction_attacks_model.ts";

/** So long after an attack on their faction its members get more respect for hitting back. */
const openSeconds = 300;

/** Somebody whom the player's faction can hit back. */
export interface OpenRetal {
  playerId: number;
  name: string;
  /** Unix seconds. */
  expiry: number;
}

const endOf = ({ timestampEnded }: FactionAttack) => timestampEnded ?? 0;

function isAgainst({ defenderId, defenderName }: FactionAttack, { attackerId, attackerName }: FactionAttack) {
  return defenderId === null ? defenderName === attackerName : defenderId === Number(attackerId);
}

/** Whoever won against the faction lately and wasn't beaten for it since, each once, by their latest attack first. */
export function openRetals({ attacks }: FactionAttacksModel, factionId: number, now: number): OpenRetal[] {
  const won = [...(attacks?.values() ?? [])]
    .filter(({ respect }) => (respect ?? 0) > 0)
    .sort((one, other) => endOf(other) - endOf(one));
  const open = new Map<number, OpenRetal>();
  for (const attack of won) {
    const { attackerId, attackerName: name, attackerFaction } = attack;
    const expiry = endOf(attack) + openSeconds;
    // Who attacks in stealth has neither name nor id.
    if (!name || expiry <= now || Number(attackerFaction) === factionId || open.has(Number(attackerId))) continue;
    const isAvenged = won.some((other) => endOf(other) > endOf(attack) && isAgainst(other, attack));
    if (!isAvenged) open.set(Number(attackerId), { playerId: Number(attackerId), name, expiry });
  }
  return [...open.values()];
}
