import { JsonObject, type JsonValue, readJson, writeJson } from "../utils/exact_json.ts";
import { decodeUserScriptList, encodeUserScriptList, isUserScriptListEncoded } from "./encoded_scripts.ts";

/** A setting or a part of one. Undefined: it doesn't exist. */
type Value = JsonValue | undefined;

/** Keys that identify the entries of stored lists. The first one with a value other than "" and 0 counts. */
const idKeys = ["player_id", "playerId", "id", "ID", "of", "number", "tabUid", "originalName", "name"];
/** Keys of texts that the user writes. */
const writtenTextKeys = ["note", "source"];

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

function getEntryId(entry: Value): string {
  const object = parseContent(entry);
  // Shortcuts that the user has created have an empty original name, and loadouts the item number 0.
  const idKey = object instanceof JsonObject && idKeys.find((key) => object.get(key));
  return writeJson(idKey ? object.get(idKey) : entry);
}

/**
 * Returns the entries of a list by id or of an object by key. Returns undefined for any other value, and for lists of
 * numbers or with repeated entries, which only make sense as a whole.
 */
function getEntries(content: Value): Map<string, JsonValue> | undefined {
  if (content instanceof JsonObject) return content.entries;
  if (!Array.isArray(content)) return undefined;
  if (content.some((entry) => typeof entry !== "string" && !(entry instanceof JsonObject))) return undefined;
  const entries = new Map(content.map((entry) => [getEntryId(entry), entry]));
  return entries.size === content.length ? entries : undefined;
}

/** Returns the ids that both have, in the order of the first. */
const getCommonIds = (entries: Map<string, JsonValue>, others: Map<string, JsonValue>) =>
  [...entries.keys()].filter((id) => others.has(id));

/** Returns a list of the entries or, for pairs of keys and values, an object. */
const createContent = (entries: JsonValue[], isList: boolean): JsonValue =>
  isList ? entries : new JsonObject(entries as [string, JsonValue][]);

const getWrittenTexts = (content: Value): Value[] =>
  content instanceof JsonObject ? writtenTextKeys.map((key) => content.get(key)) : [];

/**
 * Applies the change from `former` to `mine` to `theirs`, which another device may have changed as well. Lists and objects
 * are merged entry by entry. A removed entry stays removed, unless the other device has written a new text there. Of a
 * value or an order that both devices have changed, `theirs` stays; `onReplacedText` then gets each text by the user that
 * is lost.
 */
export function mergeChange(former: Value, mine: Value, theirs: Value, onReplacedText: (text: string) => void): Value {
  if (isSame(former, mine)) return theirs;
  if (isSame(former, theirs) || isSame(mine, theirs)) return mine;
  const [formerContent, myContent, theirContent] = [former, mine, theirs].map(parseContent);
  const [formerTexts, myTexts, theirTexts] = [formerContent, myContent, theirContent].map(getWrittenTexts);
  // An object is also removed by an empty text, such as the profile of a player who removes their API key.
  if (mine === undefined || (mine === "" && getEntryId(former) === getEntryId(theirs)))
    return theirTexts!.some((text, index) => text && text !== formerTexts![index]) ? theirs : mine;
  for (const [index, text] of myTexts!.entries()) {
    const [formerText, theirText] = [formerTexts![index], theirTexts![index]];
    if (text && text !== formerText && text !== theirText && theirText !== formerText) onReplacedText(String(text));
  }
  const [myEntries, theirEntries] = [getEntries(myContent), getEntries(theirContent)];
  const isList = Array.isArray(theirContent);
  if (!myEntries || !theirEntries || Array.isArray(myContent) !== isList) return theirs;
  const formerEntries = getEntries(formerContent) ?? new Map<string, JsonValue>();
  const hasMovedEntries = (entries: Map<string, JsonValue>) =>
    getCommonIds(entries, formerEntries).join() !== getCommonIds(formerEntries, entries).join();
  const isMyOrderNewer = hasMovedEntries(myEntries) && !hasMovedEntries(theirEntries);
  const entriesInOrder = isMyOrderNewer ? [myEntries, theirEntries] : [theirEntries, myEntries];
  const ids = new Set(entriesInOrder.flatMap((entries) => [...entries.keys()]));
  const mergedEntries = [...ids].flatMap((id): JsonValue[] => {
    const entry = mergeChange(formerEntries.get(id), myEntries.get(id), theirEntries.get(id), onReplacedText);
    return entry === undefined ? [] : [isList ? entry : [id, entry]];
  });
  return formatLike(theirs, createContent(mergedEntries, isList));
}

/**
 * Removes the entries that are equal in both values, so that a small change of a long list needs little space.
 * `mergeChange` gives the same result with the returned values, but adds new entries at the end. Returns the values
 * unchanged if entries have moved.
 */
export function omitUnchangedEntries(former: Value, mine: Value): [former: Value, mine: Value] {
  const contents = [former, mine].map(parseContent);
  const isList = contents.every(Array.isArray);
  if (!isList && !contents.every((content) => content instanceof JsonObject)) return [former, mine];
  const [formerEntries, myEntries] = contents.map(
    (content) =>
      new Map(
        [...(content as Iterable<JsonValue>)].map((entry) => [
          typeof entry === "string" ? entry : writeJson(entry),
          entry,
        ]),
      ),
  ) as [Map<string, JsonValue>, Map<string, JsonValue>];
  const hasRepeatedEntries = isList && formerEntries.size + myEntries.size < contents.flat().length;
  const unchangedEntries = [...myEntries.keys()].filter((text) => formerEntries.has(text));
  const unchangedEntriesBefore = [...formerEntries.keys()].filter((text) => myEntries.has(text));
  if (hasRepeatedEntries || unchangedEntriesBefore.some((text, index) => text !== unchangedEntries[index]))
    return [former, mine];
  for (const text of unchangedEntries) for (const entries of [formerEntries, myEntries]) entries.delete(text);
  const createShortened = (storedValue: Value, entries: Map<string, JsonValue>) =>
    formatLike(storedValue, createContent([...entries.values()], isList));
  return [createShortened(former, formerEntries), createShortened(mine, myEntries)];
}
