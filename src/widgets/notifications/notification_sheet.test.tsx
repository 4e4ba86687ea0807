import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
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

test("counts a notification as seen only once it is in front on a visible page", async () => {
  const { app, tray } = await startAppAndTray();
  const showNotification = (id: number, title: string) =>
    act(() => app.notifications.show({ purpose: "alert", id, title, body: "", channel }));
  let frontText = "Ann";
  document.elementFromPoint = () => screen.queryByText(frontText);
  onTestFinished(() => void Reflect.deleteProperty(document, "elementFromPoint"));
  const isHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  render(<NotificationSheet />);
  await showNotification(1, "Ann");
  await showNotification(2, "Bo, below the visible part");
  act(() => tray.openTray());
  const waitForNextCheck = () => act(() => new Promise((done) => setTimeout(done, 400)));
  await waitForNextCheck();
  expect(tray.unseenCount).toBe(2);
  isHidden.mockReturnValue(false);
  await waitFor(() => expect(tray.unseenCount).toBe(1));
  frontText = "Notifications";
  await waitForNextCheck();
  expect(tray.notifications.map(tray.isSeen)).toEqual([false, true]);
});
