/** A change of a field's text: `text` replaces the range `replace` of the old text. */
interface TextChange {
  text: string;
  replace: { start: number; end: number };
}

/**
 * Finds the one change between two texts. `caret` is the end of the change in the new text, and decides where a
 * repeated letter was added: "aa" to "aaa" has several explanations.
 */
export function findTextChange(before: string, after: string, caret: number): TextChange | null {
  if (before === after) return null;
  const tail = Math.min(after.length - caret, before.length);
  let end = 0;
  while (end < tail && before[before.length - 1 - end] === after[after.length - 1 - end]) end++;
  const most = Math.min(before.length - end, after.length - end);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  // Replaces an emoji as a whole, as two emojis may begin with the same half.
  if (/[\ud800-\udbff]/.test(before[start - 1] ?? "")) start--;
  return { text: after.slice(start, after.length - end), replace: { start, end: before.length - end } };
}
