/*
 * Checks the settings provider against a simulated platform, from stored text to field values and
 * back. A new platform and provider are built before each test; most tests put raw values in the
 * platform's store, load them, then compare the fields with what the store holds. Setters are
 * tested the other way round, by reading the store after a change. Some state outlives a test,
 * such as `currentRunInfo`, the instance registry and the static fields of `WebviewConfig`, so
 * tests that depend on it set or reset it themselves.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerAndInitInstance } from "../config/registry.ts";
import type { SettingValue } from "../platform/stores.ts";
import { WebviewConfig } from "../services/webview_config.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { redirectLogTo } from "../utils/log.ts";
import { SettingsProvider } from "./settings_provider.ts";

let platform: TestPlatform;
let settings: SettingsProvider;
let removeLogListener: () => void;
beforeEach(async () => {
  // Redirected before the platform is created, so that messages logged while it starts are dropped
  // as well.
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  settings = new SettingsProvider();
});
afterEach(async () => {
  // This flag belongs to the module, not to the provider. Left on, it would let a later check for
  // `true` pass without the setting being applied.
  currentRunInfo.debugMessagesEnabled = false;
  await platform.end();
  removeLogListener();
});

const getStoredValue = (key: string) => platform.settings.get(key);
/**
 * Writes the raw values one after another, then loads. Keys that aren't named keep what the store
 * already holds, which matters when a test calls this twice.
 */
async function loadSettings(values: Record<string, SettingValue>) {
  for (const [key, value] of Object.entries(values)) await platform.settings.put(key, value);
  await settings.loadPreferences();
}

test("loads all stored values, and notifies observers once and only of fields that they read", async () => {
  const observedValues: unknown[] = [];
  // `autorun` runs once at once, which records the start values `[true, 100]`. If the load
  // assigned its fields one by one outside a batch, an extra entry such as `[false, 100]` would
  // appear.
  const stop = autorun(() => observedValues.push([settings.highlightChat, settings.androidBrowserTextZoom]));
  await loadSettings({ kuvo_highlightChat: false, kuvo_androidBrowserTextZoom: 120, kuvo_debugMessages: true });
  // The observer doesn't read this field, so changing it must not add a third entry.
  settings.changeLoadBarBrowser(false);
  stop();
  expect(observedValues).toEqual([
    [true, 100],
    [false, 120],
  ]);
  expect(currentRunInfo.debugMessagesEnabled).toBe(true);
});

// Field, key, setter, then pairs of stored text and loaded value. The last pair also tests the setter.
test.each([
  [
    "currentBrowser",
    "kuvo_defaultBrowser",
    "changeBrowser",
    [
      ["App", "app"],
      ["external", "external"],
    ],
  ],
  [
    "currentTimeFormat",
    "kuvo_defaultTimeFormat",
    "changeTimeFormat",
    [
      ["24", "h24"],
      ["x", "h24"],
      ["12", "h12"],
    ],
  ],
  [
    "currentTimeZone",
    "kuvo_defaultTimeZone",
    "changeTimeZone",
    [
      ["x", "localTime"],
      ["zendra", "zendraTime"],
    ],
  ],
  [
    "browserRefreshMethod",
    "kuvo_browserRefreshMethod",
    "changeBrowserRefreshMethod",
    [
      ["x", "both"],
      ["icon", "icon"],
    ],
  ],
  [
    "travelTicket",
    "kuvo_travelTicket",
    "changeTravelTicket",
    [
      ["x", "private"],
      ["wlt", "wlt"],
    ],
  ],
  [
    "naturalNerveBarSource",
    "kuvo_naturalNerveBarSource",
    null,
    [
      ["", "off"],
      ["ovik", "ovik"],
      ["zendrastats", "zendraStats"],
    ],
  ],
  [
    "appBarTop",
    "kuvo_AppBarPosition",
    "changeAppBarTop",
    [
      ["top", true],
      ["TOP", false],
      ["bottom", false],
    ],
  ],
] as const)("converts %s between its stored text and its value", async (field, key, setter, texts) => {
  // The same provider loads all the texts in turn, so each load must also replace the previous
  // result: for the time format, "24", "x" and "12" give "h24", "h24" and "h12".
  for (const [text, value] of texts) {
    await loadSettings({ [key]: text });
    expect(settings[field]).toBe(value);
  }
  // Without this, the text from the last load would still be stored, and the final check would
  // pass even if the setter stored nothing.
  await platform.settings.remove(key);
  const [text, value] = texts.at(-1)!;
  // `Object.assign` assigns normally instead of defining a property, so it runs the accessor's
  // setter when there is no method to call.
  if (setter) (settings[setter] as (value: unknown) => void)(value);
  else Object.assign(settings, { [field]: value });
  expect([settings[field], await getStoredValue(key)]).toEqual([value, text]);
});

