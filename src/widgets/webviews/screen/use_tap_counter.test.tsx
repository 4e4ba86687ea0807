/*
 * Checks with fake timers that useTapCounter reports taps in the order in which the user made
 * them, even if another button is tapped before the count is complete.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useTapCounter } from "./use_tap_counter.ts";

function CountingButton({ onTaps }: { onTaps(taps: number): void }) {
  return <button type="button" aria-label="Tile" onClick={useTapCounter(onTaps)} />;
}

test("reports a pending single tap before the next tap on another button", () => {
  vi.useFakeTimers();
  const reportedTaps: string[] = [];
  render(
    <>
      <CountingButton onTaps={(taps) => reportedTaps.push(`tile ${taps}`)} />
      <button type="button" aria-label="New tab" onClick={() => reportedTaps.push("new tab")} />
    </>,
  );
  const tapButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  for (const name of ["Tile", "New tab", "Tile", "Tile", "New tab"]) tapButton(name);
  // Gives timers that are still pending time to fire, so a tap reported a second time would show
  // up in the list.
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect(reportedTaps).toEqual(["tile 1", "new tab", "tile 2", "new tab"]);
  cleanup();
});
