import { isTextField } from "./text_field.ts";

/** The text that each field had when the user first focused it. */
const textsBeforeTyping = new WeakMap<Element, string>();

function rememberTextBeforeTyping({ target }: Event) {
  if (target instanceof HTMLElement && isTextField(target) && !textsBeforeTyping.has(target))
    textsBeforeTyping.set(target, (target as HTMLInputElement).value);
}

/** Starts to remember what fields contained before the user typed. Call this before the first field is shown. */
export const startTrackingTypedText = () => document.addEventListener("focusin", rememberTextBeforeTyping);

/**
 * Returns the fields with text that the user has typed and the app hasn't saved, also on covered pages. These fields
 * are in dialogs and forms, or have the attribute `data-unsaved`; with `data-unsaved="false"` their text is saved. All
 * other fields save their text at once.
 *
 * With `data-unsaved="always"`, an element counts even if the user hasn't typed in it since it appeared. It can be a
 * field that opens with unsaved text, or any other element for unsaved input that no field shows. The latter has no
 * `value`.
 */
export const findUnsavedFields = () =>
  [
    ...document.querySelectorAll<HTMLInputElement>(
      ":is([role=dialog], form) :is(input, textarea, [contenteditable=true]), [data-unsaved]",
    ),
  ].filter(
    (field) =>
      field.dataset.unsaved !== "false" &&
      (field.dataset.unsaved === "always" || (textsBeforeTyping.get(field) ?? field.value) !== field.value) &&
      field.value?.trim() !== "",
  );

/**
 * Lets the focused field store its text, which some fields do when the user leaves them. The field keeps the focus.
 * Resolves after React has rendered the change.
 */
export async function submitFocusedField() {
  const field = document.activeElement as HTMLElement | null;
  field?.blur();
  field?.focus({ preventScroll: true });
  // React renders changes by a blur in a microtask, which comes before this one.
  await Promise.resolve();
}
