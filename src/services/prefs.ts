import { type WebviewFabAction, webviewFabActions } from "../models/browser/webview_fab_action.ts";
import { WarSettings } from "../models/chaining/war_settings.ts";
import type { TradePriceProvider } from "../models/trades/trade_price_provider.ts";
import { platform } from "../platform/platform.ts";
import {
  asBool,
  asInt,
  asList,
  asObject,
  JsonObject,
  readJson,
  readJsonObject,
  writeJson,
} from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { PrefsDatabase } from "./prefs_database.ts";
import { type SettingKey, type SettingType, settings } from "./prefs_table.ts";

/** Accessors whose names don't follow from their key. `null`: the app never writes it. */
const oddNames = {
  kuvo_appVersion: ["getAppCompilation", "setAppCompilation"],
  kuvo_appAnnouncementDialogVersion: ["getAppStatsAnnouncementDialogVersion", "setAppStatsAnnouncementDialogVersion"],
  kuvo_updateDialogVersion: ["getKuvoUpdateDialogVersion", "setKuvoUpdateDialogVersion"],
  kuvo_updateDialogDisabled: ["getKuvoUpdateDialogDisabled", "setKuvoUpdateDialogDisabled"],
  kuvo_connectivityCheckRC: ["getKuvoConnectivityCheckRC", "setKuvoConnectivityCheck"],
  kuvo_travelingFilterStatusInWars: ["getTravelingFilterInWars", "setTravelingFilterInWars"],
  kuvo_rankedWarSortPerTab: ["getRankerWarSortPerTab", "setRankerWarSortPerTab"],
  kuvo_ffScouterTargetsCache: ["getFFScouterTargetsCache", "setFFScouterTargetsCache"],
  kuvo_ffScouterFilters: ["getFFScouterFilters", "setFFScouterFilters"],
  kuvo_ffScouterStatsCache: ["getFFScouterStatsCache", "setFFScouterStatsCache"],
  kuvo_ffScouterEnabledStatus: ["getFFScouterEnabledStatus", "setFFScouterEnabledStatus"],
  kuvo_targetSkipping: ["getTargetSkippingAll", "setTargetSkipping"],
  kuvo_chainWatcherNotifications: ["getChainWatcherNotificationsEnabled", "setChainWatcherNotificationsEnabled"],
  kuvo_attacksSort: ["getAttackSort", "setAttackSort"],
  kuvo_theme: ["getAppTheme", "setAppTheme"],
  kuvo_useMaterial3Theme: ["getUseMaterial3", "setUseMaterial3"],
  zendraVesk_syncTheme: ["getSyncZendraWebTheme", "setSyncZendraWebTheme"],
  zendraVesk_themeToSync: ["getDarkThemeToSync", "setDarkThemeToSync"],
  kuvo_discreteNotifications: ["getDiscreetNotifications", "setDiscreetNotifications"],
  kuvo_allowIosLinkPreview: ["getIosAllowLinkPreview", null],
  kuvo_onBackButtonAppExit: ["getOnBackButtonAppExit", "setOnAppExit"],
  kuvo_browserStyleAlternativeEnabled: ["getBrowserBottomBarStyleEnabled", "setBrowserBottomBarStyleEnabled"],
  kuvo_browserStyleAlternativeType: ["getBrowserBottomBarStyleType", "setBrowserBottomBarStyleType"],
  kuvo_showDateInClockString: ["getShowDateInClock", "setShowDateInClock"],
  kuvo_kFriendlyFactions: ["getFriendlyFactions", "setFriendlyFactions"],
  kuvo_restocksEnabled: ["getRestocksNotificationEnabled", "setRestocksNotificationEnabled"],
  kuvo_energyCustomOverride: ["getEnergyPercentageOverride", "setEnergyPercentageOverride"],
  kuvo_nerveCustomOverride: ["getNervePercentageOverride", "setNervePercentageOverride"],
  kuvo_hospitalTimesAhead: ["getHospitalTimerAhead", "setHospitalTimerAhead"],
  kuvo_jailTimesAhead: ["getJailTimerAhead", "setJailTimerAhead"],
  kuvo_rankedWarTimesAhead: ["getRankedWarTimerAhead", "setRankedWarTimerAhead"],
  kuvo_raceStartTimesAhead: ["getRaceStartTimerAhead", "setRaceStartTimerAhead"],
  kuvo_jobAddiction: ["getJobAddictionValue", "setJobAdditionValue"],
  kuvo_jobAddictionLastRetrieved: ["getJobAddictionNextCallTime", "setJobAddictionNextCallTime"],
  kuvo_PlayerAlreadyInOCv2: ["getPlayerInOCv2", "setPlayerInOCv2"],
  kuvo_quickItemsList_v2: ["getQuickItemsList", "setQuickItemsList"],
  kuvo_quickItemsLoadoutsNumber: ["getNumberOfLoadouts", null],
  kuvo_tradeCalculatorActive: ["getTradeCalculatorEnabled", "setTradeCalculatorEnabled"],
  kuvo_zendraExchangeProfitActive: ["getZendraExchangeProfitEnabled", "setZendraExchangeProfitEnabled"],
  kuvo_cityFinderActive: ["getCityEnabled", "setCityEnabled"],
  kuvo_highlightChatWordsList: ["getHighlightWordList", "setHighlightWordList"],
  kuvo_userScriptsV2FirstTime: ["getUserScriptsSectionNeverVisited", "setUserScriptsSectionNeverVisited"],
  kuvo_enableShortcuts: ["getShortcutsEnabledProfile", "setShortcutsEnabledProfile"],
  kuvo_useMidnightXRevive: ["getUseMidnightXRevive", "setUseMidnightXevive"],
  kuvo_vaultShareEnabled: ["getVaultEnabled", "setVaultEnabled"],
  kuvo_jailOptions: ["getJailModel", "setJailModel"],
  kuvo_bountiesOptions: ["getBountiesModel", "setBountiesModel"],
  kuvo_webViewTabs: ["getWebViewSecondaryTabs", "setWebViewSecondaryTabs"],
  kuvo_useTabsInFullBrowser: ["getUseTabsFullBrowser", "setUseTabsFullBrowser"],
  kuvo_fullLockedTabsNavigationExceptions: ["getLockedTabsNavigationExceptions", "setLockedTabsNavigationExceptions"],
  kuvo_itemssSort: ["getItemsSort", "setItemsSort"],
  kuvo_statsEventsAchieved: ["getStatsEventsAchieved", "setStatsCumulatedEventsAchieved"],
  kuvo_appwidgetExplanationShown_v2: ["getAppwidgetExplanationShown", "setAppwidgetExplanationShown"],
  kuvo_showMaxCallWarning: ["getShowApiMaxCallWarning", "setShowApiMaxCallWarning"],
  _local_user_model_snapshot: ["getLocalUserModelSnapshot", "setLocalUserModelSnapshot"],
  kuvo_fcmToken: ["getFCMToken", "setFCMToken"],
  kuvo_sendbirdTimestamp: ["getSendbirdTokenTimestamp", "setSendbirdTokenTimestamp"],
  kuvo_dynamicAppIcons: ["getDynamicAppIcons", null],
  kuvo_dynamicAppIconsManual: ["getDynamicAppIconsManual", null],
  kuvo_iosBrowserPinch: ["getIosBrowserPinch", null],
  kuvo_iosDisallowOverscroll: ["getIosDisallowOverscroll", null],
  kuvo_testBrowserActive: ["getTestBrowserActive", null],
  kuvo_devToolsStorageIosDataSortColumn: ["getDevToolsStorageIosDataSortColumn", null],
  kuvo_devToolsStorageIosDataSortAscending: ["getDevToolsStorageIosDataSortAscending", null],
  kuvo_iosLiveActivityTravelEnabled: ["getIosLiveActivityTravelEnabled", null],
  kuvo_iosLiveActivityRacingEnabled: ["getIosLiveActivityRacingEnabled", null],
} as const satisfies Partial<Record<SettingKey, readonly [string, string | null]>>;

