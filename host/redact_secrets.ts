import { type SerializedError, serializeError } from "../src/platform/connection_protocol.ts";
import type { HostServices } from "../src/platform/platform.ts";
import { isPlainObject } from "../src/utils/is_plain_object.ts";
import { redactSecrets } from "../src/utils/log.ts";

// Outside services may repeat a request in their error replies. That request can hold secrets that the client must not
// see.

/** Services that return replies of outside services unchanged. An error reply is a normal result for them. */
const replyForwardingServices: readonly string[] = ["awards", "cloud", "gameLogin"] satisfies (keyof HostServices)[];

/** Converts an error for the client and removes secrets from its message. */
export function serializeRedactedError(error: unknown): SerializedError {
  const [kind, message, code] = serializeError(error);
  return [kind, redactSecrets(message), typeof code === "string" ? redactSecrets(code) : code];
}

const isErrorReply = (result: unknown) =>
  isPlainObject(result) && (result.success === false || Boolean(result.error) || "refusalMessage" in result);

const parseWithoutSecrets = (json: string): unknown =>
  JSON.parse(json, (_, value) => (typeof value === "string" ? redactSecrets(value) : value));

/**
 * Removes secrets from the result if it is an error reply. Other results may rightly hold a key of the user and stay
 * unchanged.
 */
export function redactIfErrorReply(service: string, result: unknown): unknown {
  if (!replyForwardingServices.includes(service)) return result;
  if (typeof result !== "string") return isErrorReply(result) ? parseWithoutSecrets(JSON.stringify(result)) : result;
  try {
    return isErrorReply(JSON.parse(result)) ? JSON.stringify(parseWithoutSecrets(result)) : result;
  } catch {
    return result;
  }
}
