/*
 * Feeds findTextChange a table of old text, new text and caret, and compares the result with the
 * expected change, or with null for equal texts.
 */
import { expect, test } from "vitest";
import { findTextChange } from "./typed_text.ts";

// The caret settles repeats: "aaa" to "aaaa" with caret 2 leaves two letters as suffix, so the
// insertion is at 1.
test.each([
  ["a letter in the middle", "helo", "hello", 4, { text: "l", replacedRange: { start: 3, end: 3 } }],
  ["a letter among the same", "aaa", "aaaa", 2, { text: "a", replacedRange: { start: 1, end: 1 } }],
  ["one of two blanks deleted", "a  b", "a b", 2, { text: "", replacedRange: { start: 2, end: 3 } }],
  ["a word corrected", "teh cat", "the cat", 3, { text: "he", replacedRange: { start: 1, end: 3 } }],
  ["a letter among the dots of a password", "•••", "••x•", 3, { text: "x", replacedRange: { start: 2, end: 2 } }],
  ["all replaced", "old", "new one", 7, { text: "new one", replacedRange: { start: 0, end: 3 } }],
  ["an emoji for another", "hi 😀!", "hi 😁!", 5, { text: "😁", replacedRange: { start: 3, end: 5 } }],
  ["nothing", "same", "same", 4, null],
])("%s", (_, before, after, caret, change) => {
  expect(findTextChange(before, after, caret)).toEqual(change);
});
