import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { pauseForSeconds } from "../../../utils/pause.ts";
import { BackOrCloseButton } from "./back_or_close.tsx";

test(`two quick taps on "Back" go back twice`, () => {
  const onBack = vi.fn();
  render(<BackOrCloseButton isCloseButton={false} onBack={onBack} onClose={vi.fn()} />);
  for (const _ of [1, 2]) fireEvent.click(screen.getByRole("button", { name: "Back" }));
  expect(onBack).toHaveBeenCalledTimes(2);
  cleanup();
});

test(`ignores a tap on "Close" right after "Back", and accepts a later one`, async () => {
  const onClose = vi.fn();
  const renderButton = (closes: boolean) => (
    <BackOrCloseButton isCloseButton={closes} onBack={() => rerender(renderButton(true))} onClose={onClose} />
  );
  const { rerender } = render(renderButton(false));
  fireEvent.click(screen.getByRole("button", { name: "Back" }));
  fireEvent.click(screen.getByRole("button", { name: "Close browser" }));
  expect(onClose).not.toHaveBeenCalled();
  await pauseForSeconds(0.6);
  fireEvent.click(screen.getByRole("button", { name: "Close browser" }));
  expect(onClose).toHaveBeenCalledOnce();
});
