import type { ValueType } from "../models/record.ts";
import { platform } from "../platform/platform.ts";
import { type JsonValue, listOrUndefined, readJson, toPlainValue, writeJson } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";

/**
 * Saves a damaged stored text to a file of this name, before the setting is overwritten. The user may be able to repair
 * it by hand.
 */
export async function saveUnreadableTextToFile(name: string, text: string) {
  try {
    await platform().storageProblemReporter.backUpUnreadableData(name, text);
  } catch (error) {
    log(`${name} could not be put aside: ${errorText(error)}`);
  }
}

/** Reads a setting that is stored as JSON text. A damaged text is saved to a file and gives null, as an empty one does. */
export async function parseStoredJsonSavingUnreadable<T>(name: string, text: string): Promise<T | null> {
  if (text === "") return null;
  try {
    return toPlainValue(readJson(text)) as T;
  } catch {
    await saveUnreadableTextToFile(name, text);
    return null;
  }
}

/**
 * Reads the entries of a stored list. Unreadable entries are skipped and saved to a file, because the list will be
 * stored again without them.
 */
export async function readEntriesSavingUnreadable<E extends JsonValue, T>(
  name: string,
  entries: readonly E[],
  readEntry: (entry: E) => T | undefined,
): Promise<T[]> {
  const readableEntries: T[] = [];
  for (const entry of entries) {
    let value: T | undefined;
    try {
      value = readEntry(entry);
    } catch (error) {
      log(`${name}: ${errorText(error)}`);
    }
    if (value !== undefined) readableEntries.push(value);
    else await saveUnreadableTextToFile(name, typeof entry === "string" ? entry : writeJson(entry));
  }
  return readableEntries;
}

/** Reads a list that is stored as one JSON text. A damaged text is saved to a file and gives an empty list. */
export async function parseStoredListSavingUnreadable<T>(
  name: string,
  text: string,
  { readValueOrUndefined }: ValueType<T>,
): Promise<T[]> {
  if (text === "") return [];
  let entries: JsonValue[] | undefined;
  try {
    entries = listOrUndefined(readJson(text));
  } catch {
    // Invalid JSON. The text is saved below.
  }
  if (entries) return readEntriesSavingUnreadable(name, entries, readValueOrUndefined);
  await saveUnreadableTextToFile(name, text);
  return [];
}
