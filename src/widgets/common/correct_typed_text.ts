import { type ChangeEvent, type CompositionEvent, useState } from "react";

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * Returns the props of a field whose text is corrected while the user types, e.g. to add thousands separators. `onType`
 * stores the new text and returns it corrected. Shows a word as typed until the keyboard has composed it, as phones do:
 * the keyboard would write a changed word once more, and "5000" would become "50,005,000".
 */
export function useCorrectedText(text: string, onType: (field: TextField, event: InputEvent | null) => string) {
  /** The field's text while the keyboard composes a word in it. */
  const [composedText, setComposedText] = useState<string | null>(null);
  return {
    value: composedText ?? text,
    onChange({ target, nativeEvent }: ChangeEvent<TextField>) {
      const inputEvent = nativeEvent instanceof InputEvent ? nativeEvent : null;
      const correctedText = onType(target, inputEvent);
      setComposedText(inputEvent?.isComposing ? target.value : null);
      if (inputEvent?.isComposing) return;
      correctTypedText(target, correctedText);
      // The Delete key has removed only a separator, which is back. Moves on to the next digit.
      if (correctedText === text && inputEvent?.inputType === "deleteContentForward")
        target.selectionStart = (target.selectionStart ?? 0) + 1;
    },
    onCompositionEnd({ target }: CompositionEvent) {
      setComposedText(null);
      correctTypedText(target as TextField, text);
    },
  };
}

/**
 * Replaces the text of a field in which the user is typing. The cursor stays behind the same text or, if that has
 * changed, in front of the same digits. If React replaced the text, the cursor would jump to the end, and the next digits
 * would make a wrong number.
 */
export function correctTypedText(field: TextField, correctedText: string) {
  if (field.value === correctedText) return;
  const cursor = field.selectionEnd ?? field.value.length;
  const textBeforeCursor = field.value.slice(0, cursor);
  const digitsBehindCursor = field.value.slice(cursor).replace(/\D/g, "");
  field.value = correctedText;
  const newCursor = correctedText.startsWith(textBeforeCursor)
    ? cursor
    : correctedText.search(new RegExp(`(?:\\D*\\d){${digitsBehindCursor.length}}$`));
  field.setSelectionRange(newCursor, newCursor);
}

/**
 * Returns a typed whole number with thousands separators: "1,250,000". Removes zeros at the beginning, except behind the
 * cursor: there, the user has deleted the first digit and will type another one.
 */
export function addThousandsSeparators({ value, selectionEnd }: TextField): string {
  const cursor = selectionEnd ?? value.length;
  const digitsBeforeCursor = value.slice(0, cursor).replace(/\D/g, "").replace(/^0+/, "");
  const digits = digitsBeforeCursor + value.slice(cursor).replace(/\D/g, "");
  const sign = value.includes("-") ? "-" : "";
  return sign + (digits || "0").replace(/\B(?=(\d{3})+$)/g, ",");
}
