import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerMock } from "../../testing.ts";
import { PageDialog } from "./page_dialog.tsx";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await platform.end();
});

test("shows a full disk on a page dialog that covers the whole phone", () => {
  const phoneMediaQuery = { matches: true, addEventListener: () => undefined, removeEventListener: () => undefined };
  vi.spyOn(window, "matchMedia").mockReturnValue(phoneMediaQuery as never);
  registerMock("SettingsProvider", { appBarTop: true });
  render(<PageDialog title="Quick items">...</PageDialog>);
  act(() => platform.context.emitToHostAndClient("storage", { writeErrorCause: "full", damagedFiles: [] }));
  expect(screen.getByRole("status").textContent).toContain("disk is full");
});
