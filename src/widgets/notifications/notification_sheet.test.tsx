import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { startTrackingTypedText } from "../../utils/unsubmitted_fields.ts";
import { NotificationSheet } from "./notification_sheet.tsx";

const channel = { id: "chat", name: "chat", description: "" };

async function startAppAndTray() {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    vi.restoreAllMocks();
    await app.end();
  });
  const tray = the("NotificationTray");
  await tray.start();
  return { app, tray };
}

test("adds the date to a notification's time once the day is over", async () => {
  const { app, tray } = await startAppAndTray();
  clock.stopAt(new Date(2026, 11, 31, 20, 29).getTime());
  await app.notifications.show({ purpose: "chat", id: 1, title: "Ann", body: "Hi", channel });
  render(<NotificationSheet />);
  act(() => tray.openTray());
  await screen.findByText("20:29 LT");
  act(() => clock.step(4 * 3_600_000));
  await screen.findByText("20:29 LT, 31 Dec");
});

test("lies above the page on wide windows, too, where the browser or a dialog would cover it", async () => {
  const { tray } = await startAppAndTray();
  vi.spyOn(window, "matchMedia").mockReturnValue(window.matchMedia("all"));
  const { container } = render(<NotificationSheet />);
  act(() => tray.openTray());
  expect(container.contains(await screen.findByText("No notifications are waiting for you"))).toBe(false);
});

test("keeps a typed reply when the user taps beside the list or on Reply again", async () => {
  const { app, tray } = await startAppAndTray();
  startTrackingTypedText();
  const actions = [{ id: "reply", title: "Reply", inputLabel: "Your words" }];
  await app.notifications.show({ purpose: "chat", id: 1, title: "Ann", body: "Hi", channel, actions });
  render(<NotificationSheet />);
  act(() => tray.openTray());
  const tapReply = async () => fireEvent.click(await screen.findByRole("button", { name: "Reply" }));
  const tapOutside = () => fireEvent.click(document.querySelector(".MuiBackdrop-root")!);
  await tapReply();
  const field = await screen.findByLabelText("Your words");
  act(() => field.focus());
  fireEvent.change(field, { target: { value: "On my way" } });
  await tapReply();
  tapOutside();
  expect([tray.isTrayOpen, screen.getByDisplayValue("On my way")]).toEqual([true, field]);
  fireEvent.change(field, { target: { value: "" } });
  tapOutside();
  await waitFor(() => expect(tray.isTrayOpen).toBe(false));
});
