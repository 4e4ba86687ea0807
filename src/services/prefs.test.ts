/*
 * Runs the settings accessors against a test platform that is created anew for each test. Most
 * tests put a raw value into `platform.settings` and read it through `prefs`, or write through
 * `prefs` and look at the raw value, so that both the stored form and the conversion are fixed.
 * Others make the store fail or hang, or compare the settings with the copies in
 * `platform.keyValue` that `BackgroundPrefs` reads. Logged texts are collected in `loggedTexts`,
 * because some fallbacks must log an error and others must stay silent.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { WarSettings } from "../models/chaining/war_settings.ts";
import type { SettingValue } from "../platform/stores.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { redirectLogTo } from "../utils/log.ts";
import { BackgroundPrefs } from "./background_prefs.ts";
import { getRawAccessors, prefs } from "./prefs.ts";
import { PrefsDatabase } from "./prefs_database.ts";
import { defaultSettings, type SettingKey } from "./prefs_table.ts";

let platform: TestPlatform;
let loggedTexts: string[];
let stopListeningToLog: () => void;
beforeEach(async () => {
  platform = await createTestPlatform();
  loggedTexts = [];
  // The callback looks up `loggedTexts` at each call, so it fills the array that belongs to the
  // current test.
  stopListeningToLog = redirectLogTo(({ text }) => loggedTexts.push(text));
});
afterEach(async () => {
  stopListeningToLog();
  await platform.end();
});
/**
 * Bypasses the accessors and their defaults, to show what is really stored under a key.
 */
const getStoredValue = (key: string) => platform.settings.get(key);

test("reads the default of every setting, then its stored value", async () => {
  const settingKeys = Object.keys(defaultSettings) as SettingKey[];
  // Gives each setting a different value, so that the test notices two settings with the same accessor name.
  const testValues = settingKeys.map((key, index): [SettingKey, SettingValue] => {
    // If two keys shared a getter name, the later one would replace the earlier in the accessor
    // table. Number settings at positions 3 and 8 are given 1003 and 1008; with a shared getter
    // both would read 1008, and the comparison would fail for the first.
    const defaultValue = defaultSettings[key];
    if (typeof defaultValue === "boolean") return [key, !defaultValue];
    if (typeof defaultValue === "number") return [key, 1000 + index];
    return [key, typeof defaultValue === "string" ? `${index}` : [`${index}`]];
  });
  const readAllSettings = () =>
    Promise.all(
      settingKeys.map(async (key): Promise<[SettingKey, unknown]> => [key, await getRawAccessors(key).read()]),
    );
  // Must run before `restoreAll`: only while nothing is stored do the getters return the defaults.
  expect(Object.fromEntries(await readAllSettings())).toEqual(defaultSettings);
  await PrefsDatabase.restoreAll(new Map(testValues));
  expect(await readAllSettings()).toEqual(testValues);
});

// Pins keys whose names are easy to break, such as those with another prefix, a double underscore
// or an irregular accessor name. A changed key would make the values that users have already
// stored unreachable. Some setters take no argument and store a fixed or configured value, such as
// the build number "665".
test.each([
  ["pfa_lastKnownFaction", () => prefs.setLastKnownFaction(7), prefs.getLastKnownFaction, 7],
  [
    "kuvo__hitInMiniProfileOpensNewTab",
    () => prefs.setHitInMiniProfileOpensNewTab(true),
    prefs.getHitInMiniProfileOpensNewTab,
    true,
  ],
  ["kuvo_AppBarPosition", () => prefs.setAppBarPosition("bottom"), prefs.getAppBarPosition, "bottom"],
  ["kuvo_targetSkipping", () => prefs.setTargetSkipping(false), prefs.getTargetSkippingAll, false],
  ["kuvo_targetSkippingFirst", () => prefs.setTargetSkippingFirst(true), prefs.getTargetSkippingFirst, true],
  ["kuvo_itemssSort", () => prefs.setItemsSort("nameAsc"), prefs.getItemsSort, "nameAsc"],
  ["kuvo_quickItemsList_v2", () => prefs.setQuickItemsList(["{}"]), prefs.getQuickItemsList, ["{}"]],
  ["kuvo_webViewTabs", () => prefs.setWebViewSecondaryTabs("x"), prefs.getWebViewSecondaryTabs, "x"],
  ["kuvo_useMidnightXRevive", () => prefs.setUseMidnightXevive(true), prefs.getUseMidnightXRevive, true],
  ["kuvo_appVersion", () => prefs.setAppCompilation(), prefs.getAppCompilation, "665"],
  [
    "kuvo_userScriptsV2FirstTime",
    () => prefs.setUserScriptsSectionNeverVisited(),
    prefs.getUserScriptsSectionNeverVisited,
    false,
  ],
  [
    "kuvo_appwidgetExplanationShown_v2",
    () => prefs.setAppwidgetExplanationShown(),
    prefs.getAppwidgetExplanationShown,
    true,
  ],
])("stores %s under its own key", async (key, setSetting, getSetting, value) => {
  await setSetting();
  // Reads the raw key as well as the getter, because a getter and setter that agreed on a wrong
  // key would pass a check of the getter alone.
  expect([await getStoredValue(key), await getSetting()]).toEqual([value, value]);
});

