import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { NotificationTray } from "../../providers/notifications/notification_tray.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { NotificationSheet } from "./notification_sheet.tsx";

const channel = { id: "chat", name: "chat", description: "" };

const replyAction = { id: "reply", title: "Reply", inputLabel: "Your words" };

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

test("keeps a typed reply with its message, whatever the user does, until the message is dismissed for good", async () => {
  const { app, tray } = await startAppAndTray();
  const toasts = recordToasts((toast) => toast);
  const showMessage = (id: number, title: string) =>
    app.notifications.show({ purpose: "chat", id, title, body: "Hi", channel, actions: [replyAction] });
  await showMessage(1, "Ann");
  await showMessage(2, "Bo");
  render(<NotificationSheet />);
  const openTray = () => act(() => tray.openTray());
  const tapReply = async (title: string) => {
    const item = (await screen.findByText(title)).closest("li")!;
    fireEvent.click(within(item).getByRole("button", { name: "Reply" }));
    return within(item).findByLabelText<HTMLInputElement>("Your words");
  };
  const getTypedTexts = () => screen.queryAllByLabelText<HTMLInputElement>("Your words").map(({ value }) => value);
  openTray();
  fireEvent.change(await tapReply("Ann"), { target: { value: "On my way" } });
  expect(await tapReply("Bo")).toBe(document.activeElement);
  expect(getTypedTexts()).toEqual(["", "On my way"]);
  expect(await tapReply("Ann")).toBe(document.activeElement);
  expect(getTypedTexts()).toEqual(["On my way"]);

  fireEvent.click(document.querySelector(".MuiBackdrop-root")!);
  await waitFor(() => expect(tray.isTrayOpen).toBe(false));
  openTray();
  fireEvent.click(screen.getByRole("button", { name: "Dismiss all" }));
  await waitFor(async () => expect(await app.notifications.getShownNotifications()).toMatchObject([{ title: "Ann" }]));
  expect([getTypedTexts(), screen.queryByRole("button", { name: "Dismiss all" })]).toEqual([["On my way"], null]);

  const trayAfterReload = new NotificationTray();
  await trayAfterReload.start();
  expect(trayAfterReload.getReplyText({ purpose: "chat", id: 1 })).toBe("On my way");

  const dismissMessage = () => {
    fireEvent.click(screen.getByRole("button", { name: "Dismiss Ann" }));
    expect(screen.queryByText("Ann")).toBeNull();
  };
  dismissMessage();
  act(() => toasts.at(-1)!.action!.run());
  await waitFor(() => expect(getTypedTexts()).toEqual(["On my way"]));
  toasts.at(-1)!.onClosed!();
  expect(getTypedTexts()).toEqual(["On my way"]);
  dismissMessage();
  act(() => toasts.at(-1)!.onClosed!());
  await waitFor(async () => expect(await app.notifications.getShownNotifications()).toEqual([]));
  await act(() => showMessage(1, "Ann"));
  expect(getTypedTexts()).toEqual([]);
});

test("keeps a sent reply until the chat has confirmed it, and offers to send it again, also after a reload", async () => {
  const { app, tray } = await startAppAndTray();
  const closedToasts: string[] = [];
  const toasts = recordToasts(
    (toast) => toast,
    ({ text }) => closedToasts.push(text),
  );
  const response = Promise.withResolvers<boolean>();
  const sendMessageWithoutToast = vi.fn(() => response.promise);
  registerMock("SendbirdController", { sendMessageWithoutToast });
  const message = { purpose: "chat", id: 1, title: "Ann", body: "Hi", channel, actions: [replyAction] };
  await app.notifications.show({ ...message, payload: '{"channelUrl":"faction-1"}' });
  render(<NotificationSheet />);
  await act(() => tray.openReplyField(message));
  fireEvent.change(screen.getByLabelText("Your words"), { target: { value: "On my way" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  expect(screen.queryByText("Ann")).toBeNull();

  const trayAfterReload = new NotificationTray();
  await trayAfterReload.start();
  await trayAfterReload.showUnconfirmedReplies();
  expect([toasts.length, trayAfterReload.getReplyText(message)]).toEqual([1, "On my way"]);

  response.resolve(false);
  expect((await screen.findByLabelText<HTMLInputElement>("Your words")).value).toBe("On my way");
  await waitFor(() => expect(toasts).toHaveLength(2));
  sendMessageWithoutToast.mockResolvedValue(true);
  act(() => toasts[1]!.action!.run());
  await waitFor(() => expect(toasts.at(-1)!.text).toBe("Your message was sent!"));
  expect([sendMessageWithoutToast.mock.calls, closedToasts, tray.replyTexts]).toEqual([
    [1, 2].map(() => ["faction-1", "On my way", 1]),
    ["\nOn my way"],
    {},
  ]);
});
