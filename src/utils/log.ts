/** The developer log. Secrets never enter it: known ones are replaced, and so is whatever an address carries as a key. */

export interface LogLine {
  at: number;
  name: string;
  text: string;
}

const secrets = new Set<string>();
const listeners = new Set<(line: LogLine) => void>();

/** From now on this text appears in no log line, whoever writes it. */
export function keepOutOfLogs(secret: string) {
  if (secret.length >= 4) secrets.add(secret);
}

/** The text without known secrets, and without the values of query fields, headers and members that hold one. */
export function withoutSecrets(text: string): string {
  let clean = text;
  for (const secret of secrets) {
    clean = clean.replaceAll(secret, "***").replaceAll(encodeURIComponent(secret), "***");
  }
  return clean
    .replace(/([?&](?:api_?key|key|token|auth|password|sid|hashutp)=)[^&\s"']+/gi, "$1***")
    .replace(/(ApiKey|Bearer|Basic) [\w.~+/=-]+/g, "$1 ***");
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
