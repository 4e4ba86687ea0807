import type { Player } from "./state.ts";
import type { World } from "./world.ts";

/** An error in a request to the control interface. */
export class ControlError extends Error {}

export type UncheckedJsonFields = Record<string, unknown>;
/** Returns the value as an object of unknown fields, or an empty object if it is a text, a number or null. */
export const toFieldsOrEmpty = (value: unknown): UncheckedJsonFields =>
  typeof value === "object" && value !== null ? (value as UncheckedJsonFields) : {};

export function requireNumber(value: unknown, name: string): number {
  if (typeof value === "number" && Number.isFinite(value)) return value;
  throw new ControlError(`"${name}" must be a number`);
}

/** Returns the player with this id or name. */
export function requirePlayerByIdOrName(world: World, idOrName: unknown): Player {
  const player = [...world.state.players, ...world.state.bosses].find(
    ({ id, name }) => id === idOrName || name === idOrName,
  );
  if (!player) throw new ControlError("There is no such player");
  return player;
}