type Odd = typeof oddNames;
type Stem<K extends string> = K extends
  | `kuvo__${infer S}`
  | `kuvo_${infer S}`
  | `pfa_${infer S}`
  | `zendraVesk_${infer S}`
  ? S extends `_${infer T}`
    ? T
    : S
  : K;
type GetterName<K extends SettingKey> = K extends keyof Odd ? Odd[K][0] : `get${Capitalize<Stem<K>>}`;
type SetterName<K extends SettingKey> = K extends keyof Odd ? NonNullable<Odd[K][1]> : `set${Capitalize<Stem<K>>}`;

/** A list that was read is the caller's own. */
type Read<T> = T extends readonly string[] ? string[] : T;
type PlainAccessors = { [K in SettingKey as GetterName<K>]: () => Promise<Read<SettingType<K>>> } & {
  [K in SettingKey as SetterName<K>]: (value: SettingType<K>) => Promise<void>;
};

const stem = (key: string) =>
  key.replace(/^(kuvo_|pfa_|zendraVesk_)_?/, "").replace(/^./, (first) => first.toUpperCase());

const names = (key: SettingKey): readonly [string, string | null] =>
  (oddNames as Partial<Record<SettingKey, readonly [string, string | null]>>)[key] ?? [
    `get${stem(key)}`,
    `set${stem(key)}`,
  ];

