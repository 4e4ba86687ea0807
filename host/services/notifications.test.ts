/*
 * Checks which notifications and channels the host keeps, which ones it drops for lack of room and
 * how it passes on taps. Each test gets its own platform. The last two also start a test desktop
 * on the same folder, together with the background work, and compare what appears and closes there
 * with what the host has stored. Desktop effects arrive later than the calls that cause them, so
 * they are polled with `vi.waitFor`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Notification, NotificationResponse } from "../../src/platform/notifications.ts";
import { startBackgroundWork } from "../background.ts";
import { startTestDesktop } from "../desktop/testing.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

let device: TestPlatform;
beforeEach(async () => {
  device = await createTestPlatform();
});
afterEach(() => device.end());

const alertChannel = { id: "Alerts", name: "Alerts", description: "old", sound: "alerts/keyboard.wav" };
/**
 * The title is derived from the id, "n7" for 7, so that tests can recognize a notification on the
 * desktop. `more` comes last and overrides any default.
 */
const createNotification = (id: number, more: Partial<Notification> = {}): Notification => ({
  purpose: "chat",
  id,
  title: `n${id}`,
  body: "",
  payload: "sendbird",
  channel: alertChannel,
  ...more,
});

test("keeps a channel's sound until the channel is deleted, and creates missing channels", async () => {
  const { notifications } = device;
  await notifications.show(createNotification(1));
  // Creating an existing channel again changes its description, but the sound from the first
  // `show` stays.
  await notifications.createChannels([{ ...alertChannel, description: "new", sound: false }]);
  expect(await notifications.getChannels()).toEqual([{ ...alertChannel, description: "new" }]);
  // The notification brings its own channel object with another sound, yet the stored channel
  // decides.
  await notifications.show(createNotification(2, { channel: { ...alertChannel, sound: true } }));
  expect((await notifications.getShownNotifications())[1]!.channel.sound).toBe("alerts/keyboard.wav");

  // The deletion isn't awaited. A channel that is created afterwards stays.
  const deletion = notifications.deleteAllChannels();
  // Called while the deletion is still pending. The new sound is accepted only because the old
  // channel is gone by then, and the channel must not fall victim to the deletion itself.
  await notifications.createChannels([{ ...alertChannel, sound: false }]);
  await deletion;
  expect(await notifications.getChannels()).toEqual([{ ...alertChannel, sound: false }]);
});

test("passes on a tapped action once, with the payload that the host has stored", async () => {
  device.setRequestHandler("webView.navigate", () => true);
  const responses: NotificationResponse[] = [];
  device.on("notification.response", (response) => responses.push(response));
  await device.notifications.show(createNotification(66642));
  const response = { purpose: "chat", id: 66642, actionId: "sb_reply_action" };
  // The payload given here must be replaced with the stored one, "sendbird".
  await device.notifications.emitResponse({ ...response, payload: "forged" });
  // The same tap a second time must not reach the listener, so `responses` keeps a single entry.
  await device.notifications.emitResponse(response);
  expect(responses).toEqual([{ ...response, payload: "sendbird" }]);
  // A response that a listener has received isn't kept for the next launch.
  expect(await device.notifications.takeLaunchResponse()).toBeNull();
});

test("removes normal notifications, but ongoing ones only when they are cancelled", async () => {
  const { notifications } = device;
  const getShownIds = async () => (await notifications.getShownNotifications()).map(({ id }) => id);
  await notifications.show(createNotification(1, { purpose: "flight", ongoing: true }));
  // Adds 108 normal notifications to the ongoing one. Of these 109, 101 stay: the ongoing one,
  // although it is the oldest, and 100 normal ones.
  for (let id = 2; id < 110; id++) await notifications.show(createNotification(id));
  expect(await getShownIds()).toHaveLength(101);
  await notifications.dismissIfDismissible("chat", 109);
  // None of the next three calls may remove the ongoing notification. Only `cancel` does.
  await notifications.dismissIfDismissible("flight", 1);
  await notifications.removeOpened("flight", 1);
  await notifications.cancelShownExceptOngoing();
  expect(await getShownIds()).toEqual([1]);
  await notifications.cancel("flight", 1);
  expect(await getShownIds()).toEqual([]);
});