test("keeps the start value of an unreadable setting and loads the rest", async () => {
  await loadSettings({
    kuvo_fullLockedTabsNavigationExceptions: "not JSON",
    kuvo_kFriendlyFactions: '[{"name":"A","id":1},{"name":2},{"name":"B","id":2}]',
    kuvo_joblessWarningEnabled: false,
  });
  expect(settings.lockedTabsNavigationExceptions).toEqual([]);
  // The second entry has a number as its name, so it alone is dropped. The entries around it keep
  // their order.
  expect(settings.friendlyFactions.map(({ name }) => name)).toEqual(["A", "B"]);
  expect(settings.joblessWarningEnabled).toBe(false);
});

test("limits the number of lines from a backup to what the dashboard can draw", async () => {
  // One value lies far above the range and the other below it, so both ends are tested: 1e15
  // becomes 100, and -7 becomes 3.
  await loadSettings({ kuvo_eventsShowNumber: 1e15, kuvo_messagesShowNumber: -7 });
  expect([settings.eventsShowNumber, settings.messagesShowNumber]).toEqual([100, 3]);
});

test("keeps a value that the player sets during the load", async () => {
  // The stored value is the opposite of the one set during the load. A load that assigned its
  // results at the end would turn the field back to `true`.
  await platform.settings.put("kuvo_highlightChat", true);
  // Changes the setting during the last step of the load, which queries the device.
  platform.hostComputer.getSimulatedPhone = async () => {
    settings.changeHighlightChat(false);
    return { apiLevel: 34, brand: "", model: "", buildId: "" };
  };
  await settings.loadPreferences();
  expect(settings.highlightChat).toBe(false);
});

test("adds to a stored list that isn't loaded yet, and saves its unreadable entries in a file", async () => {
  await platform.settings.put("kuvo_showCases", ["old"]);
  await platform.settings.put("kuvo_fullLockedTabsNavigationExceptions", '[["a","b"],["broken",1]]');
  // Nothing has been loaded, so this call starts the load itself and the next one waits for the
  // same load. Applied to the start value instead, the change would store `["new"]` and lose
  // "old".
  settings.addShowCase("new");
  settings.addLockedTabNavigationException("c", "d");
  await vi.waitFor(async () => expect(await getStoredValue("kuvo_showCases")).toEqual(["old", "new"]));
  expect(await getStoredValue("kuvo_fullLockedTabsNavigationExceptions")).toBe('[["a","b"],["c","d"]]');
  const unreadableFile = await platform.files.read("documents", "backup/tab_lock_exceptions_unreadable.txt");
  expect(new TextDecoder().decode(unreadableFile!)).toBe('["broken",1]');
});

test("stores whole lists and loads them after a restart", async () => {
  // Loading first makes the add and remove methods below apply at once. Otherwise they would wait
  // for a load, and the checks could read the store too early.
  await loadSettings({ kuvo_fullLockedTabsNavigationExceptions: "[]" });
  settings.setFriendlyFactions([
    { name: "A", id: 7 },
    { name: "No id", id: null },
  ]);
  settings.addShowCase("bars");
  settings.addShowCase("tabs");
  settings.addLockedTabNavigationException("a", "b");
  settings.addLockedTabNavigationException("c", "d");
  // Index 0 is the pair "a" and "b", so only "c" and "d" remain for the reloaded provider.
  settings.removeLockedTabNavigationException(0);
  expect(await getStoredValue("kuvo_kFriendlyFactions")).toBe('[{"name":"A","id":7},{"name":"No id","id":null}]');

  // A second provider on the same store stands for a restart: it shares no fields with the first,
  // so its values can only come from what was stored.
  const reloadedSettings = new SettingsProvider();
  await reloadedSettings.loadPreferences();
  expect(reloadedSettings.friendlyFactions).toEqual(settings.friendlyFactions);
  expect([reloadedSettings.showCases, reloadedSettings.lockedTabsNavigationExceptions]).toEqual([
    ["bars", "tabs"],
    [["c", "d"]],
  ]);
  reloadedSettings.clearShowCases();
  expect(await getStoredValue("kuvo_showCases")).toEqual([]);
});

