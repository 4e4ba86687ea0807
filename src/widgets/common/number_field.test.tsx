/*
 * Types into a rendered number field one input event at a time and checks when thousands
 * separators appear in its text. Each event carries the whole new value and the inserted `data`,
 * since the field judges a comma by both.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { NumberField, useNumberField } from "./number_field.tsx";

afterEach(cleanup);

function FeeField() {
  const { fieldProps } = useNumberField(0, {}, () => undefined);
  return <NumberField {...fieldProps} />;
}

test.each([
  ["1,5", "1,5"],
  ["1,250", "1,250"],
  ["1,2500", "12,500"],
  ["1250⌫", "125"],
  ["5,5⌫⌫0", "50"],
])("takes a comma for a separator only if three digits follow: %s gives %s", (keys, shownText) => {
  render(<FeeField />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  fireEvent.input(field, { target: { value: "" } });
  for (const key of keys) {
    // Builds on the text that the field has already corrected: after "1,250", the next "0" gives
    // "1,2500", which becomes "12,500".
    const value = key === "⌫" ? field.value.slice(0, -1) : field.value + key;
    fireEvent.input(field, { target: { value }, data: key === "⌫" ? null : key });
  }
  expect(field.value).toBe(shownText);
});

test("adds separators to a word only once the keyboard has composed it", () => {
  render(<FeeField />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  fireEvent.input(field, { target: { value: "" } });
  for (const word of ["5", "50", "500", "5000"]) {
    fireEvent.input(field, { target: { value: word }, data: word, isComposing: true });
    expect(field.value).toBe(word);
  }
  // Only now is the word corrected.
  fireEvent.compositionEnd(field);
  expect(field.value).toBe("5,000");
});
