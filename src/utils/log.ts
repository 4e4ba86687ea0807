import { toBase64 } from "./base64.ts";

/** The developer log. Known secrets and API keys in addresses are replaced by "***" in every line. */

export interface LogLine {
  at: number;
  sourceName: string;
  text: string;
}

/** Each secret with its encoded forms (base64, URL encoding), which are removed too. */
const encodedFormsBySecret = new Map<string, readonly string[]>();
const logListeners = new Set<(logLine: LogLine) => void>();

/** Returns the secret itself, followed by its encoded forms. */
export function getSecretForms(secret: string): string[] {
  const encodedSecret = toBase64(new TextEncoder().encode(secret));
  // The encoded secret without its last characters, which differ if the secret is only the beginning of an encoded
  // text.
  const encodedPrefix = encodedSecret.replace(/.?=+$/, "");
  const base64Forms = [encodedSecret, encodedPrefix].flatMap((text) => [
    text,
    text.replaceAll("+", "-").replaceAll("/", "_"),
  ]);
  return [...new Set([secret, ...base64Forms].flatMap((text) => [text, encodeURIComponent(text)]))];
}

/** Registers a secret, which later log lines show as "***". Ignores texts of fewer than 4 characters. */
export function keepOutOfLogs(secret: string) {
  if (secret.length >= 4 && !encodedFormsBySecret.has(secret))
    encodedFormsBySecret.set(secret, getSecretForms(secret).slice(1));
}

/**
 * Whether the secret is a common word or number. Such a secret stays in log texts: replacing every "password" in
 * ordinary sentences would reveal that the user's password is this word.
 */
const isCommonWord = (secret: string) => secret.length < 16 && /^(?:\P{L}+|\p{Lu}?\p{Ll}+|\p{Lu}+)$/u.test(secret);

/** Returns a known secret that the text contains, also if it is encoded. Undefined: none. */
export const findSecret = (text: string): string | undefined =>
  [...encodedFormsBySecret].find(
    ([secret, forms]) => !isCommonWord(secret) && [secret, ...forms].some((form) => text.includes(form)),
  )?.[0];

/** Replaces known secrets, and the values of query fields and headers that usually hold one, by "***". */
export function redactSecrets(text: string): string {
  const uncommonSecrets = [...encodedFormsBySecret.keys()].filter((secret) => !isCommonWord(secret));
  // Sorts longer secrets first, because a secret may contain another one.
  const secretForms = [...uncommonSecrets, ...[...encodedFormsBySecret.values()].flat()].sort(
    (one, other) => other.length - one.length,
  );
  return secretForms
    .reduce((clean, form) => clean.replaceAll(form, "***"), text)
    .replace(/([?&](?:api_?key|key|token|auth|password|sid|hashutp)=)[^&\s"']+/gi, "$1***")
    .replace(/(ApiKey|Bearer|Basic) (?=\S*(?:[\d=]|[a-z][A-Z]))[\w.~+/=-]+/g, "$1 ***");
}

export const errorText = (error: unknown): string =>
  error instanceof Error ? error.message || error.name : typeof error === "string" ? error : String(error);

/** Writes a line to the developer log. `sourceName` is the part of the app that it comes from. */
export function log(text: string, sourceName = "") {
  const logLine = { at: Date.now(), sourceName, text: redactSecrets(text) };
  if (logListeners.size === 0) console.log(sourceName ? `[${sourceName}] ${logLine.text}` : logLine.text);
  for (const listener of logListeners) listener(logLine);
}

/** Sends log lines to the listener instead of the console. Returns a function that removes the listener. */
export function redirectLogTo(listener: (logLine: LogLine) => void): () => void {
  logListeners.add(listener);
  return () => logListeners.delete(listener);
}
