import { createSessionStorageValue } from "../utils/session_storage_value.ts";
import { offerTextsToCopy, replacedTextReason } from "./texts_to_copy.ts";

/**
 * Returns access to a dialog's unsaved input, which is kept in this browser tab: phones may unload the app while the
 * user looks something up. `id` identifies what the user edits, `name` is what the app calls it, and `storedText` is
 * its present text.
 *
 * If the text has changed since the user began, e.g. on another device, the kept input isn't restored, as saving it
 * would undo that change. The user can then copy what they had written.
 */
export function openDraft<T>(id: string, name: string, storedText: string, getText: (input: T) => string) {
  const storage = createSessionStorageValue<{ formerText: string; input: T }>(`kuvo_draft ${id}`);
  let draft = storage.get();
  if (draft && draft.formerText !== storedText) {
    const text = getText(draft.input);
    // Waits until React has rendered the dialog that opens the draft.
    if (!storedText.includes(text))
      queueMicrotask(() => offerTextsToCopy([{ name, text, reason: replacedTextReason }]));
    storage.set(null);
    draft = null;
  }
  return {
    restoredInput: draft?.input,
    save: (input: T) => storage.set({ formerText: storedText, input }),
    delete: () => storage.set(null),
  };
}
