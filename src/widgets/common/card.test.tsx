/*
 * Counts the calls of one mock through a chain of clicks on a folded card, so each expected number
 * builds on the clicks before it.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { TitledCard } from "./card.tsx";

afterEach(() => {
  getSelection()?.removeAllRanges();
  cleanup();
});

test("a tap on the title unfolds a card; a tap on a button beside it or the end of a text selection doesn't", () => {
  const onToggle = vi.fn();
  render(<TitledCard title="Events" isOpen={false} onToggle={onToggle} actions={<button type="button">All</button>} />);
  const title = screen.getByRole("heading", { name: "Events" });
  fireEvent.click(title);
  expect(onToggle).toHaveBeenCalledTimes(1);
  fireEvent.click(screen.getByRole("button", { name: "All" }));
  // A selection that isn't collapsed makes the head's click handler ignore the next click.
  getSelection()?.selectAllChildren(title);
  fireEvent.click(title);
  expect(onToggle).toHaveBeenCalledTimes(1);
  // The text is still selected, but the arrow gets `onToggle` directly. Its label says "Open"
  // because the mock leaves `isOpen` false.
  fireEvent.click(screen.getByRole("button", { name: "Open Events" }));
  expect(onToggle).toHaveBeenCalledTimes(2);
});
