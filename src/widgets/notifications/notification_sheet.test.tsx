import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp } from "../../testing.ts";
import { NotificationSheet } from "./notification_sheet.tsx";

test("closes for an alert, and keeps the reply that the user was typing", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const tray = the("NotificationTray");
  await tray.start();
  const actions = [{ id: "reply", title: "Reply", inputLabel: "Your words" }];
  const channel = { id: "chat", name: "chat", description: "" };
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
