import { JsonObject, type JsonValue, readJson, writeJson } from "../utils/exact_json.ts";
import { decodeUserScriptList, encodeUserScriptList, isUserScriptListEncoded } from "./encoded_scripts.ts";
import type { EntryDescription } from "./entry_descriptions.ts";

/** A setting or a part of one. Undefined: it doesn't exist. */
type Value = JsonValue | undefined;

const isSame = (one: Value, other: Value) => one === other || writeJson(one) === writeJson(other);

/** Returns the list or object that a stored text contains, or the value itself. */
function parseContent(value: Value): Value {
  if (typeof value !== "string") return value;
  try {
    const text = isUserScriptListEncoded(value) ? decodeUserScriptList(value) : value;
    return /^[[{]/.test(text) ? readJson(text) : value;
  } catch {
    return value;
  }
}

/** Returns the content in the form in which the setting has stored it. */
function formatLike(storedValue: Value, content: JsonValue): JsonValue {
  if (typeof storedValue !== "string") return content;
  return isUserScriptListEncoded(storedValue) ? encodeUserScriptList(writeJson(content)) : writeJson(content);
}

function getEntryId(entry: Value, id: EntryDescription["id"]): string {
  const content = parseContent(entry);
  try {
    if (!(content instanceof JsonObject)) return writeJson(entry);
    return writeJson((typeof id === "string" ? content.get(id) : id(content)) ?? entry);
  } catch {
    // A damaged entry.
    return writeJson(entry);
  }
}

/**
 * Returns the entries of an object by key, or of a list by id. Of several entries with the same id, only the last one
 * counts. Returns undefined for any other value, and for lists that only make sense as a whole.
 */
function getEntries(content: Value, id?: EntryDescription["id"]): Map<string, JsonValue> | undefined {
  if (content instanceof JsonObject) return content.entries;
  return Array.isArray(content) && id ? new Map(content.map((entry) => [getEntryId(entry, id), entry])) : undefined;
}

/** Whether the entries that both have are in another order. */
function hasMovedEntries(entries: Map<string, JsonValue>, former: Map<string, JsonValue>) {
  const commonIds = [...entries.keys()].filter((id) => former.has(id));
  return [...former.keys()].filter((id) => entries.has(id)).some((id, index) => id !== commonIds[index]);
}

/** Returns a list of the entries or, for pairs of keys and values, an object. */
const createContent = (entries: Iterable<[string, JsonValue]>, isList: boolean): JsonValue =>
  isList ? Array.from(entries, ([, entry]) => entry) : new JsonObject(entries);

const getField = (content: Value, key: string): Value => (content instanceof JsonObject ? content.get(key) : undefined);

/**
 * Applies the change from `formers` to `mine` to `theirs`, which another device may have changed as well. `formers` are
 * all values that this device had before, oldest first: the host may have stored any of them. Lists and objects are
 * merged entry by entry; `entryDescription` says how to recognise the entries of a list, and which text the user types. A
 * removed entry stays removed, unless the other device has written a new text there. Of a value or an order that both
 * devices have changed, `theirs` stays; `onReplacedText` then gets each typed text that is lost, and its name.
 */
export function mergeChange(
  formers: readonly Value[],
  mine: Value,
  theirs: Value,
  entryDescription: Partial<EntryDescription> | undefined,
  onReplacedText: (text: string, name: string) => void,
): Value {
  const { id, typedText } = entryDescription ?? {};
  const myVersions = [...formers, mine];
  if (myVersions.some((version) => isSame(version, theirs))) return mine;
  if (myVersions.every((version) => isSame(version, mine))) return theirs;
  const [theirContent, ...myContents] = [theirs, ...myVersions].map(parseContent);
  // An object is also removed by an empty text, such as the profile of a player who removes their API key.
  const isRemoved =
    (mine === undefined && formers[0] !== undefined) ||
    (mine === "" && id !== undefined && formers.some((one) => getEntryId(one, id) === getEntryId(theirs, id)));
  if (typedText) {
    const theirText = getField(theirContent, typedText.key);
    const myTexts = myContents.map((content) => getField(content, typedText.key));
    const myText = myTexts.at(-1);
    if (!myTexts.includes(theirText)) {
      if (isRemoved && theirText) return theirs;
      if (myText && myText !== myTexts[0])
        onReplacedText(String(myText), typedText.getName(myContents.at(-1) as JsonObject));
    }
  }
  if (isRemoved) return mine;
  const isList = Array.isArray(theirContent);
  const theirEntries = getEntries(theirContent, id);
  const myEntryVersions = myContents.map((content) => getEntries(content, id));
  const myEntries = myEntryVersions.pop();
  if (!myEntries || !theirEntries || Array.isArray(myContents.at(-1)) !== isList) return theirs;
  const formerEntries = myEntryVersions.map((entries) => entries ?? new Map<string, JsonValue>());
  // The host still has one of my former orders, or only I have moved entries.
  const isMyOrderNewer =
    formerEntries.some((one) => isSame([...one.keys()], [...theirEntries.keys()])) ||
    (formerEntries.some((one) => hasMovedEntries(myEntries, one)) &&
      formerEntries.some((one) => !hasMovedEntries(theirEntries, one)));
  const entriesInOrder = isMyOrderNewer ? [myEntries, theirEntries] : [theirEntries, myEntries];
  const entryIds = new Set(entriesInOrder.flatMap((entries) => [...entries.keys()]));
  const mergedEntries = [...entryIds].flatMap((entryId): [string, JsonValue][] => {
    const formerVersions = formerEntries.map((entries) => entries.get(entryId));
    // Lists inside a list's entry only make sense as a whole.
    const nestedDescription = isList ? { typedText } : entryDescription;
    const [myEntry, theirEntry] = [myEntries.get(entryId), theirEntries.get(entryId)];
    const entry = mergeChange(formerVersions, myEntry, theirEntry, nestedDescription, onReplacedText);
    return entry === undefined ? [] : [[entryId, entry]];
  });
  return formatLike(theirs, createContent(mergedEntries, isList));
}

/**
 * Replaces the entries that are equal in all versions of a value by their ids, so that a change of a long list needs
 * little space. `mergeChange` gives the same result with the returned versions.
 */
export function shortenUnchangedEntries(
  versions: readonly Value[],
  entryDescription: EntryDescription | undefined,
): readonly Value[] {
  const contents = versions.map(parseContent);
  const entryVersions = contents.flatMap((content) => getEntries(content, entryDescription?.id) ?? []);
  if (entryVersions.length < versions.length) return versions;
  return versions.map((version, index) => {
    const isList = Array.isArray(contents[index]);
    const entries = Array.from(entryVersions[index]!, ([id, entry]): [string, JsonValue] => {
      const isUnchanged = entryVersions.every((one) => one.has(id) && isSame(one.get(id), entry));
      return [id, !isUnchanged ? entry : isList ? readJson(id) : null];
    });
    return formatLike(version, createContent(entries, isList));
  });
}