test("hides the second divider only for players who never arranged the drawer", async () => {
  // With an empty store, the order and the hidden list have 0 entries together, so the load hides
  // "divider2" and stores that. Below, the stored order has 2 entries, so the empty hidden list is
  // kept.
  await loadSettings({});
  expect([settings.drawerSectionHidden, await getStoredValue("kuvo_drawerSectionHidden")]).toEqual([
    ["divider2"],
    "divider2",
  ]);
  await loadSettings({ kuvo_drawerSectionOrder: "loot,profile", kuvo_drawerSectionHidden: "" });
  expect([settings.drawerSectionHidden, await getStoredValue("kuvo_drawerSectionHidden")]).toEqual([[], ""]);
});

test("runs the side effects of setters", async () => {
  settings.changeOCrimeDisregarded(5);
  settings.changeOCrimesEnabled(true);
  expect(settings.oCrimeDisregarded).toBe(5);
  // Switching on left the 5 alone. Switching off must reset it to 0 both in memory and in the
  // store.
  settings.changeOCrimesEnabled(false);
  expect([settings.oCrimeDisregarded, await getStoredValue("kuvo_OCrimeDisregarded")]).toEqual([0, 0]);

  await platform.settings.put("kuvo_webViewSessionCookie", "secret");
  settings.restoreSessionCookie = true;
  expect(await getStoredValue("kuvo_webViewSessionCookie")).toBe("secret");
  settings.restoreSessionCookie = false;
  expect([
    await getStoredValue("kuvo_webViewSessionCookie"),
    await getStoredValue("kuvo_restoreSessionCookie"),
  ]).toEqual(["", false]);

  // The setter returns no promise, so the test waits for the stored maximum. The start is cut from
  // 10.9 to 10, and the end is limited from 125 to 110.
  settings.travelEnergyRangeWarningThreshold = { start: 10.9, end: 125 };
  await vi.waitFor(async () => expect(await getStoredValue("travelEnergyRangeWarningThresholdMax")).toBe(110));
  expect(await getStoredValue("travelEnergyRangeWarningThresholdMin")).toBe(10);

  settings.debugMessages = true;
  expect(currentRunInfo.debugMessagesEnabled).toBe(true);
});

test("never stores settings from remote configuration", async () => {
  settings.ovikUploadEnabledRemoteConfig = false;
  settings.reviveUhcPrice = "free";
  expect([settings.ovikUploadEnabledRemoteConfig, await platform.settings.getAll()]).toEqual([false, []]);
  // A new provider begins with the default text again, as changed remote values live only in the
  // instance.
  expect(new SettingsProvider().reviveUhcPrice).toBe("1.8 million or 2 Xanax each");
});

test("keeps a new value on screen if it can't be stored", async () => {
  vi.spyOn(platform.settings, "put").mockRejectedValue(new Error("no disk"));
  settings.changeHighlightChat(false);
  // Lets the rejected write settle before the check, so that a rollback on failure would show.
  await Promise.resolve();
  expect(settings.highlightChat).toBe(false);
});

test("delivers back requests to all current listeners, after the call that sends them", async () => {
  const receivedRequests: string[] = [];
  settings.goBackRequests.listen(() => {
    receivedRequests.push("first");
    throw new Error("broken page");
  });
  const stop = settings.goBackRequests.listen(() => receivedRequests.push("gone"));
  settings.goBackRequests.listen(() => receivedRequests.push("second"));
  settings.goBackRequests.emitInMicrotask(true);
  settings.goBackRequests.listen(() => receivedRequests.push("late"));
  // Stopped after the request was sent but before it is delivered, so this listener must get
  // nothing. "late" joined after the sending and is left out too, while the error thrown by the
  // first listener must not keep "second" from its turn.
  stop();
  expect(receivedRequests).toEqual([]);
  await Promise.resolve();
  expect(receivedRequests).toEqual(["first", "second"]);
});

