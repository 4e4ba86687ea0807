import type { LootRangersSchedule } from "../models/loot/loot_model.ts";
import { LootRangers } from "../models/loot/loot_rangers_model.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { requestService } from "./outside_service.ts";

const scheduleRequestTimeoutMs = 15_000;

function parseRangersAttackSchedule(responseText: string): LootRangersSchedule {
  const { time, npcs, order } = LootRangers.fromJson(readJsonObject(responseText));
  const scheduledAttackAtMs = (time.clear ?? 0) * 1000;
  return {
    scheduledAttackAtMs,
    isUnscheduledAttackOngoing: scheduledAttackAtMs === 0 && time.attack,
    resumeConditionText: time.reason ?? "",
    npcsInAttackOrder: order.flatMap((number) => {
      const npc = npcs.get(String(number));
      return npc?.clear ? [{ id: String(number), name: npc.name ?? "" }] : [];
    }),
  };
}

/**
 * Fetches the Loot Rangers' schedule from their service. Resolves to undefined if the service refuses the request, and
 * rejects if there is no readable response.
 */
export async function fetchRangersSchedule(): Promise<LootRangersSchedule | undefined> {
  const { status, text } = await requestService("loot", "/loot", { timeoutMs: scheduleRequestTimeoutMs });
  return status === 200 ? parseRangersAttackSchedule(text) : undefined;
}

/** Escapes "-", "," and "%": notification payloads use "-" and "," as separators. */
const escapePayloadText = (text: string) => text.replace(/[%,-]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);

/**
 * Returns the text of the reminder of an attack, and the data with which a tap on it opens the bosses. `attackTimeText`:
 * empty if the attack is under way.
 */
export function getRangersAttackTexts({ npcsInAttackOrder }: LootRangersSchedule, attackTimeText: string) {
  const bossNames = npcsInAttackOrder.map(({ name }) => name);
  return {
    body: `Order: ${bossNames.join(", ")}`,
    payload: [
      "499",
      npcsInAttackOrder.map(({ id }) => id),
      bossNames.map(escapePayloadText),
      escapePayloadText(attackTimeText),
    ].join("-"),
  };
}
