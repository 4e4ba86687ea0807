import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startBackgroundWork } from "../../../host/background.ts";
import { getPrivateFileSecretStore } from "../../../host/services/secure_store.ts";
import { the } from "../../config/registry.ts";
import type { ShownNotification } from "../../platform/notifications.ts";
import { sendPushTokenToCloudAndChat } from "../../services/background_push.ts";
import { chatNotificationPurpose } from "../../services/chat_notifications.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { stopWaitingForHostResponses } from "../../utils/client_leave.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { recordToasts } from "../../utils/testing.ts";
import type { ToastRequest } from "../../utils/toasts.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { PushReceiver } from "../notifications/push_receiver.ts";
import type { SendbirdController } from "./sendbird_controller.ts";

let app: TestApp;
let chatController: SendbirdController;
let toasts: ToastRequest[];
let logLines: string[];
let removeLogListener: () => void;
let closePage: () => void;

async function signIn(userApiKey: string) {
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true });
  return profile;
}

async function callControl(call: string, requestBody?: object) {
  const reply = await fetch(`http://127.0.0.1:${app.game.port}/control/${call}`, {
    method: requestBody ? "POST" : "GET",
    headers: { "content-type": "application/json" },
    body: requestBody && JSON.stringify(requestBody),
  });
  return reply.json();
}
const writeMessage = (player: string, text: string, place = "faction") =>
  callControl("player", { player, says: { in: place, text } });
const failChatRequests = (on: string, answer = "502") => callControl("fault", { on: `chat/v3${on}`, answer, times: 9 });
const countSessions = async () =>
  (await callControl("log")).visits.filter(
    ({ name, path }: { name: string; path: string }) => name === "chat" && path.endsWith("/token"),
  ).length;

/** Logs in to the local game's website as this player, and returns the HTML of its chat page. */
async function fetchChatPage(name: string): Promise<string> {
  const { players } = await callControl("players");
  const { email } = players.find((player: { name: string }) => player.name === name);
  const site = `http://127.0.0.1:${app.game.port}/www`;
  const body = new URLSearchParams({ email, password: "kuvo" });
  const login = await fetch(`${site}/login.php`, { method: "POST", body, redirect: "manual" });
  const [cookie = ""] = login.headers.get("set-cookie")!.split(";");
  return (await fetch(`${site}/chat.php`, { headers: { cookie } })).text();
}

/** Whether this is a chat notification other than the greeting that the local game sends after a few seconds. */
const isChatMessage = ({ purpose, body }: ShownNotification) =>
  purpose === chatNotificationPurpose && !body.endsWith("are you there?");
const getShownMessages = async () => (await app.notifications.getShownNotifications()).filter(isChatMessage);
const getMessageTexts = async () => (await getShownMessages()).map(({ title, body }) => `${title}: ${body}`);
const waitForBackgroundWork = () => new Promise((done) => setTimeout(done, 150));

