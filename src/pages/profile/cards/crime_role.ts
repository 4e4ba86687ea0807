import { dateAt } from "../../../utils/days.ts";
import type { JsonObject } from "../../../utils/exact_json.ts";

const hourMs = 3_600_000;

/** The player's part in their faction's crime. */
export interface CrimeRole {
  name: string;
  position: string;
  passRate: number;
  openSlots: number;
  /** Each open slot takes another day. Null: the game doesn't say. */
  start: Date | null;
  /** Null: the position needs none. */
  itemThere: boolean | null;
}

/** Null: no slot of the crime is the player's. */
export function roleIn(crime: JsonObject, playerId: number): CrimeRole | null {
  const slots = crime.objects("slots", []);
  const own = slots.find((slot) => slot.object("user", null)?.int("id", null) === playerId);
  if (!own) return null;
  const openSlots = slots.filter((slot) => !slot.has("user")).length;
  const ready = crime.int("ready_at", null);
  return {
    name: crime.text("name", "OC"),
    position: own.text("position", ""),
    passRate: own.number("checkpoint_pass_rate", 0),
    openSlots,
    start: ready === null ? null : dateAt(ready * 1000 + openSlots * 24 * hourMs),
    itemThere: own.object("item_requirement", null)?.bool("is_available", false) ?? null,
  };
}

/** The nearer the start, the warmer. */
export function toneOfStart(start: number, now: number): string | undefined {
  const hours = Math.trunc((start - now) / hourMs);
  if (hours < 8) return "k-red";
  if (hours < 12) return "k-orange";
  return hours < 24 ? "k-blue" : undefined;
}
