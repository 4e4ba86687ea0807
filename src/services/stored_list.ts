import type { Kind } from "../models/record.ts";
import { platform } from "../platform/platform.ts";
import { asList, type JsonValue, readJson, writeJson } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";

/** Puts what can't be read into a file of this name, before anything replaces it: by hand much may still be saved. */
export async function keepUnreadable(name: string, text: string) {
  try {
    await platform().storage.keepUnreadable(name, text);
  } catch (error) {
    log(`${name} could not be put aside: ${errorText(error)}`);
  }
}

/**
 * The entries of a stored list that can be read. Any other costs the player neither the rest nor itself: it is kept
 * aside, as the list will be written again without it.
 */
export async function readableOf<E extends JsonValue, T>(
  name: string,
  entries: readonly E[],
  read: (entry: E) => T | undefined,
): Promise<T[]> {
  const readable: T[] = [];
  for (const entry of entries) {
    let value: T | undefined;
    try {
      value = read(entry);
    } catch (error) {
      log(`${name}: ${errorText(error)}`);
    }
    if (value !== undefined) readable.push(value);
    else await keepUnreadable(name, typeof entry === "string" ? entry : writeJson(entry));
  }
  return readable;
}

/** The same for a list that is stored as one text. */
export async function readStoredList<T>(name: string, text: string, { read }: Kind<T>): Promise<T[]> {
  if (text === "") return [];
  let entries: JsonValue[] | undefined;
  try {
    entries = asList(readJson(text));
  } catch {
    // Damaged as a whole.
  }
  if (entries) return readableOf(name, entries, read);
  await keepUnreadable(name, text);
  return [];
}