beforeEach(async () => {
  logLines = [];
  removeLogListener = redirectLogTo(({ text }) => logLines.push(text));
  app = await createTestApp({ withLocalGame: true });
  toasts = recordToasts((toast) => toast);
  await signIn(app.game.firstPlayerApiKey);
  chatController = the("SendbirdController");
  await chatController.register();
  const pushReceiver = new PushReceiver();
  closePage = app.setRequestHandler("handlePush", async (push) => {
    await pushReceiver.handlePush(push);
    return true;
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
  clock.reset();
  await app.end();
  removeLogListener();
});

test("shows a message only once if it arrives during a reload", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  startBackgroundWork(app.context, app, () => undefined);
  closePage();
  const pushReceiver = new PushReceiver();
  closePage = app.setRequestHandler("handlePush", async (push) => {
    await pushReceiver.handlePush(push);
    // Simulates a page that closes before it confirms the push.
    return false;
  });
  await writeMessage("OdetteMarsh", "once");
  await vi.waitFor(async () => expect(await getMessageTexts()).toHaveLength(1));
  await waitForBackgroundWork();
  expect(await getMessageTexts()).toEqual(["OdetteMarsh (faction): once"]);
});

test("shows messages of other players but no own ones, and sends a reply once", async () => {
  await writeMessage("OdetteMarsh", "before");
  await chatController.sendBirdNotificationsToggle(true);
  expect(chatController.sendBirdNotificationsEnabled).toBe(true);
  await writeMessage("OdetteMarsh", "at the harbour: 20:00?");
  await writeMessage("MaraQuill", "my own");
  await writeMessage("TobiasFenn", "another faction's");
  await vi.waitFor(async () =>
    expect(await getMessageTexts()).toEqual(["OdetteMarsh (faction): at the harbour: 20:00?"]),
  );

  const tray = the("NotificationTray");
  await tray.start();
  await tray.openReply(tray.notifications.find(isChatMessage)!);
  await vi.waitFor(() => expect(the("Navigation").dialogs).toHaveLength(1));
  const sendSpy = vi.spyOn(app.chat, "sendMessage");
  const replies = the("ChatReplies");
  const [channelUrl] = Object.values(the("Navigation").dialogs[0]!.props);
  replies.setReplyText(channelUrl, "Yes & soon");
  for (let tap = 0; tap < 2; tap++) replies.sendDraft(channelUrl);
  // Expects a single message for two taps, sent at once in case the page closes.
  expect(sendSpy).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(replies.getStateOfSentReply(channelUrl)).toBeUndefined());
  const sentAt = sendSpy.mock.lastCall![3]!;
  expect(await Promise.all([sentAt, sentAt + 1].map(app.chat.isMessageConfirmed))).toEqual([true, false]);
  expect([await fetchChatPage("OdetteMarsh"), await getShownMessages()]).toEqual([
    expect.stringContaining("Yes &amp; soon"),
    [],
  ]);
});

test("sends the messages to a chat in their order, and doesn't keep other chats waiting", async () => {
  await chatController.register();
  await callControl("fault", { on: "faction-41207", seconds: 0.3 });
  const sentTexts: string[] = [];
  const send = async (channelUrl: string, text: string) => {
    await the("SendbirdController").sendMessage(channelUrl, text);
    sentTexts.push(text);
  };
  await Promise.all([send("faction-41207", "Hi"), send("faction-41207", "all"), send("elimination-lanterns", "Run!")]);
  expect(sentTexts).toEqual(["Run!", "Hi", "all"]);
  expect(await fetchChatPage("OdetteMarsh")).toMatch(/Hi<.*all</s);
});

test("doesn't send a message any more that has waited so long that the user may have sent it again", async () => {
  await chatController.register();
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const outcomes = ["Hi", "all"].map((text) => the("SendbirdController").sendMessage("faction-41207", text));
  vi.advanceTimersByTime(13_000);
  expect(await Promise.all(outcomes)).toEqual([true, false]);
});

test("stays silent while the player sees the chat in the browser, until there was no input for a minute", async () => {
  await prefs.setSendbirdNotificationsEnabled(true);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  registerMock("WebViewProvider", { isBrowserOnScreen: true });
  const connection = registerMock("HostConnection", { lastInputAt: performance.now() });
  const receiveMessage = (text: string) =>
    chatController.onMessageReceived({ senderName: "Odette", text, channelUrl: "faction-1" });
  await receiveMessage("seen in the browser");
  await vi.advanceTimersByTimeAsync(30_000);
  connection.lastInputAt = performance.now();
  await receiveMessage("just after the player left");
  await vi.advanceTimersByTimeAsync(59_000);
  expect(await getMessageTexts()).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  await vi.waitFor(async () => expect(await getMessageTexts()).toHaveLength(1));
  await receiveMessage("later");
  expect(await getMessageTexts()).toEqual(
    ["just after the player left", "later"].map((text) => `Odette (faction): ${text}`),
  );
});

