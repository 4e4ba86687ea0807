import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { setToastRenderer, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { PlayerIdField, usePlayerIdField } from "./player_id_field.tsx";

/** Responses of the game by the id that the user has submitted. */
const responses = new Map<string, PromiseWithResolvers<ToastRequest>>();
const respond = (id: string, text: string, color: number) =>
  act(async () => responses.get(id)!.resolve({ text, color }));

function AddPlayerForm() {
  const addPlayer = (id: string) => {
    responses.set(id, Promise.withResolvers());
    return responses.get(id)!.promise;
  };
  const { fieldProps, submitId } = usePlayerIdField(addPlayer);
  return (
    <>
      <PlayerIdField label="ID" {...fieldProps} />
      <button type="button" onClick={submitId}>
        Add
      </button>
    </>
  );
}

test("adds every id that the user types while others are being added, and returns a refused one", async () => {
  const shownToasts: ToastRequest[] = [];
  setToastRenderer((toast) => {
    shownToasts.push(toast);
    return () => undefined;
  });
  onTestFinished(() => setToastRenderer(undefined));
  render(<AddPlayerForm />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  const addButton = screen.getByRole("button", { name: "Add" });
  const typeText = (text: string) => {
    const [start, end] = [field.selectionStart!, field.selectionEnd!];
    fireEvent.input(field, { target: { value: field.value.slice(0, start) + text + field.value.slice(end) } });
  };
  field.focus();
  typeText("12");
  // The second Enter and the second click are accidental.
  for (const _ of [1, 2]) fireEvent.keyDown(field, { key: "Enter" });
  typeText(" 0345 ");
  for (const _ of [1, 2]) fireEvent.click(addButton);
  typeText("67");
  fireEvent.keyDown(field, { key: "Enter" });
  expect([...responses.keys()]).toEqual(["12", "345", "67"]);
  expect(screen.queryByText("Cannot be empty!")).toBeNull();

  await respond("345", "Unknown", toastPalette.orange);
  expect(shownToasts).toMatchObject([{ title: "345: ", text: "Unknown" }]);
  expect(field.value).toBe("345");
  typeText("8");
  expect(field.value).toBe("8");
  await respond("12", "Unknown", toastPalette.orange);
  expect(field.value).toBe("8");
  await respond("67", "Added", toastPalette.green);
  fireEvent.keyDown(field, { key: "Enter" });
  await respond("8", "Added", toastPalette.green);
  expect(field.value).toBe("");
  field.blur();

  // A refused id returns after the user has left the field, and doesn't mix with the next one.
  typeText("9");
  fireEvent.click(addButton);
  await respond("9", "Unknown", toastPalette.orange);
  expect(field.value).toBe("9");
  field.focus();
  typeText("10");
  expect(field.value).toBe("10");
});
