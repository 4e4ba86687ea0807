/*
 * Runs the widget service end to end: simulated widget pages talk over WebSockets to the store of
 * a freshly created host, and refreshes fetch their values from a local game. The shared `app` and
 * `server` are rebuilt before each test, and a player is signed in before a page opens. A page's
 * first message makes the store record the widget, send back the stored values and start the
 * background updates. Much of this work isn't awaited by what triggers it, so the tests poll with
 * `vi.waitFor` and must see one step finish before the next relies on it. Long waits are simulated
 * by stepping `clock`.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { the } from "../../src/config/registry.ts";
import { ownProfileBasicToJson } from "../../src/models/profile/own_profile_basic.ts";
import { homeWidgetsFeature } from "../../src/pages/home_widgets/register.ts";
import type { MessageFromWidget, MessageToWidget } from "../../src/platform/home_widgets.ts";
import { ApiCallsV1 } from "../../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../../src/providers/api/api_error.ts";
import { BackgroundPrefs } from "../../src/services/background_prefs.ts";
import { prefs } from "../../src/services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../src/testing.ts";
import { clock } from "../../src/utils/clock.ts";
import { widgetBackgroundTaskDispatcher } from "../home_screen/background_refresh.ts";
import { fetchAndPersistWidgetData } from "../home_screen/refresh_widgets.ts";
import { getBackgroundWorkContext } from "./background_work.ts";
import { getSchedule } from "./schedule.ts";
import { getHomeWidgetStore, HomeWidgetStore } from "./widgets.ts";

const minute = 60_000;
let app: TestApp;
let server: WebSocketServer;

beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
  // Hands due background work to the widget dispatcher. The first test depends on this: it only
  // steps the clock and then expects a refresh.
  getBackgroundWorkContext(app.context).runDueTaskInHost = widgetBackgroundTaskDispatcher;
  // Port 0 lets the system pick a free port, which `openWidget` reads back from the server's
  // address.
  server = new WebSocketServer({ port: 0 });
  server.on("connection", (socket) => getHomeWidgetStore(app.context).acceptSocket(socket));
  await signIn(app.game.firstPlayerApiKey);
});
afterEach(async () => {
  vi.restoreAllMocks();
  // Closing the server only stops new connections, so pages that a test left open have to be
  // disconnected one by one.
  for (const socket of server.clients) socket.terminate();
  server.close();
  await app.end();
});

async function signIn(userApiKey: string) {
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true });
  // `setUserDetails` returns before the details are stored. Without this wait, a refresh could
  // start while the background code can't read the key yet.
  await vi.waitFor(async () => expect(await BackgroundPrefs.getOwnDetails()).toContain(userApiKey));
}

/** Simulates a web page that shows the widget. */
async function openWidget(firstMessage: MessageFromWidget) {
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const page = {
    lastUpdate: null as MessageToWidget | null,
    close: () => socket.terminate(),
    sendMessage: (message: MessageFromWidget) => socket.send(JSON.stringify(message)),
  };
  socket.on("message", (data) => {
    // The host's heartbeat is the text "null", which parses to null. The fallback then keeps the
    // last real update instead of erasing it.
    page.lastUpdate = JSON.parse(String(data)) ?? page.lastUpdate;
  });
  // `send` throws while the socket is still connecting. The returned page may not have an update
  // yet, so callers wait for `lastUpdate`.
  await once(socket, "open");
  page.sendMessage(firstMessage);
  return page;
}
/**
 * `opened: true` means that the user has just opened the widget, which places it even if it was
 * removed before. Tests override it with false to simulate a mere page load.
 */
const mainWidgetMessage = { widget: "HomeWidgetZendraKuvo", opened: true } as const;
const updatedValues = { main_layout_visibility: true, reloading: false };
const readScheduledTasks = async () =>
  (await getSchedule(app.context).getWaitingEntriesOfKind("task")).map(({ name }) => name).sort();

