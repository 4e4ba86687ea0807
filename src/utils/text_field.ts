/** Matches the types of input fields that hold text, unlike checkboxes and sliders. */
const textInputTypePattern = /^(text|search|url|email|number|tel|password|textarea)$/;

/** Whether the element is a field for text. */
export const isTextField = (element: Element) =>
  element.matches("input, textarea, [contenteditable]") &&
  textInputTypePattern.test((element as Partial<HTMLInputElement>).type ?? "text");
