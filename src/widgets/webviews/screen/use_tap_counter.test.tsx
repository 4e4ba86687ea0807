import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useTapCounter } from "./use_tap_counter.ts";

function Tile({ onTaps }: { onTaps(taps: number): void }) {
  return <button type="button" aria-label="Tile" onClick={useTapCounter(onTaps)} />;
}

test("reports a pending single tap before the next tap on another button", () => {
  vi.useFakeTimers();
  const done: string[] = [];
  render(
    <>
      <Tile onTaps={(taps) => done.push(`tile ${taps}`)} />
      <button type="button" aria-label="New tab" onClick={() => done.push("new tab")} />
    </>,
  );
  const tap = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  for (const name of ["Tile", "New tab", "Tile", "Tile", "New tab"]) tap(name);
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect(done).toEqual(["tile 1", "new tab", "tile 2", "new tab"]);
  cleanup();
});
