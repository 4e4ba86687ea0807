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

const getField = (content: Value, key: string): Value => (content instanceof JsonObject ? content.get(key) : undefined);

/**
 * Applies the change from `formers` to `mine` to `theirs`, which another device may have changed as well. `formers` are
 * all values that this device had before, oldest first: the host may have stored any of them. Lists and objects are merged
 * entry by entry. A removed entry stays removed, unless the other device has written a new text there. Of a value or an
 * order that both devices have changed, `theirs` stays; `onReplacedText` then gets each text by the user that is lost.
 */
export function mergeChange(
  formers: readonly Value[],
  mine: Value,
  theirs: Value,
  onReplacedText: (text: string) => void,
): Value {
  if ([...formers, mine].some((version) => isSame(version, theirs))) return mine;
  if (isSame(formers[0], mine)) return theirs;
  const formerContents = formers.map(parseContent);
  const [myContent, theirContent] = [mine, theirs].map(parseContent);
  const isFormerText = (key: string, text: Value) => formerContents.some((content) => getField(content, key) === text);
  const hasNewText = (content: Value, key: string) => {
    const text = getField(content, key);
    return Boolean(text) && !isFormerText(key, text);
  };
  // An object is also removed by an empty text, such as the profile of a player who removes their API key.
  const isRemoved =
    mine === undefined || (mine === "" && formers.some((one) => getEntryId(one) === getEntryId(theirs)));
  if (isRemoved) return writtenTextKeys.some((key) => hasNewText(theirContent, key)) ? theirs : mine;
  for (const key of writtenTextKeys) {
    const [myText, theirText] = [getField(myContent, key), getField(theirContent, key)];
    if (hasNewText(myContent, key) && myText !== theirText && !isFormerText(key, theirText))
      onReplacedText(String(myText));
  }
  const [myEntries, theirEntries] = [getEntries(myContent), getEntries(theirContent)];
  const isList = Array.isArray(theirContent);
  if (!myEntries || !theirEntries || Array.isArray(myContent) !== isList) return theirs;
  const formerEntries = formerContents.map((content) => getEntries(content) ?? new Map<string, JsonValue>());
  const hasMovedEntries = (entries: Map<string, JsonValue>, former: Map<string, JsonValue>) =>
    getCommonIds(entries, former).join() !== getCommonIds(former, entries).join();
  const isMyOrderNewer =
    hasMovedEntries(myEntries, formerEntries[0]!) && !formerEntries.every((one) => hasMovedEntries(theirEntries, one));
  const entriesInOrder = isMyOrderNewer ? [myEntries, theirEntries] : [theirEntries, myEntries];
  const ids = new Set(entriesInOrder.flatMap((entries) => [...entries.keys()]));
  const mergedEntries = [...ids].flatMap((id): JsonValue[] => {
    const formerVersions = formerEntries.map((entries) => entries.get(id));
    const entry = mergeChange(formerVersions, myEntries.get(id), theirEntries.get(id), onReplacedText);
    return entry === undefined ? [] : [isList ? entry : [id, entry]];
  });
  return formatLike(theirs, createContent(mergedEntries, isList));
}

/**
 * Removes the entries that are equal in all versions of a value, so that a small change of a long list needs little space.
 * `mergeChange` gives the same result with the returned versions, but adds new entries at the end. Returns the versions
 * unchanged if entries have moved.
 */
export function omitUnchangedEntries(versions: readonly Value[]): readonly Value[] {
  const contents = versions.map(parseContent);
  const isList = contents.every(Array.isArray);
  if (!isList && !contents.every((content) => content instanceof JsonObject)) return versions;
  const entriesByText = contents.map(
    (content) =>
      new Map(
        [...(content as Iterable<JsonValue>)].map((entry) => [
          typeof entry === "string" ? entry : writeJson(entry),
          entry,
        ]),
      ),
  );
  const hasRepeatedEntries = entriesByText.some(({ size }, index) => isList && size < (contents[index] as []).length);
  const isInAllVersions = (text: string) => entriesByText.every((entries) => entries.has(text));
  const [unchangedTexts, ...laterUnchangedTexts] = entriesByText.map((entries) =>
    [...entries.keys()].filter(isInAllVersions),
  );
  const hasMovedEntries = laterUnchangedTexts.some((texts) =>
    texts.some((text, index) => text !== unchangedTexts![index]),
  );
  if (hasRepeatedEntries || hasMovedEntries) return versions;
  for (const text of unchangedTexts!) for (const entries of entriesByText) entries.delete(text);
  return versions.map((version, index) =>
    formatLike(version, createContent([...entriesByText[index]!.values()], isList)),
  );
}
