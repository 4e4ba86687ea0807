/**
 * Replaces the text of a field in which the user is typing, e.g. to add thousands separators, and returns it. The cursor
 * stays in front of the same digits. If React replaced the text, the cursor would jump to the end, and the next digits
 * would make a wrong number.
 */
export function correctTypedText(field: HTMLInputElement | HTMLTextAreaElement, correctedText: string): string {
  if (field.value === correctedText) return correctedText;
  const digitsBehindCursor = field.value.slice(field.selectionEnd ?? field.value.length).replace(/\D/g, "");
  field.value = correctedText;
  const cursor = correctedText.search(new RegExp(`(?:\\D*\\d){${digitsBehindCursor.length}}$`));
  field.setSelectionRange(cursor, cursor);
  return correctedText;
}
