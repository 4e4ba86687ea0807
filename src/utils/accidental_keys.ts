import { isTextField } from "./text_field.ts";

/** Maximum time between two letters of the same text. */
const maxTypingPauseMs = 1000;

/** Whether a key goes to a text field of the app, not of a web page. */
const isAppTextField = (target: EventTarget | null) =>
  target instanceof Element && isTextField(target) && !target.closest(".k-picture, .k-question");

/**
 * Ignores the rest of a text whose field has closed while the user types, e.g. on Enter. Spaces would otherwise press the
 * button that has the focus now, and a web page in front would get the whole text. Keys work again after a pause, and
 * once the user has moved the focus themselves.
 */
export function installAccidentalKeyFilter() {
  let lastTypedAt = Number.NEGATIVE_INFINITY;
  const endText = () => {
    lastTypedAt = Number.NEGATIVE_INFINITY;
  };
  const ignoreRestOfText = (event: KeyboardEvent) => {
    const { key, timeStamp } = event;
    if (/^(Tab|Escape|Arrow)/.test(key)) endText();
    if (!/^(.|Enter|Backspace|Dead)$/.test(key) || event.ctrlKey || event.metaKey) return;
    const isInField = isAppTextField(event.target);
    if (!isInField && timeStamp - lastTypedAt > maxTypingPauseMs) return;
    // Spaces and Enter don't prolong the text, so that a button soon reacts to a user who presses them again.
    if (isInField || !/^( |Enter)$/.test(key)) lastTypedAt = timeStamp;
    if (isInField) return;
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener("keydown", ignoreRestOfText, { capture: true });
  window.addEventListener("pointerdown", endText, { capture: true });
}
