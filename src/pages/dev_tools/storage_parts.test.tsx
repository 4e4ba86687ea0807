import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { NewEntry } from "./storage_parts.tsx";

afterEach(cleanup);

test("what is typed while a slow line still adds the last entry stays", async () => {
  const slow: (() => void)[] = [];
  const added = () => new Promise<boolean>((done) => slow.push(() => done(true)));
  render(<NewEntry fields={[["key", "Key"]]} first={{ key: "" }} label="Add" onAdd={added} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  const add = async (text: string, next: string) => {
    fireEvent.change(field, { target: { value: text } });
    fireEvent.click(screen.getByRole("button"));
    fireEvent.change(field, { target: { value: next } });
    await act(async () => slow.pop()?.());
    return field.value;
  };
  expect(await add("one", "tw")).toBe("tw");
  expect(await add("two", "two")).toBe("");
});
