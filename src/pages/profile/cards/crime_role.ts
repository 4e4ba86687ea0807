import { msToClampedDate } from "../../../utils/days.ts";
import type { JsonObject } from "../../../utils/exact_json.ts";

const hourMs = 3_600_000;

/** The user's role in their faction's organized crime. */
export interface CrimeRole {
  crimeName: string;
  position: string;
  passRatePercent: number;
  openSlotCountInCrime: number;
  /** Earliest start. Each open slot delays it by a day. Null if the game doesn't say. */
  earliestStart: Date | null;
  /** Whether the role's required item is available. Null if the role needs no item. */
  isItemAvailable: boolean | null;
}

/** Reads the user's role from an organized crime. Returns null if they don't take part. */
export function findUserRoleInCrime(crime: JsonObject, playerId: number): CrimeRole | null {
  const slots = crime.objectList("slots", []);
  const userSlot = slots.find((slot) => slot.object("user", null)?.int("id", null) === playerId);
  if (!userSlot) return null;
  const openSlotCountInCrime = slots.filter((slot) => !slot.hasValue("user")).length;
  const readyAt = crime.int("ready_at", null);
  return {
    crimeName: crime.text("name", "OC"),
    position: userSlot.text("position", ""),
    passRatePercent: userSlot.number("checkpoint_pass_rate", 0),
    openSlotCountInCrime,
    earliestStart: readyAt === null ? null : msToClampedDate(readyAt * 1000 + openSlotCountInCrime * 24 * hourMs),
    isItemAvailable: userSlot.object("item_requirement", null)?.bool("is_available", false) ?? null,
  };
}

/** Returns the CSS class for the colour of a start time: red if it is near, then orange, then blue, then none. */
export function getStartTimeColorClass(startAt: number, now: number): string | undefined {
  const hours = Math.trunc((startAt - now) / hourMs);
  if (hours < 8) return "k-red";
  if (hours < 12) return "k-orange";
  return hours < 24 ? "k-blue" : undefined;
}
