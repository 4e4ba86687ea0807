import { type WebviewFabAction, webviewFabActions } from "../models/browser/webview_fab_action.ts";
import { WarSettings } from "../models/chaining/war_settings.ts";
import type { TradePriceProvider } from "../models/trades/trade_price_provider.ts";
import { platform } from "../platform/platform.ts";
import type { SettingValue } from "../platform/stores.ts";
import {
  boolOrUndefined,
  intOrUndefined,
  JsonObject,
  listOrUndefined,
  objectOrUndefined,
  readJson,
  readJsonObject,
  writeJson,
} from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { PrefsDatabase } from "./prefs_database.ts";
import { defaultSettings, type SettingKey, type ValueTypeOfSetting } from "./prefs_table.ts";

/**
 * Getter and setter names that don't follow from the setting's key. A `null` setter means that the app never writes
 * this setting.
 */
const irregularAccessorNames = {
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
  kuvo_alternativeKeysPlayer: ["getLastPlayerId", "setLastPlayerId"],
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

type IrregularAccessorNames = typeof irregularAccessorNames;
type KeyWithoutPrefix<K extends string> = K extends
  | `kuvo__${infer S}`
  | `kuvo_${infer S}`
  | `pfa_${infer S}`
  | `zendraVesk_${infer S}`
  ? S extends `_${infer T}`
    ? T
    : S
  : K;
type GetterName<K extends SettingKey> = K extends keyof IrregularAccessorNames
  ? IrregularAccessorNames[K][0]
  : `get${Capitalize<KeyWithoutPrefix<K>>}`;
type SetterName<K extends SettingKey> = K extends keyof IrregularAccessorNames
  ? NonNullable<IrregularAccessorNames[K][1]>
  : `set${Capitalize<KeyWithoutPrefix<K>>}`;

/** Lists are returned as mutable copies, which the caller may change. */
type MutableIfList<T> = T extends readonly string[] ? string[] : T;
type RawAccessors = { [K in SettingKey as GetterName<K>]: () => Promise<MutableIfList<ValueTypeOfSetting<K>>> } & {
  [K in SettingKey as SetterName<K>]: (value: ValueTypeOfSetting<K>) => Promise<void>;
};

/** Returns a key's part of its accessors' names, e.g. "EventsShowNumber" for "kuvo_eventsShowNumber". */
const getAccessorSuffix = (key: string) =>
  key.replace(/^(kuvo_|pfa_|zendraVesk_)_?/, "").replace(/^./, (first) => first.toUpperCase());

const getAccessorNames = (key: SettingKey): readonly [string, string | null] =>
  (irregularAccessorNames as Partial<Record<SettingKey, readonly [string, string | null]>>)[key] ?? [
    `get${getAccessorSuffix(key)}`,
    `set${getAccessorSuffix(key)}`,
  ];

function createRawAccessors(): RawAccessors {
  const accessors: Record<string, unknown> = {};
  for (const key of Object.keys(defaultSettings) as SettingKey[]) {
    const defaultValue = defaultSettings[key];
    const [getter, setter] = getAccessorNames(key);
    if (typeof defaultValue === "boolean") {
      accessors[getter] = () => PrefsDatabase.getBool(key, defaultValue);
      if (setter) accessors[setter] = (value: boolean) => PrefsDatabase.setBool(key, value);
    } else if (typeof defaultValue === "number") {
      accessors[getter] = () => PrefsDatabase.getInt(key, defaultValue);
      if (setter) accessors[setter] = (value: number) => PrefsDatabase.setInt(key, value);
    } else if (typeof defaultValue === "string") {
      accessors[getter] = () => PrefsDatabase.getString(key, defaultValue);
      if (setter) accessors[setter] = (value: string) => PrefsDatabase.setString(key, value);
    } else {
      accessors[getter] = () => PrefsDatabase.getStringList(key, [...defaultValue]);
      if (setter) accessors[setter] = (value: readonly string[]) => PrefsDatabase.setStringList(key, value);
    }
  }
  return accessors as RawAccessors;
}

/** The getter and setter of every setting, without any conversion of the stored value. */
const rawAccessors = createRawAccessors();

/**
 * Returns the getter and the setter of one setting, without any conversion of the stored value. `write` does nothing
 * for settings that the app never changes.
 */
export function getRawAccessors<K extends SettingKey>(key: K) {
  const [getter, setter] = getAccessorNames(key);
  const accessorsByName = rawAccessors as unknown as Record<string, unknown>;
  return {
    read: accessorsByName[getter] as () => Promise<ValueTypeOfSetting<K>>,
    write: (setter ? accessorsByName[setter] : async () => undefined) as (
      value: ValueTypeOfSetting<K>,
    ) => Promise<void>,
  };
}

/** Stored as the upper limit of the travel warning's energy range if there is none. */
const noUpperEnergyLimitPercent = 110;
const removeUnusedTabsTaskName = "removeUnusedTabs";
const getPeriodicTaskKey = (task: string) => `kuvo_periodic_${task}`;

/** Parses a stored JSON text. Returns undefined if the text is empty or damaged. */
function parseJsonOrUndefined(text: string) {
  try {
    return text === "" ? undefined : readJson(text);
  } catch {
    return undefined;
  }
}

const emptyToNull = (text: string) => text || null;
const splitNames = (text: string) => (text === "" ? [] : text.split(","));
const convertIndexToFabAction = (index: number): WebviewFabAction => webviewFabActions[index] ?? "home";

/** Settings that are also copied to the key-value store, where background work reads them. */
export const backgroundSettingKeys = [
  "kuvo_ownDetails",
  "kuvo_defaultTimeFormat",
  "kuvo_defaultTimeZone",
  "kuvo_activeShortcutsList",
] as const;

/**
 * Writes a value to the settings database and to the copy for background work. Both writes are sent at once: if the
 * client closed in between, background work could continue with an API key that the user has removed.
 */
async function saveWithBackgroundCopy<T extends string | string[]>(
  key: SettingKey,
  write: (value: T) => Promise<void>,
  value: T,
) {
  try {
    await Promise.all([write(value), platform().keyValue.set(key, value)]);
  } catch (error) {
    await accessorsWithCustomLogic.syncBackgroundPrefs();
    throw error;
  }
}

/** Accessors that convert the stored value or use more than one setting. */
const accessorsWithCustomLogic = {
  /** Stores several settings in one step: all or, after an error, none. */
  saveTogether: (values: { [K in SettingKey]?: ValueTypeOfSetting<K> }) =>
    platform().settings.putAll(Object.entries(values) as [SettingKey, SettingValue][]),

  setAppCompilation: () => rawAccessors.setAppCompilation(platform().config.buildNumber),
  setAppStatsAnnouncementDialogVersion: () => rawAccessors.setAppStatsAnnouncementDialogVersion(1),
  setBugsAnnouncementDialogVersion: () => rawAccessors.setBugsAnnouncementDialogVersion(1),
  setNativeLoginKeychainMigrated: () => rawAccessors.setNativeLoginKeychainMigrated(true),
  setFullScreenExplanationShown: () => rawAccessors.setFullScreenExplanationShown(true),
  setExcessTabsAlerted: () => rawAccessors.setExcessTabsAlerted(true),
  setReminderAboutHideTabFeature: () => rawAccessors.setReminderAboutHideTabFeature(true),
  setFirstTabLockAlerted: () => rawAccessors.setFirstTabLockAlerted(true),
  setAppwidgetExplanationShown: () => rawAccessors.setAppwidgetExplanationShown(true),
  /** Stores that the user has now visited the page for userscripts. */
  setUserScriptsSectionNeverVisited: () => rawAccessors.setUserScriptsSectionNeverVisited(false),

  async getWarSettings(): Promise<WarSettings> {
    const storedText = await rawAccessors.getWarSettings();
    try {
      return storedText === "" ? WarSettings.createEmptyRecord() : WarSettings.fromJson(readJsonObject(storedText));
    } catch {
      return WarSettings.createEmptyRecord();
    }
  },
  setWarSettings: async (settings: WarSettings) => rawAccessors.setWarSettings(writeJson(WarSettings.toJson(settings))),

  async getFabButtonActions(): Promise<WebviewFabAction[]> {
    const indexes = await rawAccessors.getFabButtonActions();
    if (indexes.length === 0) return webviewFabActions.filter((action) => action !== "closeBrowser");
    return indexes.filter((text) => /^\s*[+-]?\d+\s*$/.test(text)).map((text) => convertIndexToFabAction(Number(text)));
  },
  setFabButtonActions: (actions: readonly WebviewFabAction[]) =>
    rawAccessors.setFabButtonActions(actions.map((action) => String(webviewFabActions.indexOf(action)))),
  async getFabDoubleTapAction(): Promise<WebviewFabAction> {
    const index = await rawAccessors.getFabDoubleTapAction();
    return index < 0 ? "openTabsMenu" : convertIndexToFabAction(index);
  },
  setFabDoubleTapAction: (action: WebviewFabAction) =>
    rawAccessors.setFabDoubleTapAction(webviewFabActions.indexOf(action)),
  async getFabTripleTapAction(): Promise<WebviewFabAction> {
    const index = await rawAccessors.getFabTripleTapAction();
    return index < 0 ? "closeCurrentTab" : convertIndexToFabAction(index);
  },
  setFabTripleTapAction: (action: WebviewFabAction) =>
    rawAccessors.setFabTripleTapAction(webviewFabActions.indexOf(action)),

  async getWebviewFabPositionXY(): Promise<number[]> {
    const position = listOrUndefined(parseJsonOrUndefined(await rawAccessors.getWebviewFabPositionXY()))?.map(
      intOrUndefined,
    );
    return position && !position.includes(undefined) ? (position as number[]) : [100, 100];
  },
  setWebviewFabPositionXY: async (position: number[]) => rawAccessors.setWebviewFabPositionXY(writeJson(position)),

  async getTradePriceProvider(): Promise<TradePriceProvider> {
    const storedText = await rawAccessors.getTradePriceProvider();
    if (storedText === "zendraExchange" || storedText === "zendraW3b") return storedText;
    // Until the user chooses a site, the switch from older versions applies, which knew only one site.
    return storedText === "" && (await rawAccessors.getZendraExchangeActive()) ? "zendraExchange" : "none";
  },
  async setTradePriceProvider(provider: TradePriceProvider) {
    await rawAccessors.setTradePriceProvider(provider);
    await rawAccessors.setZendraExchangeActive(provider === "zendraExchange");
  },

  async getFactionAssistPrefs(): Promise<Map<string, boolean>> {
    const choices = new Map<string, boolean>();
    for (const [name, value] of objectOrUndefined(parseJsonOrUndefined(await rawAccessors.getFactionAssistPrefs())) ??
      []) {
      const isEnabled = boolOrUndefined(value);
      if (isEnabled === undefined) return new Map();
      choices.set(name, isEnabled);
    }
    return choices;
  },
  setFactionAssistPrefs: async (choices: Map<string, boolean>) =>
    rawAccessors.setFactionAssistPrefs(writeJson(choices)),

  /**
   * Stores the player notes, which now include those of old app versions, and the mark that this migration is done.
   * Both are written together, so that an interruption can't lose the old notes.
   */
  saveNotesAndMarkMigrated: (notes: string) =>
    accessorsWithCustomLogic.saveTogether({ kuvo_playerNotes: notes, kuvo_playerNotesMigrationCompleted: true }),

  /** Returns the details of all alarms, by alarm id. */
  async getIosAlarmMetadata(): Promise<Map<string, JsonObject>> {
    try {
      const metadataByAlarm = objectOrUndefined(readJson(await rawAccessors.getIosAlarmMetadata()));
      return new Map(
        [...(metadataByAlarm ?? [])].filter((entry): entry is [string, JsonObject] => entry[1] instanceof JsonObject),
      );
    } catch (error) {
      log(`Failed to decode iOS alarm metadata: ${errorText(error)}`, "Prefs.getIosAlarmMetadata");
      return new Map();
    }
  },
  _saveIosAlarmMetadata: async (metadataByAlarm: Map<string, JsonObject>) =>
    rawAccessors.setIosAlarmMetadata(writeJson(metadataByAlarm)),
  async removeIosAlarmMetadata(id: string) {
    const metadataByAlarm = await accessorsWithCustomLogic.getIosAlarmMetadata();
    if (metadataByAlarm.delete(id)) await accessorsWithCustomLogic._saveIosAlarmMetadata(metadataByAlarm);
  },

  /** Returns pairs of addresses between which even locked tabs may navigate, as JSON text. */
  async getLockedTabsNavigationExceptions(): Promise<string> {
    const storedText = await rawAccessors.getLockedTabsNavigationExceptions();
    const gameSite = platform().config.gameSite;
    return (
      storedText ||
      writeJson(["/page.php?sid=itemsMods", "/page.php?sid=ammo"].map((to) => [`${gameSite}/item.php`, gameSite + to]))
    );
  },

  /** Returns the limits in percent of the energy bar. An end of 110 means no upper limit. */
  async getTravelEnergyRangeWarningRange() {
    return {
      start: await rawAccessors.getTravelEnergyRangeWarningThresholdMin(),
      end: await rawAccessors.getTravelEnergyRangeWarningThresholdMax(),
    };
  },
  /** Writes both limits at once, because the client may close before the first write is stored. */
  async setTravelEnergyRangeWarningRange(min: number, max: number) {
    await Promise.all([
      rawAccessors.setTravelEnergyRangeWarningThresholdMin(min),
      rawAccessors.setTravelEnergyRangeWarningThresholdMax(Math.min(max, noUpperEnergyLimitPercent)),
    ]);
  },

  /** Returns the chosen theme. Until the user chooses one, the device's theme applies. */
  getAppTheme: () => PrefsDatabase.getString("kuvo_theme", platform().clientDevice.getColorScheme()),

  getDrawerSectionOrder: async () => splitNames(await rawAccessors.getDrawerSectionOrder()),
  setDrawerSectionOrder: (sections: readonly string[]) => rawAccessors.setDrawerSectionOrder(sections.join(",")),
  getDrawerSectionHidden: async () => splitNames(await rawAccessors.getDrawerSectionHidden()),
  setDrawerSectionHidden: (sections: readonly string[]) => rawAccessors.setDrawerSectionHidden(sections.join(",")),

  /** Returns all userscripts as JSON text, or null if none were ever stored. */
  getUserScriptsList: async () => emptyToNull(await rawAccessors.getUserScriptsList()),
  /**
   * While all userscripts are switched off at once: returns which of them were enabled before, as JSON text. Otherwise
   * returns null.
   */
  getUserScriptsGlobalDisableState: async () => emptyToNull(await rawAccessors.getUserScriptsGlobalDisableState()),
  getAndroidLiveActivityTravelLastArrivalId: async () =>
    emptyToNull(await rawAccessors.getAndroidLiveActivityTravelLastArrivalId()),

  getLastExecutionTime: (task: string) => PrefsDatabase.getInt(getPeriodicTaskKey(task), 0),
  setLastExecutionTime: (task: string, time: number) => PrefsDatabase.setInt(getPeriodicTaskKey(task), time),
  /** Makes the removal of unused tabs due again. */
  removeLastExecutionTime: () => PrefsDatabase.remove(getPeriodicTaskKey(removeUnusedTabsTaskName)),

  setOwnDetails: (text: string) => saveWithBackgroundCopy("kuvo_ownDetails", rawAccessors.setOwnDetails, text),
  setDefaultTimeFormat: (text: string) =>
    saveWithBackgroundCopy("kuvo_defaultTimeFormat", rawAccessors.setDefaultTimeFormat, text),
  setDefaultTimeZone: (text: string) =>
    saveWithBackgroundCopy("kuvo_defaultTimeZone", rawAccessors.setDefaultTimeZone, text),
  setActiveShortcutsList: (list: readonly string[]) =>
    saveWithBackgroundCopy("kuvo_activeShortcutsList", rawAccessors.setActiveShortcutsList, [...list]),

  /** Updates the copies that background work reads. An empty default never replaces an existing copy. */
  async syncBackgroundPrefs() {
    const { keyValue } = platform();
    const storedKeys = await PrefsDatabase.getKeys();
    const copySetting = async (key: string, value: string | readonly string[]) => {
      if (value.length > 0 || storedKeys.includes(key) || (await keyValue.get(key)) === undefined)
        await keyValue.set(key, typeof value === "string" ? value : [...value]);
    };
    // Copies all settings in parallel, because mobile connections are slow.
    await Promise.all(backgroundSettingKeys.map(async (key) => copySetting(key, await getRawAccessors(key).read())));
  },

  async getLiveActivityCurrentTripBackup(): Promise<string | null> {
    const trip = await platform().keyValue.get("kuvo_liveActivityCurrentTripBackup");
    return typeof trip === "string" ? emptyToNull(trip) : null;
  },
  setLiveActivityCurrentTripBackup: (trip: string | null) =>
    platform().keyValue.set("kuvo_liveActivityCurrentTripBackup", trip ?? ""),
  getAndroidLiveActivityRacingEnabled: async () =>
    (await platform().keyValue.get("kuvo_androidLiveActivityRacingEnabled")) === true,
  setAndroidLiveActivityRacingEnabled: (isEnabled: boolean) =>
    platform().keyValue.set("kuvo_androidLiveActivityRacingEnabled", isEnabled),
};

/** Accessors that only the special accessors above may use. */
type InternalAccessorName =
  | "setPlayerNotesMigrationCompleted"
  | "setIosAlarmMetadata"
  | `${"get" | "set"}TravelEnergyRangeWarningThreshold${"Min" | "Max"}`
  | `${"get" | "set"}ZendraExchangeActive`;

type AccessorsWithCustomLogic = typeof accessorsWithCustomLogic;

/**
 * The app's settings, e.g. `await prefs.getTargetsSort()`. Getters return the default when reading fails; setters throw
 * errors.
 */
export interface Prefs
  extends Omit<RawAccessors, keyof AccessorsWithCustomLogic | InternalAccessorName>,
    AccessorsWithCustomLogic {}

export const prefs: Prefs = { ...rawAccessors, ...accessorsWithCustomLogic };
