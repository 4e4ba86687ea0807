import { isTextField } from "./text_field.ts";

const textFieldSelector = ":is(input, textarea, [contenteditable=true]):not([aria-hidden])";

/**
 * Returns whether the user can edit this field and has to submit its text. Fields on a page that is covered by another
 * page or the browser count, too. The hidden inputs in which select lists store their value don't, nor do fields with
 * `data-unsent="false"`.
 */
const canHaveUnsubmittedText = (field: HTMLInputElement) =>
  isTextField(field) &&
  !field.readOnly &&
  !field.disabled &&
  field.dataset.unsent !== "false" &&
  getComputedStyle(field).visibility !== "hidden";

/**
 * Returns the fields in `container` with text that the user hasn't submitted yet. These are in dialogs and forms, or
 * have the attribute `data-unsent`. All other fields store their text at once.
 */
export const findUnsubmittedFields = (container: ParentNode = document) =>
  [
    ...container.querySelectorAll<HTMLInputElement>(
      `:is([role=dialog], form) :is(${textFieldSelector}), [data-unsent]`,
    ),
  ].filter((field) => canHaveUnsubmittedText(field) && field.value.trim() !== "");