test("shows answers while the player writes a reply above the game's pages", async () => {
  await prefs.setSendbirdNotificationsEnabled(true);
  registerMock("WebViewProvider", { isBrowserOnScreen: true });
  registerMock("HostConnection", { lastInputAt: performance.now() });
  void the("ChatReplies").openReply("faction-1", { notificationId: 1, title: "Odette (faction)", body: "Who is in?" });
  await vi.waitFor(() => expect(the("Navigation").dialogs).toHaveLength(1));
  await chatController.onMessageReceived({ senderName: "Odette", text: "Anybody?", channelUrl: "faction-1" });
  expect(await getMessageTexts()).toEqual(["Odette (faction): Anybody?"]);
});

test("shows messages without an open page, with the name of their chat and without excluded chats", async () => {
  closePage();
  startBackgroundWork(app.context, app, () => undefined);
  await chatController.sendBirdNotificationsToggle(true);
  await prefs.setSendbirdExcludeEliminationMessages(true);
  await writeMessage("InesCalloway", "one");
  await writeMessage("InesCalloway", "run!", "elimination");
  await writeMessage("InesCalloway", "two");
  await vi.waitFor(async () =>
    expect(await getMessageTexts()).toEqual(["InesCalloway (faction): one", "InesCalloway (faction): two"]),
  );
});

test("excludes the event's chat even if the player closes the app right afterwards", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  await chatController.updateFactionAndCompanyPreferences();
  const [channel] = (await app.chat.getChannelUrls()).filter((one) => one.startsWith("elimination-"));
  vi.spyOn(app.chat, "getChannelUrls").mockReturnValue(new Promise(() => undefined));
  chatController.excludeEliminationMessages = true;
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode(channel!)).toBe("off"));
});

test("keeps choices that are made during the sign-in to the chat, even if the page closes then", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  vi.spyOn(app.chat, "connect").mockReturnValue(new Promise(() => undefined));
  void chatController.register();
  chatController.excludeFactionMessages = true;
  void chatController.sendBirdNotificationsToggle(false);
  stopWaitingForHostResponses();
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-41207")).toBe("off"));
  expect(await prefs.getSendbirdNotificationsEnabled()).toBe(false);
});

test("resets choices that the chat service refuses", async () => {
  await failChatRequests("/users", "502");
  await chatController.sendBirdNotificationsToggle(true);
  expect([chatController.sendBirdNotificationsEnabled, await prefs.getSendbirdNotificationsEnabled()]).toEqual([
    false,
    false,
  ]);
  expect(toasts.map(({ text }) => text)).toEqual(["There was an error activating chat notifications!"]);
  await failChatRequests("/users", "");
  await chatController.sendBirdNotificationsToggle(true);
  expect(chatController.sendBirdNotificationsEnabled).toBe(true);

  await callControl("fault", { on: "chat/v3/users", answer: "error", code: 5, status: 400, times: 9 });
  chatController.excludeFactionMessages = true;
  expect(chatController.excludeFactionMessages).toBe(true);
  await vi.waitFor(() => expect(chatController.excludeFactionMessages).toBe(false));
  expect(await chatController.getDoNotDisturbSettings()).toBe(false);

  the("UserController").factionId = 0;
  chatController.excludeFactionMessages = true;
  expect([chatController.excludeFactionMessages, toasts.at(-1)!.text]).toEqual([
    false,
    expect.stringContaining("No faction found!"),
  ]);

  // Lets a message fail, and then sends it again from the toast.
  await callControl("fault", { on: "chat/v3/group", answer: "refuse" });
  expect(await chatController.sendMessage("faction-41207", "Target: Otter")).toBe(false);
  toasts.at(-1)!.action!.run();
  await vi.waitFor(async () => expect(await fetchChatPage("OdetteMarsh")).toContain("Target: Otter"));
});