function plainAccessors(): PlainAccessors {
  const accessors: Record<string, unknown> = {};
  for (const key of Object.keys(settings) as SettingKey[]) {
    const missing = settings[key];
    const [getter, setter] = names(key);
    if (typeof missing === "boolean") {
      accessors[getter] = () => PrefsDatabase.getBool(key, missing);
      if (setter) accessors[setter] = (value: boolean) => PrefsDatabase.setBool(key, value);
    } else if (typeof missing === "number") {
      accessors[getter] = () => PrefsDatabase.getInt(key, missing);
      if (setter) accessors[setter] = (value: number) => PrefsDatabase.setInt(key, value);
    } else if (typeof missing === "string") {
      accessors[getter] = () => PrefsDatabase.getString(key, missing);
      if (setter) accessors[setter] = (value: string) => PrefsDatabase.setString(key, value);
    } else {
      accessors[getter] = () => PrefsDatabase.getStringList(key, [...missing]);
      if (setter) accessors[setter] = (value: readonly string[]) => PrefsDatabase.setStringList(key, value);
    }
  }
  return accessors as PlainAccessors;
}

const plain = plainAccessors();

/** The plain accessors of one key, for tables of settings. */
export function plainAccess<K extends SettingKey>(key: K) {
  const [getter, setter] = names(key);
  const all = plain as unknown as Record<string, unknown>;
  return {
    read: all[getter] as () => Promise<SettingType<K>>,
    write: (setter ? all[setter] : async () => undefined) as (value: SettingType<K>) => Promise<void>,
  };
}

const noUpperLimit = 110;
const removeUnusedTabs = "removeUnusedTabs";
const periodicKey = (task: string) => `kuvo_periodic_${task}`;

/** What a stored JSON text holds, or undefined when it is empty or broken. */
function stored(text: string) {
  try {
    return text === "" ? undefined : readJson(text);
  } catch {
    return undefined;
  }
}

const orNothing = (text: string) => text || null;
const named = (text: string) => (text === "" ? [] : text.split(","));
const actionAt = (place: number): WebviewFabAction => webviewFabActions[place] ?? "home";

/** Background work reads copies of these. */
export const mirroredKeys = [
  "kuvo_ownDetails",
  "kuvo_defaultTimeFormat",
  "kuvo_defaultTimeZone",
  "kuvo_activeShortcutsList",
] as const;

/**
 * Writes the settings database and the copy that background work reads. Both leave at once: if the page ended in between,
 * that work would go on with a key that the player has taken out.
 */
async function inBoth<T extends string | string[]>(key: SettingKey, write: (value: T) => Promise<void>, value: T) {
  try {
    await Promise.all([write(value), platform().keyValue.set(key, value)]);
  } catch (error) {
    await special.syncBackgroundPrefs();
    throw error;
  }
}

