import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { ChatReplies } from "../../providers/chat/chat_replies.ts";
import { prefs } from "../../services/prefs.ts";
import { forgetTextsToCopy, textsToCopyStream } from "../../services/texts_to_copy.ts";
import { keepUnsavedSettings, mergeUnsavedSettings } from "../../services/unsaved_settings.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import type { ToastRequest } from "../../utils/toasts.ts";
import { OpenedDialogs } from "../common/opened_pages.tsx";
import { NotificationBell } from "./notification_bell.tsx";
import { NotificationSheet } from "./notification_sheet.tsx";

let app: TestApp;
let toasts: ToastRequest[];
let closedToastTexts: string[];
const sendMessageWithoutToast = vi.fn<(channelUrl: string, text: string) => Promise<boolean>>();

beforeEach(async () => {
  app = await createTestApp();
  closedToastTexts = [];
  toasts = recordToasts(
    (toast) => toast,
    ({ text }) => closedToastTexts.push(text),
  );
  sendMessageWithoutToast.mockReset();
  registerMock("SendbirdController", { sendMessageWithoutToast });
  registerMock("UserController", { playerId: 7 });
  await the("NotificationTray").start();
  render(
    <>
      <NotificationBell isHiddenWithoutNews />
      <NotificationSheet />
      <OpenedDialogs />
    </>,
  );
});
afterEach(async () => {
  cleanup();
  await app.end();
});

const openReply = (channelUrl: string, title: string) =>
  act(async () => void the("ChatReplies").openReply(channelUrl, { notificationId: 1, title, body: "Who joins?" }));
const getField = (title: string) =>
  waitFor(() => {
    const dialog = screen.getByRole("dialog", { name: title });
    return dialog.querySelector<HTMLTextAreaElement>("textarea:not([aria-hidden])")!;
  });
const type = (field: HTMLTextAreaElement, value: string) => fireEvent.change(field, { target: { value } });
const tap = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const closeDialog = async () => {
  tap("Close");
  await waitFor(() => expect(screen.queryByRole("dialog", { name: /Ann|Bo/ })).toBeNull());
};

test("leaves the field alone in which the user types when the chat refuses an earlier reply, and sends that again", async () => {
  const response = Promise.withResolvers<boolean>();
  sendMessageWithoutToast.mockReturnValueOnce(response.promise);
  await openReply("private-1", "Ann");
  type(await getField("Ann"), "At nine");
  tap("Send");
  expect((await getField("Ann")).readOnly).toBe(true);
  await closeDialog();
  await openReply("faction-1", "Bo");
  const field = await getField("Bo");
  type(field, "I bring t");
  await act(async () => response.resolve(false));
  expect([document.activeElement, field.value]).toEqual([field, "I bring t"]);
  expect(toasts).toMatchObject([{ text: "\nAt nine", action: { text: "Send again" } }]);

  sendMessageWithoutToast.mockResolvedValue(true);
  await act(async () => toasts[0]!.action!.run());
  expect([toasts[1]!.text, closedToastTexts]).toEqual(["Your message was sent!", ["\nAt nine"]]);
  fireEvent.keyDown(field, { key: "Enter" });
  await waitFor(() => expect(screen.queryByRole("dialog", { name: "Bo" })).toBeNull());
  expect(sendMessageWithoutToast.mock.calls.map((values) => values.slice(0, 2))).toEqual([
    ["private-1", "At nine"],
    ["private-1", "At nine"],
    ["faction-1", "I bring t"],
  ]);
});

test("hides an unconfirmed reply while the user is signed out", async () => {
  const user = registerMock("UserController", observable({ playerId: 7 }));
  const setPlayerId = (playerId: number) =>
    act(async () => {
      runInAction(() => Object.assign(user, { playerId }));
      await the("ChatReplies").showInterruptedReplies();
    });
  const response = Promise.withResolvers<boolean>();
  sendMessageWithoutToast.mockReturnValueOnce(response.promise);
  await openReply("private-1", "Ann");
  type(await getField("Ann"), "At nine");
  tap("Send");
  await closeDialog();
  await act(async () => response.resolve(false));
  await setPlayerId(0);
  toasts[0]!.onClosed!();
  expect([toasts.length, closedToastTexts]).toEqual([1, ["\nAt nine"]]);
  await setPlayerId(7);
  expect(toasts[1]!.text).toBe("\nAt nine");
});