test("updates a widget until it is removed, even while none is open", async () => {
  const getWidgetInfo = vi.spyOn(ApiCallsV1, "getAppWidgetInfo");
  const page = await openWidget(mainWidgetMessage);
  await vi.waitFor(() => expect(page.lastUpdate?.values).toMatchObject(updatedValues));
  await vi.waitFor(async () => expect(await readScheduledTasks()).toHaveLength(5));
  page.close();
  // Makes five rounds. Each steps the clock by 181,000 ms, so the total is 15 minutes and 5
  // seconds; `passedMinutes` only counts the rounds.
  for (let passedMinutes = 3; passedMinutes <= 15; passedMinutes += 3) {
    // Waits for a refresh in progress. `true` prevents another one so soon after it.
    await fetchAndPersistWidgetData(true);
    // Taken after the wait above, so that a refresh that was already running can't be mistaken for
    // the one that the clock step causes.
    const callsAndUpdateTime = [getWidgetInfo.mock.calls.length, await app.widgets.readValue("last_updated")];
    clock.step(3 * minute + 1000);
    await vi.waitFor(async () => expect(await app.widgets.readValue("last_updated")).not.toBe(callsAndUpdateTime[1]));
    expect(getWidgetInfo.mock.calls.length).toBe(Number(callsAndUpdateTime[0]) + 1);
  }
  // Stores 0 as the last-seen time. The widget then no longer counts as placed, although its page
  // was open less than a day ago.
  await app.widgets.markWidgetAsRemoved("HomeWidgetZendraKuvo");
  await vi.waitFor(async () => expect(await readScheduledTasks()).toEqual([]));
});

test("sends one request when several tasks are due after the computer has slept", async () => {
  await openWidget(mainWidgetMessage);
  await vi.waitFor(async () => expect(await readScheduledTasks()).toHaveLength(5));
  await fetchAndPersistWidgetData(true);
  // Spies only now, so that the requests made while the widget was being set up don't count.
  const getWidgetInfo = vi.spyOn(ApiCallsV1, "getAppWidgetInfo");
  clock.step(60 * minute);
  // Runs three tasks one after another, as if each had become due during the sleep. The first
  // refresh has to make the others skip their request.
  for (const taskSuffix of ["", "_3", "_6"]) await widgetBackgroundTaskDispatcher(`wm_backgroundUpdate${taskSuffix}`);
  expect(getWidgetInfo).toHaveBeenCalledTimes(1);
});

test("stops updating a widget that was closed for a day, and continues when it opens again", async () => {
  const page = await openWidget(mainWidgetMessage);
  await vi.waitFor(async () => expect(await readScheduledTasks()).toHaveLength(5));
  // 1500 minutes are 25 hours, more than the one-day limit. The widget still counts because its
  // socket is open, whatever its last-seen time.
  clock.step(1500 * minute);
  expect(await app.widgets.getRecentlyOpenWidgets()).toEqual(["HomeWidgetZendraKuvo"]);
  page.close();
  // Closing records the current clock time as last seen. The clock may only move after the host
  // has noticed the close, or the next 25 hours wouldn't count as time closed.
  await vi.waitFor(() => expect(server.clients.size).toBe(0));
  clock.step(1500 * minute);
  await vi.waitFor(async () => expect(await readScheduledTasks()).toEqual([]));
  // A page load is enough here, as the stored time is merely old. Only a stored 0, which marks a
  // removal, needs `opened: true`.
  const reopenedWidget = await openWidget({ ...mainWidgetMessage, opened: false });
  await vi.waitFor(() => expect(reopenedWidget.lastUpdate?.isPlaced).toBe(true));
  expect(await app.widgets.getRecentlyOpenWidgets()).toEqual(["HomeWidgetZendraKuvo"]);
});

test("refreshes once after repeated taps on the reload link, and ignores other links", async () => {
  const page = await openWidget(mainWidgetMessage);
  await vi.waitFor(async () => expect(await readScheduledTasks()).toHaveLength(5));
  await vi.waitFor(() => expect(page.lastUpdate?.values).toMatchObject(updatedValues));
  const getWidgetInfo = vi.spyOn(ApiCallsV1, "getAppWidgetInfo");
  page.sendMessage({ link: "kuvoWidget://life:box:clicked" });
  page.sendMessage({ link: "kuvoWidget://reload_clicked" });
  page.sendMessage({ link: "kuvoWidget://reload_clicked" });
  // `reloading` is already false before the taps, so the next wait alone could pass before the
  // refresh has even begun.
  await vi.waitFor(() => expect(getWidgetInfo).toHaveBeenCalled());
  await vi.waitFor(() => expect(page.lastUpdate?.values.reloading).toBe(false));
  expect(getWidgetInfo).toHaveBeenCalledTimes(1);
});

