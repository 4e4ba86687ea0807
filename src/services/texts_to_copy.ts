/**
 * Keeps texts that the user has written and the app couldn't store, until the user closes the notice that shows them.
 */
import { find } from "../config/registry.ts";
import { errorText, log } from "../utils/log.ts";
import { createLocalStorageValue, createSessionStorageValue } from "../utils/session_storage_value.ts";
import { ValueStream } from "../utils/value_stream.ts";

export interface TextToCopy {
  /** What the text is, such as "Note on Odette". */
  name: string;
  text: string;
  /** A sentence that says why the text isn't stored. */
  reason: string;
}

/** `playerId`: the player who was signed in. Missing: nobody was signed in yet. */
type StoredText = TextToCopy & { playerId?: number };

export const replacedTextReason = "Another device has changed the same text.";
export const reloadReason = "The app had to reload while you were writing.";

const storage = createLocalStorageValue<(StoredText | string)[]>("kuvo_replacedTexts");
/** Where an earlier version of the app has stored what the user was writing before a reload. */
const formerReloadStorage = createSessionStorageValue<string[]>("kuvo_textsToCopy");
export const textsToCopyStream = new ValueStream<readonly StoredText[]>([]);

/** Reads the list from the browser's storage. An earlier version of the app stored the plain texts. */
const readTexts = (): StoredText[] =>
  (storage.get() ?? []).map((one) =>
    typeof one === "string" ? { name: "Your text", text: one, reason: replacedTextReason } : one,
  );

function setTexts(texts: readonly StoredText[]) {
  textsToCopyStream.set(texts);
  try {
    storage.set(texts.length > 0 ? [...texts] : null);
  } catch (error) {
    // The browser's storage is full. The texts are still shown, but lost if this client ends first.
    log(`texts to copy: ${errorText(error)}`);
  }
}

/**
 * Shows what the user hasn't copied before the last client ended. Forgets the texts of a former player, as another one may
 * have signed in on another device since.
 */
export function restoreTextsToCopy(currentPlayerId: number) {
  setTexts(readTexts().filter(({ playerId = currentPlayerId }) => playerId === currentPlayerId));
  offerTextsToCopy(
    (formerReloadStorage.take() ?? []).map((text) => ({ name: "Your text", text, reason: reloadReason })),
  );
}

export function offerTextsToCopy(newTexts: readonly TextToCopy[]) {
  const texts = readTexts();
  const playerId = find("UserController")?.playerId || undefined;
  const addedTexts = newTexts.filter(({ text }) => !texts.some((one) => one.text === text));
  if (addedTexts.length > 0) setTexts([...texts, ...addedTexts.map((one) => ({ ...one, playerId }))]);
}

export function forgetTextsToCopy() {
  setTexts([]);
}
