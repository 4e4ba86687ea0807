import { act, cleanup, render, screen } from "@testing-library/react";
import { onTestFinished, test } from "vitest";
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