test("keeps alerts and quiet chats when another chat brings more messages than there is room for", async () => {
  const { notifications } = device;
  await notifications.show(
    createNotification(1, { purpose: "alert", channel: { ...alertChannel, id: "Alerts stocks" } }),
  );
  await notifications.show(createNotification(2, { payload: "a friend" }));
  for (let id = 3; id <= 125; id++) await notifications.show(createNotification(id, { payload: "the faction" }));
  const shownIds = (await notifications.getShownNotifications()).map(({ id }) => id);
  // The 101 are the alert, the friend's message and the 99 messages from 27 to 125. Messages 3 to
  // 26 had to go, the oldest of the busy chat, although 1 and 2 are older still.
  expect([shownIds.slice(0, 3), shownIds.length]).toEqual([[1, 2, 27], 101]);
});

test("shows plain text on the desktop while no client is open, and opens the app after a tap", async () => {
  const desktop = await startTestDesktop(device.folder);
  try {
    const openApp = vi.fn();
    startBackgroundWork(device.context, device, openApp);
    await device.notifications.show(createNotification(5, { title: "Énergie", body: "$(id) <b>5</b> & more" }));
    await device.notifications.show(createNotification(6, { title: "" }));
    // `<` and `&` are escaped so that the desktop shows them as text, while `$(id)` must arrive
    // unchanged and not be run as a command. An empty title gets a fallback.
    const shownNotifications = [
      { title: "Énergie", body: "$(id) &lt;b>5&lt;/b> &amp; more" },
      { title: "Zendra Kuvo", body: "" },
    ];
    await vi.waitFor(() => expect(desktop.notifications).toEqual(shownNotifications));
    // When shown again, a notification replaces its old version on the desktop. When handled on another device, it is
    // closed there.
    await device.notifications.show(createNotification(7));
    await device.notifications.show(createNotification(7));
    // The first "n7" is the old version that the second `show` replaced. The dismissal below adds
    // the other.
    await vi.waitFor(() => expect(desktop.closedTitles).toEqual(["n7"]));
    await device.notifications.dismissIfDismissible("chat", 7);
    await vi.waitFor(() => expect(desktop.closedTitles).toEqual(["n7", "n7"]));
    desktop.tapNotification("Énergie");
    await vi.waitFor(() => expect(openApp).toHaveBeenCalledOnce());
    expect(await device.notifications.takeLaunchResponse()).toMatchObject({
      purpose: "chat",
      id: 5,
      payload: "sendbird",
    });
    // Taking the response also clears it, so one tap can't open its page twice.
    expect(await device.notifications.takeLaunchResponse()).toBeNull();
    // The tapped notification stays until the client has opened its page, one that takes a reply until the user has
    // replied.
    await device.notifications.show(
      createNotification(8, { title: "Ann", actions: [{ id: "r", title: "Reply", inputLabel: "?" }] }),
    );
    await vi.waitFor(() => expect(desktop.notifications.at(-1)).toMatchObject({ title: "Ann" }));
    desktop.tapNotification("Ann");
    await vi.waitFor(() => expect(openApp).toHaveBeenCalledTimes(2));
    // The notification has an action with an `inputLabel`, so a tap on it counts as the wish to
    // reply.
    expect(await device.notifications.takeLaunchResponse()).toEqual({ purpose: "chat", id: 8, wantsToReply: true });
    // 5 and 8 are still there although they were tapped. Only 7, which was dismissed, is missing.
    expect(await device.notifications.getShownNotifications()).toMatchObject([{ id: 5 }, { id: 6 }, { id: 8 }]);
  } finally {
    await desktop.end();
  }
});

test("closes a desktop notification when the tray has no more room for it", async () => {
  const desktop = await startTestDesktop(device.folder);
  try {
    startBackgroundWork(device.context, device, () => undefined);
    await device.notifications.show(createNotification(1));
    // Makes sure that the first notification is on the desktop before the others push it out, as
    // otherwise there might be nothing to close.
    await vi.waitFor(() => expect(desktop.notifications).toHaveLength(1));
    // Brings the total to 101, one more than there is room for, so just the oldest is closed.
    for (let id = 2; id <= 101; id++) await device.notifications.show(createNotification(id));
    await vi.waitFor(() => expect(desktop.closedTitles).toEqual(["n1"]));
  } finally {
    await desktop.end();
  }
});
