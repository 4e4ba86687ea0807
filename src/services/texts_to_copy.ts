/** Offers the user for copying what they have written and the app can't store. `ConnectionProblemNotice` shows it. */
import { createLocalStorageValue } from "../utils/session_storage_value.ts";
import { ValueStream } from "../utils/value_stream.ts";

export interface TextToCopy {
  /** What the text is, such as "Note on Odette". */
  name: string;
  text: string;
  /** A sentence that says why the text isn't stored. */
  reason: string;
}

export const replacedTextReason = "Another device has changed the same text.";

const storage = createLocalStorageValue<(TextToCopy | string)[]>("kuvo_replacedTexts");
export const textsToCopyStream = new ValueStream<readonly TextToCopy[]>([]);

/** Reads the list from the browser's storage. An earlier version of the app stored the plain texts. */
const readTexts = () =>
  (storage.get() ?? []).map((one) =>
    typeof one === "string" ? { name: "Your text", text: one, reason: replacedTextReason } : one,
  );

/** Shows the texts that the user hasn't copied before the last client ended. */
export const restoreTextsToCopy = () => textsToCopyStream.set(readTexts());

export function offerTextsToCopy(newTexts: readonly TextToCopy[]) {
  const texts = readTexts();
  const addedTexts = newTexts.filter(({ text }) => !texts.some((one) => one.text === text));
  if (addedTexts.length > 0) storage.set([...texts, ...addedTexts]);
  restoreTextsToCopy();
}

export function forgetTextsToCopy() {
  storage.set(null);
  textsToCopyStream.set([]);
}
