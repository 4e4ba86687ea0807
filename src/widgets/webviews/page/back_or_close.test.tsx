import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { BackOrClose } from "./back_or_close.tsx";

test(`two quick taps on "Back" go back twice`, () => {
  const back = vi.fn();
  render(<BackOrClose isClose={false} onBack={back} onClose={vi.fn()} />);
  for (const _ of [1, 2]) fireEvent.click(screen.getByRole("button", { name: "Back" }));
  expect(back).toHaveBeenCalledTimes(2);
  cleanup();
});

test(`ignores a tap on "Close" right after "Back", and accepts a later one`, async () => {
  vi.useFakeTimers();
  const close = vi.fn();
  const buttons = (closes: boolean) => (
    <BackOrClose isClose={closes} onBack={() => rerender(buttons(true))} onClose={close} />
  );
  const { rerender } = render(buttons(false));
  fireEvent.click(screen.getByRole("button", { name: "Back" }));
  fireEvent.click(screen.getByRole("button", { name: "Close browser" }));
  expect(close).not.toHaveBeenCalled();
  await act(() => vi.advanceTimersByTimeAsync(1000));
  fireEvent.click(screen.getByRole("button", { name: "Close browser" }));
  expect(close).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