test("delivers messages after an outage of the chat service, unless the player has left or switched them off", async () => {
  const passTenMinutes = () => {
    clock.step(600_000);
    taskTicker.runDueTasks();
  };
  const signInDuringOutage = async (failures: number) => {
    await the("UserController").removeUserAndSignOutOfServers();
    await callControl("fault", { on: "chat/v3/users", answer: "502", times: failures });
    await signIn(app.game.firstPlayerApiKey);
    await vi.waitFor(() => expect(chatController.isRetryingRegistration).toBe(true));
  };
  await chatController.sendBirdNotificationsToggle(true);
  await signInDuringOutage(2);
  await vi.waitFor(() => {
    passTenMinutes();
    expect(chatController.isRetryingRegistration).toBe(false);
  });
  await writeMessage("OdetteMarsh", "back again");
  await vi.waitFor(async () => expect(await getMessageTexts()).toEqual(["OdetteMarsh (faction): back again"]));

  const registerPushSpy = vi.spyOn(app.chat, "registerPushToken");
  await signInDuringOutage(1);
  await chatController.sendBirdNotificationsToggle(false);
  passTenMinutes();
  await waitForBackgroundWork();
  await signInDuringOutage(1);
  await the("UserController").removeUserAndSignOutOfServers();
  const connectSpy = vi.spyOn(app.chat, "connect");
  passTenMinutes();
  await waitForBackgroundWork();
  expect([registerPushSpy.mock.calls, connectSpy.mock.calls]).toEqual([[], []]);
});

test("never shows an unsent message to the next player", async () => {
  await chatController.register();
  await callControl("fault", { on: "chat/v3/group", answer: "refuse", seconds: 0.5 });
  const sentMessage = chatController.sendMessage("faction-41207", "Target: Otter");
  await waitForBackgroundWork();
  await signIn("KuvoLocalPlayer3");
  expect([await sentMessage, toasts]).toEqual([false, []]);
});

test("shares exclusions and quiet hours with the player's other devices", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  chatController.excludeFactionMessages = true;
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-41207")).toBe("off"));
  await app.chat.setChannelPushMode("faction-41207", "all");
  // Tries again as long as the first choice counts as unsent, because its response is still on the way.
  await vi.waitFor(async () => {
    await chatController.updateFactionAndCompanyPreferences();
    expect(chatController.excludeFactionMessages).toBe(false);
  });

  // Excludes the faction's chat, then moves the user to another faction, whose chat has to be excluded, too.
  chatController.excludeFactionMessages = true;
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-41207")).toBe("off"));
  await callControl("player", { player: "MaraQuill", faction: 9533 });
  await signIn(app.game.firstPlayerApiKey);
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-9533")).toBe("off"));
  chatController.excludeFactionMessages = false;
  // Waits for the choice to arrive, because the sign-out below would discard it.
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-9533")).toBe("all"));

  const timeZoneOptions = { timeZone: "Asia/Tokyo" } as Intl.ResolvedDateTimeFormatOptions;
  vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValue(timeZoneOptions);
  clock.step(Date.UTC(2030, 0, 1, 14) - clock.now());
  expect(await chatController.setDoNotDisturbSettings(true, "22:30", "07:05")).toBe(true);
  chatController.onSignInOrOut(0);
  expect(await chatController.getDoNotDisturbSettings()).toBe(true);
  expect([
    chatController.doNotDisturbEnabled,
    chatController.doNotDisturbStart,
    chatController.doNotDisturbEnd,
  ]).toEqual([true, "22:30", "07:05"]);
  timeZoneOptions.timeZone = "Europe/London";
  expect(await chatController.getDoNotDisturbSettings()).toBe(true);
  expect([chatController.doNotDisturbStart, chatController.doNotDisturbEnd]).toEqual(["13:30", "22:05"]);
  // Quiet hours that another app has stored, with a time zone name that this app doesn't know. They stay unchanged.
  const storedQuietHours = { isOn: true, startHour: 22, startMin: 30, endHour: 7, endMin: 5, timezone: "GMT+03:00" };
  vi.spyOn(app.chat, "getDoNotDisturb").mockResolvedValueOnce(storedQuietHours);
  expect(await chatController.getDoNotDisturbSettings()).toBe(true);
  expect([chatController.doNotDisturbStart, chatController.doNotDisturbEnd]).toEqual(["22:30", "07:05"]);
  await writeMessage("TobiasFenn", "at 23:00 there");
  clock.step(9 * 3_600_000);
  await writeMessage("TobiasFenn", "at 08:00 there");
  await vi.waitFor(async () => expect(await getMessageTexts()).toEqual(["TobiasFenn (faction): at 08:00 there"]));
});

