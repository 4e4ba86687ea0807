import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { NotificationSheet } from "./notification_sheet.tsx";

const channel = { id: "chat", name: "chat", description: "" };

async function startAppAndTray() {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const tray = the("NotificationTray");
  await tray.start();
  return { app, tray };
}

test("closes for an alert, and keeps the reply that the user was typing", async () => {
  const { app, tray } = await startAppAndTray();
  const actions = [{ id: "reply", title: "Reply", inputLabel: "Your words" }];
  await app.notifications.show({ purpose: "chat", id: 1, title: "Ann", body: "Hi", actions, channel });
  render(<NotificationSheet />);
  const openReplyField = () => act(() => tray.openReplyField({ purpose: "chat", id: 1 }));
  const findReplyField = () => screen.findByRole<HTMLInputElement>("textbox", { name: "Your words" });
  await openReplyField();
  fireEvent.change(await findReplyField(), { target: { value: "On my way" } });
  act(() => the("HiddenDialogs").closeMenusAndHideDialogs());
  expect([tray.isTrayOpen, the("HiddenDialogs").hasHiddenDialogs]).toEqual([false, false]);
  await openReplyField();
  expect((await findReplyField()).value).toBe("On my way");
});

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
