import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Notification, NotificationResponse } from "../../src/platform/notifications.ts";
import { startBackground } from "../background.ts";
import { startDesktop } from "../desktop/testing.ts";
import { type TestPlatform, testPlatform } from "../testing.ts";

let device: TestPlatform;
beforeEach(async () => {
  device = await testPlatform();
});
afterEach(() => device.end());

const channel = { id: "Alerts", name: "Alerts", description: "old", sound: "alerts/keyboard.wav" };
const note = (id: number, more: Partial<Notification> = {}): Notification => ({
  purpose: "chat",
  id,
  title: `n${id}`,
  body: "",
  payload: "sendbird",
  channel,
  ...more,
});

test("a channel keeps its sound until it is deleted; a missing one is made", async () => {
  const { notifications } = device;
  await notifications.show(note(1));
  await notifications.createChannels([{ ...channel, description: "new", sound: false }]);
  expect(await notifications.channels()).toEqual([{ ...channel, description: "new" }]);
  await notifications.show(note(2, { channel: { ...channel, sound: true } }));
  expect((await notifications.shown())[1]!.channel.sound).toBe("alerts/keyboard.wav");

  // Nobody waits for the deletion; what is created after it stays.
  const deleted = notifications.deleteChannels();
  await notifications.createChannels([{ ...channel, sound: false }]);
  await deleted;
  expect(await notifications.channels()).toEqual([{ ...channel, sound: false }]);
});

test("a reply reaches the app once, with what the host knows of the notification", async () => {
  device.answer("webView.navigate", () => true);
  const responses: NotificationResponse[] = [];
  device.on("notification.response", (response) => responses.push(response));
  await device.notifications.show(note(66642));
  const reply = { purpose: "chat", id: 66642, actionId: "sb_reply_action", input: "hi" };
  await device.notifications.respond({ ...reply, payload: "forged" });
  await device.notifications.respond(reply);
  expect(responses).toEqual([{ ...reply, payload: "sendbird" }]);
  expect(await device.notifications.launchResponse()).toBeNull();
});

test("old ones can be cleared away, lasting ones only be cancelled", async () => {
  const { notifications } = device;
  const ids = async () => (await notifications.shown()).map(({ id }) => id);
  await notifications.show(note(1, { purpose: "flight", ongoing: true }));
  for (let id = 2; id < 110; id++) await notifications.show(note(id));
  expect(await ids()).toHaveLength(101);
  await notifications.dismiss("chat", 109);
  await notifications.dismiss("flight", 1);
  await notifications.respond({ purpose: "flight", id: 1 });
  await notifications.cancelShown();
  expect(await ids()).toEqual([1]);
  await notifications.cancel("flight", 1);
  expect(await ids()).toEqual([]);
});

test("with no page open the desktop shows it as plain text until it is taken back; a tap there opens the app", async () => {
  const desktop = await startDesktop(device.folder);
  try {
    const openApp = vi.fn();
    startBackground(device.context, device, openApp);
    await device.notifications.show(note(5, { title: "Énergie", body: "$(id) <b>5</b> & more" }));
    await device.notifications.show(note(6, { title: "" }));
    const shown = [
      { title: "Énergie", body: "$(id) &lt;b>5&lt;/b> &amp; more" },
      { title: "Zendra Kuvo", body: "" },
    ];
    await vi.waitFor(() => expect(desktop.notices).toEqual(shown));
    // Told again, it takes its own place; elsewhere the player has answered it.
    await device.notifications.show(note(7));
    await device.notifications.show(note(7));
    await vi.waitFor(() => expect(desktop.closed).toEqual(["n7"]));
    await device.notifications.dismiss("chat", 7);
    await vi.waitFor(() => expect(desktop.closed).toEqual(["n7", "n7"]));
    desktop.tap("Énergie");
    await vi.waitFor(() => expect(openApp).toHaveBeenCalledOnce());
    expect(await device.notifications.launchResponse()).toMatchObject({ purpose: "chat", id: 5, payload: "sendbird" });
    expect(await device.notifications.launchResponse()).toBeNull();
    // One that can be answered waits for that.
    await device.notifications.show(note(8, { title: "Ann", actions: [{ id: "r", title: "Reply", inputLabel: "?" }] }));
    await vi.waitFor(() => expect(desktop.notices.at(-1)).toMatchObject({ title: "Ann" }));
    desktop.tap("Ann");
    await vi.waitFor(() => expect(openApp).toHaveBeenCalledTimes(2));
    expect(await device.notifications.launchResponse()).toEqual({ purpose: "chat", id: 8, toAnswer: true });
    expect(await device.notifications.shown()).toMatchObject([{ id: 6 }, { id: 8 }]);
  } finally {
    await desktop.end();
  }
});

test("one that the tray has no more room for leaves the desktop, too", async () => {
  const desktop = await startDesktop(device.folder);
  try {
    startBackground(device.context, device, () => undefined);
    await device.notifications.show(note(1));
    await vi.waitFor(() => expect(desktop.notices).toHaveLength(1));
    for (let id = 2; id <= 101; id++) await device.notifications.show(note(id));
    await vi.waitFor(() => expect(desktop.closed).toEqual(["n1"]));
  } finally {
    await desktop.end();
  }
});
