/*
 * Checks that leaving the info dialog by keyboard stores a valid delay and rejects one that is too
 * large, closing in both cases.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { StakeoutsInfoDialog } from "./stakeouts_info_dialog.tsx";

/**
 * Created anew for each test, so a delay saved by one case can't leak into the next.
 */
let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(async () => {
  cleanup();
  await app.end();
});

// 77 is within 1 to 2880 and is stored. 3000 is above the maximum, so the setting stays at 60.
test.each([
  ["77", 77],
  ["3000", 60],
])("typing a delay of %s and leaving with the keyboard sets the limit to %i minutes", (typedDelay, minutes) => {
  const onClose = vi.fn();
  render(<StakeoutsInfoDialog onClose={onClose} />);
  const delayField = screen.getByRole("textbox");
  fireEvent.change(delayField, { target: { value: typedDelay } });
  fireEvent.keyDown(delayField, { key: "Escape" });
  expect(onClose).toHaveBeenCalledOnce();
  expect(the("SettingsProvider").stakeoutsFetchDelayLimit).toBe(minutes);
});