test("keeps a widget on the home screen when the user changes to another game", async () => {
  await openWidget(mainWidgetMessage);
  await vi.waitFor(async () => expect(await app.widgets.getRecentlyOpenWidgets()).toHaveLength(1));
  // Only `folder` differs, so this store has its own values but shares the file of placed widgets
  // through `sharedFolder`. It has no open sockets; the widget counts because it was seen within
  // the last day.
  const storeOfOtherGame = new HomeWidgetStore({ ...app.context, folder: join(app.context.folder, "other") });
  expect(await storeOfOtherGame.getRecentlyOpenWidgets()).toEqual(["HomeWidgetZendraKuvo"]);
});

test("doesn't bring back a removed widget when its page reloads", async () => {
  const page = await openWidget(mainWidgetMessage);
  await vi.waitFor(() => expect(page.lastUpdate?.isPlaced).toBe(true));
  await app.widgets.markWidgetAsRemoved("HomeWidgetZendraKuvo");
  await vi.waitFor(() => expect(page.lastUpdate?.isPlaced).toBe(false));
  page.close();
  // The stored time is 0 and `opened` is false, so the store leaves the 0 in place and reports
  // `isPlaced: false`.
  const reloadedWidget = await openWidget({ ...mainWidgetMessage, opened: false });
  await vi.waitFor(() => expect(reloadedWidget.lastUpdate?.isPlaced).toBe(false));
  reloadedWidget.sendMessage(mainWidgetMessage);
  await vi.waitFor(() => expect(reloadedWidget.lastUpdate?.isPlaced).toBe(true));
});

test("shows the current player's values, and drops late ones of the former player", async () => {
  const page = await openWidget(mainWidgetMessage);
  const getShownValues = () => page.lastUpdate?.values ?? {};
  await vi.waitFor(() => expect(getShownValues()).toMatchObject(updatedValues));
  const { player, money } = getShownValues();
  await signIn("KuvoLocalPlayer4");
  await vi.waitFor(() => expect(getShownValues().player).not.toBe(player));
  // Checked without waiting: once the new player's name shows, the former player's money must
  // already be gone, even if the refresh hasn't finished.
  expect(getShownValues().money).not.toBe(money);
  await vi.waitFor(() => expect(getShownValues()).toMatchObject(updatedValues));
  expect(getShownValues().money).not.toBe(money);

  const replyAllowed = Promise.withResolvers<void>();
  // Keeps the real method before the spy replaces it; calling it through `ApiCallsV1` inside the
  // mock would call the mock again.
  const originalMethod = ApiCallsV1.getAppWidgetInfo;
  const getWidgetInfo = vi.spyOn(ApiCallsV1, "getAppWidgetInfo").mockImplementation(async (key) => {
    const reply = await originalMethod(key);
    // Holds back a reply that has already been fetched, so that it reaches the host only after the
    // player has signed out.
    await replyAllowed.promise;
    return reply;
  });
  page.sendMessage({ link: "kuvoWidget://reload_clicked" });
  await vi.waitFor(() => expect(getWidgetInfo).toHaveBeenCalled());
  await the("UserController").removeUserAndSignOutOfServers();
  const signedOutValues = { error_message: "No API key found!", main_layout_visibility: false, reloading: false };
  await vi.waitFor(() => expect(getShownValues()).toMatchObject(signedOutValues));
  replyAllowed.resolve();
  await getWidgetInfo.mock.results[0]!.value;
  // Serves as a marker. Each save sends all stored values to the page, so once `darkMode` shows,
  // any money stored before it would show too.
  await app.widgets.saveValues({ darkMode: true });
  await vi.waitFor(() => expect(getShownValues()).toMatchObject({ ...signedOutValues, darkMode: true }));
  expect(getShownValues().money).toBeUndefined();
});

