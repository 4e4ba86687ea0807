/** A change of a field's text: `text` replaces the range `replacedRange` of the old text. */
export interface TextChange {
  text: string;
  replacedRange: { start: number; end: number };
}

/**
 * Finds the one change between two texts. `caret` is the end of the change in the new text, and decides where a
 * repeated letter was added: "aa" to "aaa" has several explanations.
 */
export function findTextChange(before: string, after: string, caret: number): TextChange | null {
  if (before === after) return null;
  const maxSuffixLength = Math.min(after.length - caret, before.length);
  let suffixLength = 0;
  while (
    suffixLength < maxSuffixLength &&
    before[before.length - 1 - suffixLength] === after[after.length - 1 - suffixLength]
  )
    suffixLength++;
  const maxPrefixLength = Math.min(before.length - suffixLength, after.length - suffixLength);
  let prefixLength = 0;
  while (prefixLength < maxPrefixLength && before[prefixLength] === after[prefixLength]) prefixLength++;
  // Replaces an emoji as a whole, as two emojis may begin with the same half.
  if (/[\ud800-\udbff]/.test(before[prefixLength - 1] ?? "")) prefixLength--;
  return {
    text: after.slice(prefixLength, after.length - suffixLength),
    replacedRange: { start: prefixLength, end: before.length - suffixLength },
  };
}