test("keeps the last of several quick taps, and leaves the next player's chats unchanged", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  await chatController.updateFactionAndCompanyPreferences();
  const response = Promise.withResolvers<void>();
  const setChannelPush = vi.spyOn(app.chat, "setChannelPushMode").mockReturnValue(response.promise);
  chatController.excludeFactionMessages = true;
  await vi.waitFor(() => expect(setChannelPush).toHaveBeenCalled());
  chatController.excludeFactionMessages = false;
  response.reject(new Error("away"));
  await vi.waitFor(() => expect(toasts.at(-1)?.text).toContain("didn't take this"));
  expect(chatController.excludeFactionMessages).toBe(false);

  const delayedResponse = Promise.withResolvers<void>();
  setChannelPush.mockClear().mockReturnValue(delayedResponse.promise);
  chatController.excludeCompanyMessages = true;
  await vi.waitFor(() => expect(setChannelPush).toHaveBeenCalledOnce());
  chatController.excludeFactionMessages = true;
  await signIn("KuvoLocalPlayer5");
  delayedResponse.resolve();
  await chatController.register();
  expect(setChannelPush).toHaveBeenCalledOnce();
});

test("keeps several exclusions while the chat service still returns the old ones", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  await chatController.updateFactionAndCompanyPreferences();
  const response = Promise.withResolvers<void>();
  const setChannelPush = vi.spyOn(app.chat, "setChannelPushMode").mockReturnValueOnce(response.promise);
  chatController.excludeFactionMessages = true;
  chatController.excludeCompanyMessages = true;
  // Loads the exclusions again, as after a return to the app, before the chat service has received the choices.
  await chatController.updateFactionAndCompanyPreferences();
  expect([chatController.excludeFactionMessages, chatController.excludeCompanyMessages]).toEqual([true, true]);

  response.resolve();
  await chatController.register();
  await chatController.updateFactionAndCompanyPreferences();
  // Takes over the chat service's value for the faction, because the service never received the user's choice.
  expect([chatController.excludeFactionMessages, chatController.excludeCompanyMessages]).toEqual([false, true]);

  // Excludes the faction's chat, and expects that to last if the exclusions are loaded from the chat service before the
  // choice has reached the new faction's chat.
  chatController.excludeFactionMessages = true;
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-41207")).toBe("off"));
  const delayedResponse = Promise.withResolvers<void>();
  setChannelPush.mockReturnValueOnce(delayedResponse.promise);
  await callControl("player", { player: "MaraQuill", faction: 9533 });
  await signIn(app.game.firstPlayerApiKey);
  await vi.waitFor(() => expect(setChannelPush).toHaveBeenLastCalledWith("faction-9533", "off"));
  await chatController.updateFactionAndCompanyPreferences();
  expect(chatController.excludeFactionMessages).toBe(true);

  // Expects the next choice to wait until the exclusion has arrived, which could otherwise overwrite it.
  chatController.excludeFactionMessages = false;
  await waitForBackgroundWork();
  expect(setChannelPush).toHaveBeenLastCalledWith("faction-9533", "off");
  delayedResponse.resolve();
  await vi.waitFor(() => expect(setChannelPush).toHaveBeenLastCalledWith("faction-9533", "all"));
});

