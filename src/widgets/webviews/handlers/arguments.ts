import { log } from "../../../utils/log.ts";

/** An object passed by a web page, with unchecked values. */
export type UncheckedFields = Record<string, unknown>;

export const isInt = (value: unknown): value is number => Number.isInteger(value);

const fieldTypeChecks = {
  text: (value: unknown): value is string => typeof value === "string",
  int: isInt,
  bool: (value: unknown): value is boolean => typeof value === "boolean",
};
type FieldValue<K extends keyof typeof fieldTypeChecks> = (typeof fieldTypeChecks)[K] extends (
  value: unknown,
) => value is infer T
  ? T
  : never;

/**
 * Returns a field of the given kind, or `defaultValue` if the field isn't set. Throws if the field has another kind.
 */
export function readFieldOrThrow<K extends keyof typeof fieldTypeChecks>(
  fields: UncheckedFields,
  name: string,
  kind: K,
  defaultValue?: FieldValue<K>,
): FieldValue<K> {
  const value = fields[name] ?? defaultValue;
  if (!fieldTypeChecks[kind](value)) throw new Error(`Parameter "${name}" is not of type ${kind}`);
  return value as FieldValue<K>;
}

export type SuccessOrErrorReply = { status: "success" | "error"; message: string };

export const createSuccessReply = (message: string): SuccessOrErrorReply => ({ status: "success", message });

/** Creates a reply for a web page, and logs the error. */
export function createLoggedErrorReply(message: string, name = "KUVO Handler"): SuccessOrErrorReply {
  log(`[${name} Error] ${message}`);
  return { status: "error", message };
}
