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
 * the earlier values in the last argument stay. Fights of a former user are ignored.
 */
export function getExpectedRespectAndLatestResult(
  { attacks }: AttackModel,
  { playerId, level }: OpponentIdAndLevel,
  { respectGain, fairFight, userWonOrDefended }: ExpectedRespectAndLatestResult = defaultRespectAndLatestResult,
): ExpectedRespectAndLatestResult {
  const userId = find("UserController")?.playerId;
  const isOpponent = (id: unknown) => String(id) === String(playerId);
  const isUser = (id: unknown) => !userId || String(id) === String(userId);
  const fights = [...(attacks?.values() ?? [])].filter(
    ({ attackerId, defenderId }) =>
      (isOpponent(defenderId) && isUser(attackerId)) || (isOpponent(attackerId) && isUser(defenderId)),
  );
  const [latestFight] = fights;
  if (!latestFight) return { respectGain, fairFight, userWonOrDefended };
  const attackerWon = latestFight.result !== "LOST" && latestFight.result !== "STALEMATE";
  const isLatestWon = isOpponent(latestFight.defenderId) === attackerWon;
  const latestFightWithRespect = fights.find((fight) => Number(fight.respectGain) > 0);
  if (!latestFightWithRespect) return { respectGain: 0, fairFight: 1, userWonOrDefended: isLatestWon };
  const latestFairFight = latestFightWithRespect.modifiers?.fairFight ?? 1;
  return {
    respectGain: calculateRespect(latestFairFight, Math.max(1, level ?? 1)),
    fairFight: latestFairFight,
    userWonOrDefended: isLatestWon,
  };
}

/** Returns the bounty in dollars from the text of the bounty icon, or null if the text contains no whole amount. */
export function parseBountyAmountFromIcon(text: string | null | undefined): number | null {
  const amount = /\$(\d{1,3}(?:,\d{3})*)(\.\d{2})?/.exec(text ?? "");
  return amount?.[1] && !amount[2] ? Number(amount[1].replaceAll(",", "")) : null;
}
