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
 * Returns the fields with text that the user has typed but not submitted, also on covered pages. These fields are in
 * dialogs and forms, or have the attribute `data-unsent`; with `data-unsent="false"` their text is submitted. All other
 * fields store their text at once.
 *
 * With `data-unsent="always"`, an element counts even if the user hasn't typed in it since it appeared. It can be a
 * field that opens with unsaved text, or any other element for unsaved input that no field shows. The latter has no
 * `value`.
 */
export const findUnsubmittedFields = () =>
  [
    ...document.querySelectorAll<HTMLInputElement>(
      ":is([role=dialog], form) :is(input, textarea, [contenteditable=true]), [data-unsent]",
    ),
  ].filter(
    (field) =>
      field.dataset.unsent !== "false" &&
      (field.dataset.unsent === "always" || (textsBeforeTyping.get(field) ?? field.value) !== field.value) &&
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
