import { type SerializedError, serializeError } from "../src/platform/connection_protocol.ts";
import { isNonArrayObject } from "../src/utils/is_plain_object.ts";
import { redactSecrets } from "../src/utils/log.ts";

// Outside services may repeat a request in their error replies. That request can hold secrets that the client must not
// see.

/** Converts an error for the client and removes secrets from its message. */
export function convertAndRedactErrorForClient(error: unknown): SerializedError {
  const [kind, message, code] = serializeError(error);
  return [kind, redactSecrets(message), typeof code === "string" ? redactSecrets(code) : code];
}

const isErrorReply = (result: unknown) =>
  isNonArrayObject(result) && (result.success === false || Boolean(result.error) || "refusalMessage" in result);

const parseJsonWithoutSecrets = (json: string): unknown =>
  JSON.parse(json, (_, value) => (typeof value === "string" ? redactSecrets(value) : value));

/**
 * Removes secrets from the result if it is an error reply. Other results may rightly hold a key of the user and stay
 * unchanged.
 */
export function redactForClientIfErrorReply(result: unknown): unknown {
  if (typeof result !== "string")
    return isErrorReply(result) ? parseJsonWithoutSecrets(JSON.stringify(result)) : result;
  try {
    return isErrorReply(JSON.parse(result)) ? JSON.stringify(parseJsonWithoutSecrets(result)) : result;
  } catch {
    return result;
  }
}
