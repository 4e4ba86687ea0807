import { find } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import {
  defaultRespectAndLatestResult,
  type ExpectedRespectAndLatestResult,
} from "../../models/chaining/fight_results.ts";

interface OpponentIdAndLevel {
  playerId: number | null;
  level: number | null;
}

const calculateRespect = (fairFight: number, level: number) => fairFight * 0.25 * (Math.log(level) + 1);

/**
 * Calculates respect gain, fair fight and the latest result of the user's fights with an opponent. Without such fights,
 * the values in `earlierResults` stay. Fights of a former user are ignored.
 */
export function getExpectedRespectAndLatestResult(
  { attacks }: AttackModel,
  { playerId, level }: OpponentIdAndLevel,
  earlierResults: ExpectedRespectAndLatestResult = defaultRespectAndLatestResult,
): ExpectedRespectAndLatestResult {
  let [respectGain, fairFight] = [-1, -1];
  let isLatestWon: boolean | undefined;
  const userId = find("UserController")?.playerId;
  for (const attack of attacks?.values() ?? []) {
    const isDefender = attack.defenderId === playerId;
    if (!isDefender && String(attack.attackerId) !== String(playerId)) continue;
    if (userId && String(isDefender ? attack.attackerId : attack.defenderId) !== String(userId)) continue;
    if (Number(attack.respectGain) > 0) {
      fairFight = attack.modifiers?.fairFight ?? 1;
      respectGain = calculateRespect(fairFight, Math.max(1, level ?? 1));
    } else if (respectGain === -1) {
      [respectGain, fairFight] = [0, 1];
    }
    const attackerWon = attack.result !== "LOST" && attack.result !== "STALEMATE";
    isLatestWon ??= isDefender === attackerWon;
  }
  return {
    respectGain: respectGain === -1 ? earlierResults.respectGain : respectGain,
    fairFight: fairFight === -1 ? earlierResults.fairFight : fairFight,
    userWonOrDefended: isLatestWon ?? earlierResults.userWonOrDefended,
  };
}

/** Returns the bounty in dollars from the text of the bounty icon, or null if the text contains no whole amount. */
export function parseBountyAmountFromIcon(text: string | null | undefined): number | null {
  const amount = /\$(\d{1,3}(?:,\d{3})*)(\.\d{2})?/.exec(text ?? "");
  return amount?.[1] && !amount[2] ? Number(amount[1].replaceAll(",", "")) : null;
}
