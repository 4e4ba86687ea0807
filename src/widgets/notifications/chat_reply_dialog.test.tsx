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

test("lets the user write on while the chat receives their reply, and sends a refused one again without touching the field", async () => {
  const responses = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  for (const { promise } of responses) sendMessageWithoutToast.mockReturnValueOnce(promise);
  await openReply("faction-1", "Ann");
  const field = await getField("Ann");
  const sendByEnter = (text: string) => {
    type(field, text);
    fireEvent.keyDown(field, { key: "Enter" });
  };
  sendByEnter("Hi");
  sendByEnter("are you there");
  type(field, "as w");
  await act(async () => responses[0]!.resolve(false));
  await act(async () => responses[1]!.resolve(true));
  expect([document.activeElement, field.value]).toEqual([field, "as w"]);
  expect(toasts).toMatchObject([{ text: "\nHi", action: { text: "Send again" } }]);

  sendMessageWithoutToast.mockResolvedValue(true);
  // Taps twice.
  await act(async () => [1, 2].forEach(toasts[0]!.action!.run));
  expect(screen.queryByText("Sent")).toBeNull();
  sendByEnter("as well");
  await screen.findByText("Sent");
  expect(sendMessageWithoutToast.mock.calls.map(([, text]) => text)).toEqual(["Hi", "are you there", "Hi", "as well"]);
  await waitFor(async () => expect(await prefs.getChatReplies()).toBe("[]"));
});

test("turns a refused reply into a draft when the user dismisses it", async () => {
  sendMessageWithoutToast.mockResolvedValueOnce(false);
  await openReply("faction-1", "Ann");
  type(await getField("Ann"), "At nine");
  tap("Send");
  type(await getField("Ann"), "or ten");
  act(() => toasts[0]!.onClosed!());
  expect((await getField("Ann")).value).toBe("At nine or ten");
  tap("Clear");
  expect(screen.queryByText("Sent")).toBeNull();
  act(() => toasts.at(-1)!.action!.run());
  await closeDialog();
  expect(the("ChatReplies").waitingDrafts).toMatchObject([{ title: "Ann", replyText: "At nine or ten" }]);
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
  expect(the("ChatReplies").waitingDrafts).toMatchObject([
    { channelUrl: "faction-1", title: "Cleo", replyText: "I do" },
  ]);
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

const draftToast = "Your reply is kept as a draft in your notifications";
test.each([
  ["an open reply", "typing", false, draftToast, "On my way"],
  ["a reply that the chat has confirmed since", "sending", true, "Your message was sent!", undefined],
  ["a reply that the chat hasn't confirmed", "sending", false, "\nOn my way", undefined],
])("tells the user after a reload about %s", async (_, state, isConfirmed, toastText, draftText) => {
  const reply = { notificationId: 1, title: "Ann", body: "", replyText: "On my way", state, sentAt: 5 };
  vi.spyOn(app.chat, "isMessageConfirmed").mockImplementation(async (sentAt) => isConfirmed && sentAt === 5);
  // The second form is the one of earlier versions.
  for (const storedReplies of [[{ ...reply, channelUrl: "faction-1" }], { "faction-1": reply }]) {
    toasts.length = 0;
    await prefs.setChatReplies(JSON.stringify(storedReplies));
    const repliesAfterReload = new ChatReplies();
    await repliesAfterReload.showInterruptedReplies();
    await waitFor(() => expect(toasts.map(({ text }) => text)).toEqual([toastText]));
    expect(repliesAfterReload.getDraft("faction-1")?.replyText).toBe(draftText);
  }
  // The next start says nothing about a draft that the user knows of.
  await waitFor(async () => expect(await prefs.getChatReplies()).not.toContain("typing"));
  await new ChatReplies().showInterruptedReplies();
  expect(toasts.filter(({ text }) => text === draftToast)).toHaveLength(draftText ? 1 : 0);
});

test("lets the user reply although their stored replies are damaged, and saves those in a file", async () => {
  await prefs.setChatReplies("{damaged");
  const replies = new ChatReplies();
  void replies.openReply("faction-1", { notificationId: 1, title: "Ann", body: "Who joins?" });
  await waitFor(() => expect(replies.getDraft("faction-1")?.title).toBe("Ann"));
  const unreadableFile = await app.files.read("documents", "backup/chat_replies_unreadable.txt");
  expect(new TextDecoder().decode(unreadableFile!)).toBe("{damaged");
});

test("offers a reply that the user went on writing without a connection after another device has sent it", async () => {
  onTestFinished(() => forgetTextsToCopy());
  await prefs.setLastPlayerId(7);
  await openReply("faction-1", "Ann");
  const field = await getField("Ann");
  const typeAndGetStoredReplies = async (text: string) => {
    type(field, text);
    await waitFor(async () => expect(await prefs.getChatReplies()).toContain(text ? `"${text}"` : "[]"));
    return prefs.getChatReplies();
  };
  const formerReplies = await typeAndGetStoredReplies("At nine");
  const value = await typeAndGetStoredReplies("At nine, tell nobody");
  await typeAndGetStoredReplies("");
  keepUnsavedSettings([{ key: "kuvo_chatReplies", formerValues: [formerReplies], value }]);
  await mergeUnsavedSettings();
  expect(await prefs.getChatReplies()).toBe("[]");
  expect(textsToCopyStream.value).toMatchObject([{ name: "Reply to Ann", text: "At nine, tell nobody" }]);
});