test("doesn't apply one player's exclusions to the next player's new faction", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  chatController.excludeFactionMessages = true;
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-41207")).toBe("off"));

  await signIn("KuvoLocalPlayer4");
  await chatController.register();
  await chatController.updateFactionAndCompanyPreferences();
  expect(chatController.excludeFactionMessages).toBe(false);
  await callControl("player", { player: "PietNovice", faction: 41207 });
  await signIn("KuvoLocalPlayer4");
  await vi.waitFor(async () => expect(await prefs.getLastKnownFaction()).toBe(41207));
  await waitForBackgroundWork();
  expect(await app.chat.getChannelPushMode("faction-41207")).not.toBe("off");

  // Expects the new player's own choice to apply to their next faction.
  chatController.excludeFactionMessages = true;
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-41207")).toBe("off"));
  await callControl("player", { player: "PietNovice", faction: 9533 });
  await signIn("KuvoLocalPlayer4");
  await vi.waitFor(async () => expect(await app.chat.getChannelPushMode("faction-9533")).toBe("off"));
});

test("keeps a session for seven days and for one player, and stores it only in the host's secret store", async () => {
  clock.step(6.9 * 86_400_000);
  await chatController.register();
  expect(await countSessions()).toBe(1);
  clock.step(0.2 * 86_400_000);
  await chatController.register();
  expect(await countSessions()).toBe(2);
  await chatController.sendBirdNotificationsToggle(true);
  const readStoredSession = async () =>
    JSON.parse((await getPrivateFileSecretStore(app.context).get("kuvo_sendbirdSessionToken")) ?? "null");
  const { session } = await readStoredSession();

  await signIn("KuvoLocalPlayer5");
  await the("UserController").whenPreviousPlayerSignedOut;
  await chatController.register();
  const newSession = await readStoredSession();
  expect([newSession.player, newSession.session === session]).toEqual([the("UserController").playerId, false]);
  await writeMessage("MaraQuill", "welcome");
  await vi.waitFor(async () => expect(await getMessageTexts()).toEqual(["MaraQuill (faction): welcome"]));

  const files = readdirSync(app.folder, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  const filesWithSecrets = files.filter(({ parentPath, name }) => {
    const text = readFileSync(join(parentPath, name), "latin1");
    return [newSession.session, session, app.game.chatToken].some((secret) => text.includes(secret));
  });
  expect(filesWithSecrets.map(({ name }) => name)).toEqual(["secrets.json"]);
  expect(JSON.stringify([logLines, app.config])).not.toMatch(
    new RegExp(`${newSession.session}|${session}|${app.game.chatToken}`),
  );

  await the("UserController").removeUserAndSignOutOfServers();
  expect([await readStoredSession(), await getShownMessages()]).toEqual([null, []]);
});

test("delivers messages to the browser's new push token, even without an open page", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  await app.push.deleteTokensOfAllBrowsers();
  await sendPushTokenToCloudAndChat((await app.push.getUserPushToken())!);
  await writeMessage("OdetteMarsh", "still there?");
  await vi.waitFor(async () => expect(await getMessageTexts()).toEqual(["OdetteMarsh (faction): still there?"]));
});

test("delivers messages after the player has got a new cloud user and push token", async () => {
  await chatController.sendBirdNotificationsToggle(true);
  const formerToken = await app.push.getUserPushToken();
  await app.cloud.signOut();
  await the("AuthRecovery").onAppResumed();
  await vi.waitFor(async () => expect(await app.push.getUserPushToken()).not.toBe(formerToken));
  await vi.waitFor(async () => {
    await writeMessage("OdetteMarsh", "still there?");
    expect(await getMessageTexts()).toContain("OdetteMarsh (faction): still there?");
  });
});