/** Accessors that read or write more than one plain value. */
const special = {
  setAppCompilation: () => plain.setAppCompilation(platform().config.buildNumber),
  setAppStatsAnnouncementDialogVersion: () => plain.setAppStatsAnnouncementDialogVersion(1),
  setBugsAnnouncementDialogVersion: () => plain.setBugsAnnouncementDialogVersion(1),
  setNativeLoginKeychainMigrated: () => plain.setNativeLoginKeychainMigrated(true),
  setFullScreenExplanationShown: () => plain.setFullScreenExplanationShown(true),
  setExcessTabsAlerted: () => plain.setExcessTabsAlerted(true),
  setReminderAboutHideTabFeature: () => plain.setReminderAboutHideTabFeature(true),
  setFirstTabLockAlerted: () => plain.setFirstTabLockAlerted(true),
  setAppwidgetExplanationShown: () => plain.setAppwidgetExplanationShown(true),
  setUserScriptsSectionNeverVisited: () => plain.setUserScriptsSectionNeverVisited(false),

  async getWarSettings(): Promise<WarSettings> {
    const text = await plain.getWarSettings();
    try {
      return text === "" ? WarSettings.empty() : WarSettings.fromJson(readJsonObject(text));
    } catch {
      return WarSettings.empty();
    }
  },
  setWarSettings: async (settings: WarSettings) => plain.setWarSettings(writeJson(WarSettings.toJson(settings))),

  async getFabButtonActions(): Promise<WebviewFabAction[]> {
    const places = await plain.getFabButtonActions();
    if (places.length === 0) return webviewFabActions.filter((action) => action !== "closeBrowser");
    return places.filter((text) => /^\s*[+-]?\d+\s*$/.test(text)).map((text) => actionAt(Number(text)));
  },
  setFabButtonActions: (actions: readonly WebviewFabAction[]) =>
    plain.setFabButtonActions(actions.map((action) => String(webviewFabActions.indexOf(action)))),
  async getFabDoubleTapAction(): Promise<WebviewFabAction> {
    const place = await plain.getFabDoubleTapAction();
    return place < 0 ? "openTabsMenu" : actionAt(place);
  },
  setFabDoubleTapAction: (action: WebviewFabAction) => plain.setFabDoubleTapAction(webviewFabActions.indexOf(action)),
  async getFabTripleTapAction(): Promise<WebviewFabAction> {
    const place = await plain.getFabTripleTapAction();
    return place < 0 ? "closeCurrentTab" : actionAt(place);
  },
  setFabTripleTapAction: (action: WebviewFabAction) => plain.setFabTripleTapAction(webviewFabActions.indexOf(action)),

  async getWebviewFabPositionXY(): Promise<number[]> {
    const place = asList(stored(await plain.getWebviewFabPositionXY()))?.map(asInt);
    return place && !place.includes(undefined) ? (place as number[]) : [100, 100];
  },
  setWebviewFabPositionXY: async (place: number[]) => plain.setWebviewFabPositionXY(writeJson(place)),

  async getTradePriceProvider(): Promise<TradePriceProvider> {
    const text = await plain.getTradePriceProvider();
    if (text === "zendraExchange" || text === "zendraW3b") return text;
    // Players who chose before there was a second site have only the old switch.
    return text === "" && (await plain.getZendraExchangeActive()) ? "zendraExchange" : "none";
  },
  async setTradePriceProvider(provider: TradePriceProvider) {
    await plain.setTradePriceProvider(provider);
    await plain.setZendraExchangeActive(provider === "zendraExchange");
  },

  async getFactionAssistPrefs(): Promise<Map<string, boolean>> {
    const chosen = new Map<string, boolean>();
    for (const [name, value] of asObject(stored(await plain.getFactionAssistPrefs())) ?? []) {
      const on = asBool(value);
      if (on === undefined) return new Map();
      chosen.set(name, on);
    }
    return chosen;
  },
  setFactionAssistPrefs: async (chosen: Map<string, boolean>) => plain.setFactionAssistPrefs(writeJson(chosen)),

  /** Cut short, the copy of the old notes runs again from its start: both are stored or neither. */
  setMigratedPlayerNotes: (notes: string) =>
    platform().settings.putAll([
      ["kuvo_playerNotes", notes],
      ["kuvo_playerNotesMigrationCompleted", true],
    ]),

  async getIosAlarmMetadata(): Promise<Map<string, JsonObject>> {
    try {
      const all = asObject(readJson(await plain.getIosAlarmMetadata()));
      return new Map([...(all ?? [])].filter((entry): entry is [string, JsonObject] => entry[1] instanceof JsonObject));
    } catch (error) {
      log(`Failed to decode iOS alarm metadata: ${errorText(error)}`, "Prefs.getIosAlarmMetadata");
      return new Map();
    }
  },
  _saveIosAlarmMetadata: async (all: Map<string, JsonObject>) => plain.setIosAlarmMetadata(writeJson(all)),
  async removeIosAlarmMetadata(id: string) {
    const all = await special.getIosAlarmMetadata();
    if (all.delete(id)) await special._saveIosAlarmMetadata(all);
  },

  async getLockedTabsNavigationExceptions(): Promise<string> {
    const text = await plain.getLockedTabsNavigationExceptions();
    const site = platform().config.gameSite;
    return (
      text || writeJson(["/page.php?sid=itemsMods", "/page.php?sid=ammo"].map((to) => [`${site}/item.php`, site + to]))
    );
  },

  /** Percent of the energy bar; an end of 110 stands for no upper limit. */
  async getTravelEnergyRangeWarningRange() {
    return {
      start: await plain.getTravelEnergyRangeWarningThresholdMin(),
      end: await plain.getTravelEnergyRangeWarningThresholdMax(),
    };
  },
  /** Both leave at once: the page may end before the first is stored. */
  async setTravelEnergyRangeWarningRange(min: number, max: number) {
    await Promise.all([
      plain.setTravelEnergyRangeWarningThresholdMin(min),
      plain.setTravelEnergyRangeWarningThresholdMax(Math.min(max, noUpperLimit)),
    ]);
  },

  /** Until the player chooses one, that of their device. */
  getAppTheme: () => PrefsDatabase.getString("kuvo_theme", platform().hand.brightness()),

  getDrawerSectionOrder: async () => named(await plain.getDrawerSectionOrder()),
  setDrawerSectionOrder: (sections: readonly string[]) => plain.setDrawerSectionOrder(sections.join(",")),
  getDrawerSectionHidden: async () => named(await plain.getDrawerSectionHidden()),
  setDrawerSectionHidden: (sections: readonly string[]) => plain.setDrawerSectionHidden(sections.join(",")),

  getUserScriptsList: async () => orNothing(await plain.getUserScriptsList()),
  getUserScriptsGlobalDisableState: async () => orNothing(await plain.getUserScriptsGlobalDisableState()),
  getAndroidLiveActivityTravelLastArrivalId: async () =>
    orNothing(await plain.getAndroidLiveActivityTravelLastArrivalId()),

  getLastExecutionTime: (task: string) => PrefsDatabase.getInt(periodicKey(task), 0),
  setLastExecutionTime: (task: string, time: number) => PrefsDatabase.setInt(periodicKey(task), time),
  removeLastExecutionTime: () => PrefsDatabase.remove(periodicKey(removeUnusedTabs)),

  setOwnDetails: (text: string) => inBoth("kuvo_ownDetails", plain.setOwnDetails, text),
  setDefaultTimeFormat: (text: string) => inBoth("kuvo_defaultTimeFormat", plain.setDefaultTimeFormat, text),
  setDefaultTimeZone: (text: string) => inBoth("kuvo_defaultTimeZone", plain.setDefaultTimeZone, text),
  setActiveShortcutsList: (list: readonly string[]) =>
    inBoth("kuvo_activeShortcutsList", plain.setActiveShortcutsList, [...list]),

  /** Brings the copy that background work reads up to date. A missing value never erases what the copy holds. */
  async syncBackgroundPrefs() {
    const { keyValue } = platform();
    const stored = await PrefsDatabase.getKeys();
    const copy = async (key: string, value: string | readonly string[]) => {
      if (value.length > 0 || stored.includes(key) || (await keyValue.get(key)) === undefined)
        await keyValue.set(key, typeof value === "string" ? value : [...value]);
    };
    // All at once: the first screen waits for this, and a phone's line is slow.
    await Promise.all(mirroredKeys.map(async (key) => copy(key, await plainAccess(key).read())));
  },

  async getLiveActivityCurrentTripBackup(): Promise<string | null> {
    const trip = await platform().keyValue.get("kuvo_liveActivityCurrentTripBackup");
    return typeof trip === "string" ? orNothing(trip) : null;
  },
  setLiveActivityCurrentTripBackup: (trip: string | null) =>
    platform().keyValue.set("kuvo_liveActivityCurrentTripBackup", trip ?? ""),
  getAndroidLiveActivityRacingEnabled: async () =>
    (await platform().keyValue.get("kuvo_androidLiveActivityRacingEnabled")) === true,
  setAndroidLiveActivityRacingEnabled: (on: boolean) =>
    platform().keyValue.set("kuvo_androidLiveActivityRacingEnabled", on),
};

/** Read and written only together with others, by the accessors above. */
type Inner =
  | "setPlayerNotesMigrationCompleted"
  | "setIosAlarmMetadata"
  | `${"get" | "set"}TravelEnergyRangeWarningThreshold${"Min" | "Max"}`
  | `${"get" | "set"}ZendraExchangeActive`;

type Special = typeof special;

/** The app's settings: `await prefs.getTargetsSort()`. Reads never fail; writes pass errors on. */
export interface Prefs extends Omit<PlainAccessors, keyof Special | Inner>, Special {}

export const prefs: Prefs = { ...plain, ...special };
