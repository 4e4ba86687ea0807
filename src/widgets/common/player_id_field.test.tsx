import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { PlayerIdField, usePlayerIdField } from "./player_id_field.tsx";

function AddPlayerForm({ gameResponse }: { gameResponse: Promise<void> }) {
  const idField = usePlayerIdField();
  const addPlayer = () => void gameResponse.then(() => idField.clearHandledId("12"));
  return <PlayerIdField label="ID" {...idField.fieldProps} onEnter={addPlayer} />;
}

test("takes the next id while the last one is still being added", async () => {
  const gameResponse = Promise.withResolvers<void>();
  render(<AddPlayerForm gameResponse={gameResponse.promise} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  const typeText = (text: string) => {
    const [start, end] = [field.selectionStart!, field.selectionEnd!];
    fireEvent.input(field, { target: { value: field.value.slice(0, start) + text + field.value.slice(end) } });
  };
  typeText("12");
  fireEvent.keyDown(field, { key: "Enter" });
  typeText("345");
  await act(async () => gameResponse.resolve());
  expect(field.value).toBe("345");
});
