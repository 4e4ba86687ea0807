/** Switches and sliders are fields too. */
const written = /^(text|search|url|email|number|tel|password|textarea)$/;

/** The player can write into it. */
export const isTextField = (element: Element) =>
  element.matches("input, textarea, [contenteditable]") &&
  written.test((element as Partial<HTMLInputElement>).type ?? "text");