test("tries another API key of the same player at once", async () => {
  await the("SettingsProvider").whenLoaded;
  await homeWidgetsFeature.onAppStarted!();
  const page = await openWidget(mainWidgetMessage);
  await vi.waitFor(() => expect(page.lastUpdate?.values).toMatchObject(updatedValues));
  const getWidgetInfo = vi.spyOn(ApiCallsV1, "getAppWidgetInfo");
  const user = the("UserController");
  // Keeps the profile and replaces only the key, so this isn't a change of player. The clock
  // stands still, so the request must come from the new key and not from a due task.
  user.setUserDetails({ ...user.basic!, userApiKey: "KuvoLocalPlayer4" });
  await vi.waitFor(() => expect(getWidgetInfo).toHaveBeenCalledWith("KuvoLocalPlayer4"));
});

test("stops after two rejections of the API key in a row until the user taps the reload link", async () => {
  const page = await openWidget(mainWidgetMessage);
  await vi.waitFor(() => expect(page.lastUpdate?.values).toMatchObject(updatedValues));
  // Gets a genuine rejection from the local game, to replay it once while the stored key is still
  // valid. Later calls reach the real method again.
  const wrongRejection = await ApiCallsV1.getAppWidgetInfo("DeletedKey");
  vi.spyOn(ApiCallsV1, "getAppWidgetInfo").mockResolvedValueOnce(wrongRejection);
  await fetchAndPersistWidgetData();
  expect(page.lastUpdate?.values).toMatchObject(updatedValues);
  // Writes the preferences directly instead of calling `setUserDetails`, so the user controller
  // keeps its working key.
  await prefs.setOwnDetails(ownProfileBasicToJson({ ...the("UserController").basic!, userApiKey: "DeletedKey" }));
  // Spying again returns the existing spy, so its earlier calls have to be cleared for the counts
  // below.
  const getWidgetInfo = vi.spyOn(ApiCallsV1, "getAppWidgetInfo").mockClear();
  await fetchAndPersistWidgetData();
  await vi.waitFor(() => expect(page.lastUpdate?.values.error_message).toBe("API error: incorrect Key"));
  clock.step(15 * minute);
  await widgetBackgroundTaskDispatcher("wm_backgroundUpdate");
  // The total includes the refresh, the 15 minutes and the dispatched task, so nothing was sent
  // after the second rejection. The tap then raises it from 2 to 4.
  expect(getWidgetInfo).toHaveBeenCalledTimes(2);
  page.sendMessage({ link: "kuvoWidget://reload_clicked" });
  await vi.waitFor(() => expect(getWidgetInfo).toHaveBeenCalledTimes(4));
});

test("explains the first installed widget once, at the next start", async () => {
  await the("SettingsProvider").whenLoaded;
  const showDialog = vi.fn().mockResolvedValue(undefined);
  registerMock("Navigation", { openDialog: showDialog });
  const start = () => homeWidgetsFeature.onAppStarted!();
  await start();
  expect(showDialog).not.toHaveBeenCalled();
  // The user opens the widget's web page, but doesn't install it on the home screen.
  const widget = await openWidget(mainWidgetMessage);
  await vi.waitFor(async () => expect(await app.widgets.getRecentlyOpenWidgets()).toHaveLength(1));
  widget.close();
  // An open page alone makes `isAnyWidgetInstalledOrOpen` true. After the close it is false,
  // although the widget was seen recently, as no widget has reported an installation.
  await vi.waitFor(() => expect(server.clients.size).toBe(0));
  await start();
  expect(showDialog).not.toHaveBeenCalled();
  await openWidget({ ...mainWidgetMessage, isInstalled: true });
  await vi.waitFor(async () => expect(await app.widgets.isAnyWidgetInstalledOrOpen()).toBe(true));
  await start();
  // The next start may only run once this is stored, or it could show the dialog again.
  await vi.waitFor(async () => expect(await prefs.getAppwidgetExplanationShown()).toBe(true));
  await start();
  // Compares the full list of calls, so four starts must have led to exactly one dialog.
  expect(showDialog.mock.calls).toEqual([["AppwidgetExplanationDialog", {}]]);
});
