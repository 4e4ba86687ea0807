import type { FactionAttack, FactionAttacksModel } from "../../models/faction/faction_attacks_model.ts";

/** Time after an attack on the faction during which its members get extra respect for hitting back. */
const retalWindowSeconds = 300;

/** A player whom members of the user's faction can hit back. */
export interface PlayerToHitBack {
  playerId: number;
  name: string;
  /** End of the time for hitting back, in epoch seconds. */
  expiresAtSeconds: number;
}

const getAttackEndedAtSeconds = ({ timestampEnded }: FactionAttack) => timestampEnded ?? 0;

function isRevengeFor({ defenderId, defenderName }: FactionAttack, { attackerId, attackerName }: FactionAttack) {
  return defenderId === null ? defenderName === attackerName : defenderId === Number(attackerId);
}

/**
 * Returns the players who recently won a fight against the faction and haven't been beaten in return, each once. The
 * latest attack comes first.
 */
export function findPlayersToHitBack(
  { attacks }: FactionAttacksModel,
  factionId: number,
  nowSeconds: number,
): PlayerToHitBack[] {
  const wonAttacks = [...(attacks?.values() ?? [])]
    .filter(({ respect }) => (respect ?? 0) > 0)
    .sort((one, other) => getAttackEndedAtSeconds(other) - getAttackEndedAtSeconds(one));
  const playersToHitBack = new Map<number, PlayerToHitBack>();
  for (const attack of wonAttacks) {
    const { attackerId, attackerName: name, attackerFaction } = attack;
    const expiresAtSeconds = getAttackEndedAtSeconds(attack) + retalWindowSeconds;
    // Skips attackers in stealth, who have neither a name nor an id.
    if (
      !name ||
      expiresAtSeconds <= nowSeconds ||
      Number(attackerFaction) === factionId ||
      playersToHitBack.has(Number(attackerId))
    )
      continue;
    const isAvenged = wonAttacks.some(
      (other) => getAttackEndedAtSeconds(other) > getAttackEndedAtSeconds(attack) && isRevengeFor(other, attack),
    );
    if (!isAvenged) playersToHitBack.set(Number(attackerId), { playerId: Number(attackerId), name, expiresAtSeconds });
  }
  return [...playersToHitBack.values()];
}
