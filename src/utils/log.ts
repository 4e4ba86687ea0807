import { toBase64 } from "./base64.ts";

/** The developer log. Secrets never enter it: known ones are replaced, and so is whatever an address carries as a key. */

export interface LogLine {
  at: number;
  name: string;
  text: string;
}

/** Each with the other forms in which somebody may repeat it. */
const secrets = new Map<string, readonly string[]>();
const listeners = new Set<(line: LogLine) => void>();

/** From now on this text appears in no log line, whoever writes it. */
export function keepOutOfLogs(secret: string) {
  if (secret.length < 4 || secrets.has(secret)) return;
  const encoded = toBase64(new TextEncoder().encode(secret));
  // Where more follows, it has another end.
  const begun = encoded.replace(/.?=+$/, "");
  const forms = [encoded, begun].flatMap((text) => [text, text.replaceAll("+", "-").replaceAll("/", "_")]);
  const all = new Set([secret, ...forms].flatMap((text) => [text, encodeURIComponent(text)]));
  all.delete(secret);
  secrets.set(secret, [...all]);
}

/**
 * A password may be a word or a number that any sentence has. It stays there: whoever knows the sentence would read it off
 * the gap.
 */
const isOrdinary = (secret: string) => secret.length < 16 && /^(?:\P{L}+|\p{Lu}?\p{Ll}+|\p{Lu}+)$/u.test(secret);

/** The text without known secrets, and without the values of query fields, headers and members that hold one. */
export function withoutSecrets(text: string): string {
  const plain = [...secrets.keys()].filter((secret) => !isOrdinary(secret));
  // One may be part of another.
  const all = [...plain, ...[...secrets.values()].flat()].sort((one, other) => other.length - one.length);
  return all
    .reduce((clean, form) => clean.replaceAll(form, "***"), text)
    .replace(/([?&](?:api_?key|key|token|auth|password|sid|hashutp)=)[^&\s"']+/gi, "$1***")
    .replace(/(ApiKey|Bearer|Basic) (?=\S*(?:[\d=]|[a-z][A-Z]))[\w.~+/=-]+/g, "$1 ***");
}

export const errorText = (error: unknown): string =>
  error instanceof Error ? error.message || error.name : typeof error === "string" ? error : String(error);

export function log(text: string, name = "") {
  const line = { at: Date.now(), name, text: withoutSecrets(text) };
  if (listeners.size === 0) console.log(name ? `[${name}] ${line.text}` : line.text);
  for (const listener of listeners) listener(line);
}

/** Takes the log over from the console. Returns how to give it back. */
export function onLog(listener: (line: LogLine) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
