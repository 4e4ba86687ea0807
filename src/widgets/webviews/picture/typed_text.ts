/** What the player's keyboard did to a field's text: `replace` gave way to `text`. */
interface TextChange {
  text: string;
  replace: { start: number; end: number };
}

/**
 * Finds the one change between two texts. `caret` is where it ended in the new text: of several readings ("aa" to "aaa")
 * the one that ends there is meant.
 */
export function textChange(before: string, after: string, caret: number): TextChange | null {
  if (before === after) return null;
  const tail = Math.min(after.length - caret, before.length);
  let end = 0;
  while (end < tail && before[before.length - 1 - end] === after[after.length - 1 - end]) end++;
  const most = Math.min(before.length - end, after.length - end);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  // Many an emoji begins like another one, and half of it is none.
  if (/[\ud800-\udbff]/.test(before[start - 1] ?? "")) start--;
  return { text: after.slice(start, after.length - end), replace: { start, end: before.length - end } };
}
