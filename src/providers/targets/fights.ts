import { find } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { type Fights, noFights } from "../../models/chaining/fights.ts";

interface Opponent {
  playerId: number | null;
  level: number | null;
}

const respectOf = (fairFight: number, level: number) => fairFight * 0.25 * (Math.log(level) + 1);

/**
 * Without a fight among them, the figures of earlier ones stay. Those of a player who has signed out since they were
 * asked for tell nothing of the next one's.
 */
export function judgeFights(
  { attacks }: AttackModel,
  { playerId, level }: Opponent,
  before: Fights = noFights,
): Fights {
  let [respectGain, fairFight] = [-1, -1];
  let first: boolean | undefined;
  const own = find("UserController")?.playerId;
  for (const attack of attacks?.values() ?? []) {
    const isDefender = attack.defenderId === playerId;
    if (!isDefender && String(attack.attackerId) !== String(playerId)) continue;
    if (own && String(isDefender ? attack.attackerId : attack.defenderId) !== String(own)) continue;
    if (Number(attack.respectGain) > 0) {
      fairFight = attack.modifiers?.fairFight ?? 1;
      respectGain = respectOf(fairFight, Math.max(1, level ?? 1));
    } else if (respectGain === -1) {
      [respectGain, fairFight] = [0, 1];
    }
    const attackerWon = attack.result !== "LOST" && attack.result !== "STALEMATE";
    first ??= isDefender === attackerWon;
  }
  return {
    respectGain: respectGain === -1 ? before.respectGain : respectGain,
    fairFight: fairFight === -1 ? before.fairFight : fairFight,
    userWonOrDefended: first ?? before.userWonOrDefended,
  };
}

/** In dollars, from the sentence on the bounty icon. Null: it names no whole amount. */
export function bountyIn(text: string | null | undefined): number | null {
  const amount = /\$(\d{1,3}(?:,\d{3})*)(\.\d{2})?/.exec(text ?? "");
  return amount?.[1] && !amount[2] ? Number(amount[1].replaceAll(",", "")) : null;
}
