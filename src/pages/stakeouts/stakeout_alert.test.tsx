/*
 * Checks which browser preference a stakeout alert uses for its "Profile" button. The test catches
 * the element passed to the toast, renders it by itself, clicks the button and looks at what
 * reaches the mocked WebViewProvider.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactElement } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { stakeoutKinds } from "../../providers/stakeouts/stakeout_kinds.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { showStakeoutAlertToast } from "./stakeout_alert.tsx";

test("opens the profile from an alert as from a chaining list, which has its own full screen setting", async () => {
  const app = await createTestApp();
  // Unmounts the alert before the app ends, since the rendered alert uses the app's shared
  // instances.
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const openBrowserPreference = vi.fn(async () => true);
  registerMock("WebViewProvider", { verticalMenuClose: vi.fn(), openBrowserPreference });
  // Keeps the element of a toast instead of its text, so that it can be rendered below without the
  // toast layer.
  const toastContents = recordToasts(({ elementInsteadOfText }) => elementInsteadOfText as ReactElement);
  const stakeout = { ...Stakeout.createEmptyRecord(), id: "7", name: "Ann" };
  showStakeoutAlertToast({ stakeout, metConditions: stakeoutKinds.slice(0, 1) });
  render(toastContents[0]);
  fireEvent.click(screen.getByRole("button", { name: "Profile" }));
  const url = getGameUrl("profiles.php?XID=7");
  // The click handler starts the opening without awaiting it, so the expectation is retried until
  // the call arrives.
  await vi.waitFor(() => expect(openBrowserPreference).toHaveBeenCalledWith("chainShort", url));
});
