/**
 * Replaces the text of a field in which the user is typing, e.g. to add thousands separators, and returns it. The cursor
 * stays behind the same text or, if that has changed, in front of the same digits. If React replaced the text, the
 * cursor would jump to the end, and the next digits would make a wrong number.
 */
export function correctTypedText(field: HTMLInputElement | HTMLTextAreaElement, correctedText: string): string {
  if (field.value === correctedText) return correctedText;
  const cursor = field.selectionEnd ?? field.value.length;
  const textBeforeCursor = field.value.slice(0, cursor);
  const digitsBehindCursor = field.value.slice(cursor).replace(/\D/g, "");
  field.value = correctedText;
  const newCursor = correctedText.startsWith(textBeforeCursor)
    ? cursor
    : correctedText.search(new RegExp(`(?:\\D*\\d){${digitsBehindCursor.length}}$`));
  field.setSelectionRange(newCursor, newCursor);
  return correctedText;
}

/**
 * Returns a typed whole number with thousands separators: "1,250,000". Removes zeros at the beginning, except behind the
 * cursor: there, the user has deleted the first digit and will type another one.
 */
export function addThousandsSeparators({ value, selectionEnd }: HTMLInputElement | HTMLTextAreaElement): string {
  const cursor = selectionEnd ?? value.length;
  const digitsBeforeCursor = value.slice(0, cursor).replace(/\D/g, "").replace(/^0+/, "");
  const digits = digitsBeforeCursor + value.slice(cursor).replace(/\D/g, "");
  return (digits || "0").replace(/\B(?=(\d{3})+$)/g, ",");
}