test("opens the reply in front that the user asks for, also if another one covers it", async () => {
  await openReply("faction-1", "Ann");
  await openReply("private-1", "Bo");
  await openReply("faction-1", "Cleo");
  type(await getField("Cleo"), "I do");
  tap("Close");
  await getField("Bo");
  expect(the("ChatReplies").unsentReplies).toMatchObject([["faction-1", { title: "Cleo", replyText: "I do" }]]);
});

test("keeps what the user has typed in a chat until they delete it, and restores it if that was a mistake", async () => {
  await openReply("faction-1", "Ann");
  type(await getField("Ann"), "On my ");
  await closeDialog();
  tap("Notifications");
  fireEvent.click(await screen.findByText("On my"));
  expect((await getField("Ann")).value).toBe("On my ");
  await openReply("faction-1", "Bo");
  const field = await getField("Bo");
  tap("Clear");
  expect(field.value).toBe("");
  type(field, "way");
  act(() => toasts.at(-1)!.action!.run());
  await waitFor(() => expect(field.value).toBe("On my way"));
  // The offer to go on writing has ended with the next change of the reply.
  expect(closedToastTexts).toEqual(["Your reply is kept as a draft in your notifications"]);

  // The user restores a text while the chat receives the next one.
  const response = Promise.withResolvers<boolean>();
  sendMessageWithoutToast.mockReturnValueOnce(response.promise);
  tap("Clear");
  type(field, "See you");
  tap("Send");
  await closeDialog();
  act(() => toasts.at(-1)!.action!.run());
  await act(async () => response.resolve(true));
  await screen.findByText("On my way");
  tap("Delete your reply to Bo");
  expect(screen.queryByText("On my way")).toBeNull();
});

test.each([
  ["an open reply", false, false, "Your reply is kept as a draft in your notifications", "On my way"],
  ["a reply that the chat has confirmed since", true, true, "Your message was sent!", ""],
  ["a reply that the chat hasn't confirmed", true, false, "\nOn my way", "On my way"],
])("tells the user after a reload about %s", async (_, isSent, isConfirmed, toastText, keptText) => {
  sendMessageWithoutToast.mockReturnValue(new Promise(() => undefined));
  await openReply("faction-1", "Ann");
  type(await getField("Ann"), "On my way");
  if (isSent) tap("Send");
  await waitFor(async () =>
    expect(String(await app.settings.get("kuvo_chatReplies"))).toContain(isSent ? "sending" : "way"),
  );
  cleanup();
  registerMock("Navigation", { dialogs: [] });

  vi.spyOn(app.chat, "isMessageConfirmed").mockResolvedValue(isConfirmed);
  const repliesAfterReload = new ChatReplies();
  await repliesAfterReload.showInterruptedReplies();
  await waitFor(() => expect(toasts.map(({ text }) => text)).toEqual([toastText]));
  expect(repliesAfterReload.getReply("faction-1")!.replyText).toBe(keptText);
});

test("lets the user reply although their stored replies are damaged, and saves those in a file", async () => {
  await prefs.setChatReplies("{damaged");
  const replies = new ChatReplies();
  void replies.openReply("faction-1", { notificationId: 1, title: "Ann", body: "Who joins?" });
  await waitFor(() => expect(replies.getReply("faction-1")?.title).toBe("Ann"));
  const unreadableFile = await app.files.read("documents", "backup/chat_replies_unreadable.txt");
  expect(new TextDecoder().decode(unreadableFile!)).toBe("{damaged");
});

test("offers a reply that the user went on writing without a connection after another device has sent it", async () => {
  onTestFinished(() => forgetTextsToCopy());
  await prefs.setAlternativeKeysPlayer(7);
  await openReply("faction-1", "Ann");
  const field = await getField("Ann");
  const typeAndGetStoredReplies = async (text: string) => {
    type(field, text);
    await waitFor(async () => expect(await prefs.getChatReplies()).toContain(text ? `"${text}"` : "{}"));
    return prefs.getChatReplies();
  };
  const formerReplies = await typeAndGetStoredReplies("At nine");
  const value = await typeAndGetStoredReplies("At nine, tell nobody");
  await typeAndGetStoredReplies("");
  keepUnsavedSettings([{ key: "kuvo_chatReplies", formerValues: [formerReplies], value }]);
  await mergeUnsavedSettings();
  expect(await prefs.getChatReplies()).toBe("{}");
  expect(textsToCopyStream.value).toMatchObject([{ name: "Reply to Ann", text: "At nine, tell nobody" }]);
});