test("returns the default for a value of another type and logs an error", async () => {
  await platform.settings.put("x", 5);
  // Drops anything logged so far, so that the expected texts and counts below cover only the
  // reads.
  loggedTexts.length = 0;
  expect(await PrefsDatabase.getBool("x", true)).toBe(true);
  expect(await PrefsDatabase.getString("x", "none")).toBe("none");
  expect(loggedTexts).toEqual([
    'Error getting bool for key "x": holds a number',
    'Error getting string for key "x": holds a number',
  ]);
  // Returns the default without logging an error, because older versions stored other types under some keys of lists.
  expect([await PrefsDatabase.getStringList("x", ["a"]), loggedTexts.length]).toEqual([["a"], 2]);
  // A list with an element that isn't a string is treated differently from a value that is no
  // list: the default is returned, but this time an error is logged, which raises the count from 2
  // to 3.
  vi.spyOn(platform.settings, "get").mockResolvedValue(["a", 1]);
  expect([await PrefsDatabase.getStringList("x", ["a"]), loggedTexts.length]).toEqual([["a"], 3]);
});

test("returns defaults when reading fails, and throws when writing fails", async () => {
  const failOnAccess = () => Promise.reject(new Error("no disk"));
  Object.assign(platform.settings, {
    get: failOnAccess,
    getAll: failOnAccess,
    put: failOnAccess,
    putAll: failOnAccess,
    remove: failOnAccess,
  });
  expect([await prefs.getEventsShowNumber(), await PrefsDatabase.getKeys()]).toEqual([25, []]);
  await expect(prefs.setEventsShowNumber(50)).rejects.toThrow("no disk");
  await expect(PrefsDatabase.restoreAll(new Map([["a", 1]]))).rejects.toThrow("no disk");
  // Must resolve although `remove` rejects; a failed removal isn't passed on to the caller, unlike
  // a failed write.
  await prefs.removeLastExecutionTime();
  // The copy for background work is written at the same time as the setting, so it may already
  // hold "zendra" when the setting fails. The setter then calls `syncBackgroundPrefs`, which reads
  // the default "local" and puts it into the copy, before it throws the error again.
  await expect(prefs.setDefaultTimeZone("zendra")).rejects.toThrow("no disk");
  expect(await BackgroundPrefs.getDefaultTimeZone()).toBe("local");
});

test("stores lists as copies", async () => {
  const targetsList = ["a"];
  const savePromise = prefs.setTargetsList(targetsList);
  // Changes the list before the write is awaited, so the test passes only if the list is copied
  // during the call itself.
  targetsList.push("b");
  await savePromise;
  (await prefs.getTargetsList()).push("c");
  expect(await prefs.getTargetsList()).toEqual(["a"]);
});

test("stores the floating button's actions by their index", async () => {
  // With nothing stored, every action except "closeBrowser" is returned, in index order.
  expect(await prefs.getFabButtonActions()).toEqual([
    "home",
    "back",
    "forward",
    "reload",
    "openTabsMenu",
    "closeCurrentTab",
  ]);
  await prefs.setFabButtonActions(["closeBrowser", "back"]);
  expect(await getStoredValue("kuvo_fabButtonActions")).toEqual(["6", "1"]);
  // "5" is a valid index, "x" isn't a number and is dropped, and "9" is beyond the last index, 6,
  // and becomes "home". Three stored texts therefore give two actions.
  await platform.settings.put("kuvo_fabButtonActions", ["5", "x", "9"]);
  expect(await prefs.getFabButtonActions()).toEqual(["closeCurrentTab", "home"]);

  expect([await prefs.getFabDoubleTapAction(), await prefs.getFabTripleTapAction()]).toEqual([
    "openTabsMenu",
    "closeCurrentTab",
  ]);
  await prefs.setFabDoubleTapAction("reload");
  expect([await getStoredValue("kuvo_fabDoubleTapAction"), await prefs.getFabDoubleTapAction()]).toEqual([3, "reload"]);
  await platform.settings.put("kuvo_fabDoubleTapAction", 7);
  expect(await prefs.getFabDoubleTapAction()).toBe("home");
});