test("applies the settings for refresh rate and screen rotation to the device", async () => {
  const { clientDevice } = platform;
  const refreshRateSpy = vi.spyOn(clientDevice, "requestHighRefreshRate");
  const rotationSpy = vi.spyOn(clientDevice, "setRotationAllowed");
  await settings.configureRefreshRate();
  settings.changeHighRefreshRateEnabled(true);
  settings.changeAllowScreenRotation(false);
  expect([refreshRateSpy.mock.calls, rotationSpy.mock.calls]).toEqual([[[false], [true]], [[false]]]);
  // The load applies the rotation setting once more, which makes 2 calls.
  await settings.loadPreferences();
  expect(rotationSpy).toHaveBeenCalledTimes(2);
  clientDevice.getRefreshRateInfo = () => Promise.reject(new Error("unknown"));
  expect(await settings.getRefreshRateInfo()).toEqual({});
});

test.each([
  { reply: { id: 5 }, before: false, after: true },
  { reply: { error: "Must be migrated to organized crimes 2.0" }, before: true, after: false },
  { reply: { error: "Must be migrated to organized crimes 2.0" }, before: false, after: false },
  { reply: { id: 5, error: "Another" }, before: false, after: false },
  { reply: null, before: false, after: false },
])(`turns "organized crimes 2.0" from $before to $after for the response $reply`, async ({ reply, before, after }) => {
  // The setter also stores the value, which is why the stored copy is removed next. With a stored
  // `true`, the check would return before asking the game.
  settings.playerInOCv2 = before;
  // Removes the stored value, because only that decides whether the game is asked.
  await platform.settings.remove("kuvo_PlayerAlreadyInOCv2");
  const getUserOC2Crime_v2 = vi.fn(async () => ({
    organizedCrime: reply && readJsonObject(JSON.stringify(reply)),
  }));
  registerAndInitInstance("ApiCallsV2", { getUserOC2Crime_v2 } as never);
  await settings.checkIfUserIsOnOCv2();
  expect(settings.playerInOCv2).toBe(after);
  // Only a change is stored.
  expect(await platform.settings.get("kuvo_PlayerAlreadyInOCv2")).toBe(after === before ? undefined : after);
  // The first call stored `true`, so this one must end without a second request.
  if (after) await settings.checkIfUserIsOnOCv2();
  expect(getUserOC2Crime_v2).toHaveBeenCalledOnce();
});

test("ignores a response about organized crimes that arrives after a change of players", async () => {
  const user = { playerId: 1 };
  registerAndInitInstance("UserController", user as never);
  const getUserOC2Crime_v2 = async () => {
    // The player changes while the request is pending. The response has an id and no error, so it
    // would count as "v2" if the player were still the same.
    user.playerId = 2;
    return { organizedCrime: readJsonObject('{"id":5}') };
  };
  registerAndInitInstance("ApiCallsV2", { getUserOC2Crime_v2 } as never);
  await settings.checkIfUserIsOnOCv2();
  expect(settings.playerInOCv2).toBe(false);
});

test("adds the device to the browser's user agent", async () => {
  // The field is static, so a load in an earlier test may have filled it.
  WebviewConfig.deviceBlock = "";
  const name = platform.config.agentName;
  expect(WebviewConfig.userAgentSuffix).toBe(
    `${name} ##deviceBrand=unknown##deviceModel=unknown##deviceSoftware=unknown##`,
  );
  platform.hostComputer.getSimulatedPhone = async () => ({ apiLevel: 34, brand: "", model: "Phone 7", buildId: "B1" });
  await settings.loadPreferences();
  expect(WebviewConfig.userAgentSuffix).toBe(`${name} ##deviceBrand=##deviceModel=Phone 7##deviceSoftware=B1##`);
  // A failed device query is only logged, so the load must still finish and apply the stored
  // settings.
  platform.hostComputer.getSimulatedPhone = () => Promise.reject(new Error("unknown"));
  await loadSettings({ kuvo_highlightChat: false });
  expect(settings.highlightChat).toBe(false);
});
