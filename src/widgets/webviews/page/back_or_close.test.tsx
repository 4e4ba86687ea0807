import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { BackOrClose } from "./back_or_close.tsx";

test('the second tap on "back" closes no browser, a later one does', async () => {
  vi.useFakeTimers();
  const close = vi.fn();
  const buttons = (closes: boolean) => (
    <BackOrClose closes={closes} onBack={() => rerender(buttons(true))} onClose={close} />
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
