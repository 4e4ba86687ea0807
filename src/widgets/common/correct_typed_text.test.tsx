import { expect, test } from "vitest";
import { addThousandsSeparators, correctTypedText } from "./correct_typed_text.ts";

const limitToThreeDigits = ({ value }: HTMLInputElement) => value.slice(0, 3);
const removeThirdDecimal = ({ value }: HTMLInputElement) => /^\d+(\.\d{0,2})?/.exec(value)?.[0] ?? "";

test.each([
  ["15|,250,000", "⌫⌫20", addThousandsSeparators, "20,250,000"],
  ["1|0,500,000", "⌫", addThousandsSeparators, "0,500,000"],
  ["1|0,500,000", "⌫2", addThousandsSeparators, "20,500,000"],
  ["|250,000", "1234", addThousandsSeparators, "1,234,250,000"],
  ["|250,000", "01", addThousandsSeparators, "1,250,000"],
  ["|", "00", addThousandsSeparators, "0"],
  ["-|", "1500", addThousandsSeparators, "-1,500"],
  ["$-|", "1500", addThousandsSeparators, "-1,500"],
  ["12.|34", "56", removeThirdDecimal, "12.56"],
  ["1|2.34", "x5", ({ value }: HTMLInputElement) => value.replace("x", ""), "152.34"],
  ["|100", "50", limitToThreeDigits, "501"],
])("keeps the cursor in place when %s is changed by typing %s", (before, keys, correct, result) => {
  const field = document.createElement("input");
  field.value = before.replace("|", "");
  let cursor = before.indexOf("|");
  field.setSelectionRange(cursor, cursor);
  for (const key of keys) {
    cursor = field.selectionStart!;
    const textBeforeCursor = field.value.slice(0, cursor);
    const newTextBeforeCursor = key === "⌫" ? textBeforeCursor.slice(0, -1) : textBeforeCursor + key;
    field.value = newTextBeforeCursor + field.value.slice(cursor);
    field.setSelectionRange(newTextBeforeCursor.length, newTextBeforeCursor.length);
    correctTypedText(field, correct(field));
  }
  expect(field.value).toBe(result);
});