test("derives the site for trade prices from the older switch until the user chooses one", async () => {
  expect(await prefs.getTradePriceProvider()).toBe("zendraExchange");
  // The provider is still unset here, so turning off the older switch changes the result from
  // "zendraExchange" to "none".
  await platform.settings.put("kuvo_zendraExchangeActive", false);
  expect(await prefs.getTradePriceProvider()).toBe("none");
  await prefs.setTradePriceProvider("zendraExchange");
  // The setter keeps the older switch in step with the choice: true for "zendraExchange", false
  // for any other provider.
  expect(await getStoredValue("kuvo_zendraExchangeActive")).toBe(true);
  await prefs.setTradePriceProvider("zendraW3b");
  expect([await prefs.getTradePriceProvider(), await getStoredValue("kuvo_zendraExchangeActive")]).toEqual([
    "zendraW3b",
    false,
  ]);
  await platform.settings.put("kuvo_tradePriceProvider", "another");
  expect(await prefs.getTradePriceProvider()).toBe("none");
});

// Each row holds the key, the getter, a readable text with its result, the default, and damaged
// texts. One bad element discards the whole position or the whole map of choices. The alarm
// details instead skip entries that aren't objects, so '{"a":1}' is readable but gives an empty
// map.
test.each([
  [
    "kuvo_webviewFabPositionXY",
    prefs.getWebviewFabPositionXY,
    "[5,7]",
    [5, 7],
    [100, 100],
    ["", "{", '["a",1]', "[1.5,2]"],
  ],
  [
    "kuvo_factionAssistPrefs",
    prefs.getFactionAssistPrefs,
    '{"a":true}',
    new Map([["a", true]]),
    new Map(),
    ["", "[]", '{"a":1}'],
  ],
  ["kuvo_iosAlarmMetadata", prefs.getIosAlarmMetadata, '{"a":1}', new Map(), new Map(), ["x", "[]"]],
])(
  "reads the JSON of %s, and returns the default for damaged text",
  async (key, getSetting, text, value, missing, broken) => {
    await platform.settings.put(key, text);
    expect(await getSetting()).toEqual(value);
    for (const one of broken) {
      await platform.settings.put(key, one);
      expect(await getSetting()).toEqual(missing);
    }
  },
);

test("removes the details of one alarm, and writes nothing for an unknown id", async () => {
  await prefs._saveIosAlarmMetadata(
    new Map([
      ["7", readJsonObject('{"at":1}')],
      ["8", readJsonObject("{}")],
    ]),
  );
  await prefs.removeIosAlarmMetadata("7");
  expect(await getStoredValue("kuvo_iosAlarmMetadata")).toBe('{"8":{}}');
  // The spy starts after the first removal, so it sees only the second one, where the id is
  // already gone and `Map.delete` returns false.
  const putSpy = vi.spyOn(platform.settings, "put");
  await prefs.removeIosAlarmMetadata("7");
  expect(putSpy).not.toHaveBeenCalled();
});

test("converts settings that are stored in another form", async () => {
  const gameSite = platform.config.gameSite;
  expect(JSON.parse(await prefs.getLockedTabsNavigationExceptions())).toEqual([
    [`${gameSite}/item.php`, `${gameSite}/page.php?sid=itemsMods`],
    [`${gameSite}/item.php`, `${gameSite}/page.php?sid=ammo`],
  ]);

  // The upper limit is capped at 110, which stands for no limit, so 150 is stored as 110.
  await prefs.setTravelEnergyRangeWarningRange(20, 150);
  expect(await prefs.getTravelEnergyRangeWarningRange()).toEqual({ start: 20, end: 110 });

  // An empty text must give an empty list, whereas `"".split(",")` would give one empty name.
  // Empty names between commas are kept.
  expect(await prefs.getDrawerSectionOrder()).toEqual([]);
  await platform.settings.put("kuvo_drawerSectionOrder", "profile,,loot");
  expect(await prefs.getDrawerSectionOrder()).toEqual(["profile", "", "loot"]);

  expect(await prefs.getUserScriptsList()).toBeNull();
  await prefs.setUserScriptsList("[]");
  expect(await prefs.getUserScriptsList()).toBe("[]");

  await prefs.setLastExecutionTime("removeUnusedTabs", 5);
  expect(await getStoredValue("kuvo_periodic_removeUnusedTabs")).toBe(5);
  await prefs.removeLastExecutionTime();
  // 0 is the default for a task without a stored time, so the removal counts as due again.
  expect(await prefs.getLastExecutionTime("removeUnusedTabs")).toBe(0);
});

