import { toBase64 } from "./base64.ts";

/** The developer log. Known secrets and API keys in addresses are replaced by "***" in every line. */

export interface LogLine {
  at: number;
  name: string;
  text: string;
}

/** Each secret with its encoded forms (base64, URL encoding), which are removed too. */
const secrets = new Map<string, readonly string[]>();
const listeners = new Set<(line: LogLine) => void>();

/** Removes this text from all later log lines. */
export function keepOutOfLogs(secret: string) {
  if (secret.length < 4 || secrets.has(secret)) return;
  const encoded = toBase64(new TextEncoder().encode(secret));
  // If the secret is only the beginning of an encoded text, the last base64 characters differ.
  const prefixEncoded = encoded.replace(/.?=+$/, "");
  const forms = [encoded, prefixEncoded].flatMap((text) => [text, text.replaceAll("+", "-").replaceAll("/", "_")]);
  const all = new Set([secret, ...forms].flatMap((text) => [text, encodeURIComponent(text)]));
  all.delete(secret);
  secrets.set(secret, [...all]);
}

/**
 * Whether the secret is a common word or number. Such a secret stays in log texts: replacing every "password" in
 * ordinary sentences would reveal that the user's password is this word.
 */
const isCommonWord = (secret: string) => secret.length < 16 && /^(?:\P{L}+|\p{Lu}?\p{Ll}+|\p{Lu}+)$/u.test(secret);

/** Replaces known secrets, and the values of query fields and headers that usually hold one, by "***". */
export function redactSecrets(text: string): string {
  const uncommonSecrets = [...secrets.keys()].filter((secret) => !isCommonWord(secret));
  // Longer secrets are replaced first, because a secret may contain another one.
  const all = [...uncommonSecrets, ...[...secrets.values()].flat()].sort((one, other) => other.length - one.length);
  return all
    .reduce((clean, form) => clean.replaceAll(form, "***"), text)
    .replace(/([?&](?:api_?key|key|token|auth|password|sid|hashutp)=)[^&\s"']+/gi, "$1***")
    .replace(/(ApiKey|Bearer|Basic) (?=\S*(?:[\d=]|[a-z][A-Z]))[\w.~+/=-]+/g, "$1 ***");
}

export const errorText = (error: unknown): string =>
  error instanceof Error ? error.message || error.name : typeof error === "string" ? error : String(error);

export function log(text: string, name = "") {
  const line = { at: Date.now(), name, text: redactSecrets(text) };
  if (listeners.size === 0) console.log(name ? `[${name}] ${line.text}` : line.text);
  for (const listener of listeners) listener(line);
}

/** Sends log lines to the listener instead of the console. Returns a function that removes the listener. */
export function onLog(listener: (line: LogLine) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