test("restores the war settings, and uses the defaults for damaged ones", async () => {
  const defaultWarSettings = WarSettings.createEmptyRecord();
  expect(await prefs.getWarSettings()).toEqual(defaultWarSettings);
  const changedWarSettings: WarSettings = {
    ...defaultWarSettings,
    secondarySortForOkay: "smartScore",
    weightLife: 0.5,
    levelRange: { start: 10, end: 50 },
    favoriteSorts: ["WarSortType.smartScore", "WarSortType.levelDes"],
  };
  await prefs.setWarSettings(changedWarSettings);
  expect(await prefs.getWarSettings()).toEqual(changedWarSettings);
  // The sort is stored as a number, 21 for "smartScore", so changing that numbering would change
  // the meaning of stored settings.
  expect(await getStoredValue("kuvo_warSettings")).toContain('"secondarySortForOkay":21');
  // Fields missing from the JSON take their defaults, while the stored weight survives. The texts
  // in the loop below lose the whole record instead.
  await platform.settings.put("kuvo_warSettings", '{"weightLife":0.5}');
  expect(await prefs.getWarSettings()).toEqual({ ...defaultWarSettings, weightLife: 0.5 });
  for (const text of ["not JSON", '{"secondarySortForOkay":22}']) {
    await platform.settings.put("kuvo_warSettings", text);
    expect(await prefs.getWarSettings()).toEqual(defaultWarSettings);
  }
});

test("copies settings for background work, and keeps a copy whose setting is missing", async () => {
  const readBackgroundCopies = async () => [
    await BackgroundPrefs.getOwnDetails(),
    await BackgroundPrefs.getDefaultTimeFormat(),
    await BackgroundPrefs.getDefaultTimeZone(),
    await BackgroundPrefs.getActiveShortcutsList(),
  ];
  expect(await readBackgroundCopies()).toEqual(["", "24", "local", []]);
  await prefs.syncBackgroundPrefs();
  // The first sync writes even an empty default, because no copy exists yet.
  expect(await platform.keyValue.get("kuvo_ownDetails")).toBe("");

  // These copies have no stored setting behind them, so the sync must not replace them with the
  // empty defaults. The time format is stored and isn't empty, so it is copied.
  await platform.keyValue.set("kuvo_ownDetails", "{profile}");
  await platform.keyValue.set("kuvo_activeShortcutsList", ["gym"]);
  await platform.settings.put("kuvo_defaultTimeFormat", "12");
  await prefs.syncBackgroundPrefs();
  expect(await readBackgroundCopies()).toEqual(["{profile}", "12", "local", ["gym"]]);

  await prefs.setOwnDetails("{new}");
  await prefs.setDefaultTimeZone("zendra");
  // The setter writes the copy directly, so here an empty list does replace ["gym"].
  await prefs.setActiveShortcutsList([]);
  expect(await readBackgroundCopies()).toEqual(["{new}", "12", "zendra", []]);
  expect([await prefs.getOwnDetails(), await prefs.getDefaultTimeZone()]).toEqual(["{new}", "zendra"]);
});

test("removes the API key from background work, even if the client or the host stops at that moment", async () => {
  await prefs.setOwnDetails("{profile}");
  // The first write to the settings never finishes, as if the client had stopped. The copy must be
  // cleared all the same, which works only because both writes are sent without waiting for each
  // other.
  vi.spyOn(platform.settings, "put").mockReturnValueOnce(new Promise(() => undefined));
  void prefs.setOwnDetails("");
  await vi.waitFor(async () => expect(await BackgroundPrefs.getOwnDetails()).toBe(""));

  await prefs.setOwnDetails("");
  // Puts the old details back, as if only the write to the copy had been lost. The key is now
  // stored with an empty text, so the sync treats that as a deliberate removal and clears the
  // copy.
  await platform.keyValue.set("kuvo_ownDetails", "{profile}");
  await prefs.syncBackgroundPrefs();
  expect(await BackgroundPrefs.getOwnDetails()).toBe("");
});

test("stores the saved trip and the racing switch only for background work", async () => {
  expect([await prefs.getLiveActivityCurrentTripBackup(), await prefs.getAndroidLiveActivityRacingEnabled()]).toEqual([
    null,
    false,
  ]);
  await prefs.setLiveActivityCurrentTripBackup("{trip}");
  await prefs.setAndroidLiveActivityRacingEnabled(true);
  expect([await prefs.getLiveActivityCurrentTripBackup(), await prefs.getAndroidLiveActivityRacingEnabled()]).toEqual([
    "{trip}",
    true,
  ]);
  await prefs.setLiveActivityCurrentTripBackup(null);
  // null is saved as an empty text and read back as null. The empty `getAll` shows that none of
  // these calls touched the settings database.
  expect([await prefs.getLiveActivityCurrentTripBackup(), await platform.settings.getAll()]).toEqual([null, []]);
});
