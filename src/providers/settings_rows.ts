/** What `SettingsProvider` holds: one row a field, in the order in which they are loaded. */
import type { BrowserRefreshSetting } from "../models/browser/browser_refresh_setting.ts";
import type { TimeFormatSetting, TimeZoneSetting } from "../models/clock_settings.ts";
import { FriendlyFaction } from "../models/friendly_faction.ts";
import { listOf, text } from "../models/record.ts";
import { type TravelTicket, travelTickets } from "../models/travel/travel_ticket.ts";
import { writeJson } from "../utils/exact_json.ts";
import { plainAccess, prefs } from "../utils/prefs.ts";
import { type SettingKey, type SettingType, settings } from "../utils/prefs_table.ts";
import { readStoredList } from "../utils/stored_list.ts";

/** The in-app browser or the system's. */
export type BrowserSetting = "app" | "external";
/**
 * These are the values held in memory, and they differ from the stored texts, which are lower
 * case: "zendraStats" is written as "zendrastats" and turned back on reading. "off" has no entry
 * in `nerveBarSources`; it reads back correctly because texts without an entry count as "off". A
 * new source therefore needs an entry there too. Without one it would be stored, but the next load
 * would turn it into "off", and the compiler wouldn't complain.
 */
export type NaturalNerveBarSource = "off" | "zendraStats" | "ovik";

/**
 * Describes one setting between memory and store. `T` is the type held in memory, which can differ
 * from the stored one: `appBarTop` is a boolean in memory and "top" or "bottom" in the store. `S`
 * keeps the setter's exact name as a literal type, so that code using the table can derive typed
 * members from it; widened to `string`, that name would be lost to the compiler.
 */
export interface Row<T, S extends string | null> {
  /**
   * The value before anything is read. It isn't always what a missing or unknown stored text
   * gives: `naturalNerveBarSource` starts as "ovik", but reads an unknown text as "off". Only rows
   * built by `choice` use the same value for both cases. Changing a start value therefore doesn't
   * by itself change what a load returns.
   */
  start: T;
  /**
   * Gives the value in its memory form, after any conversion. The conversions compare texts
   * exactly, including case: for `appBarTop`, "top" gives `true`, while "TOP" and "bottom" both
   * give `false`. Time format and time zone work alike, with one text recognised and any other
   * read as the usual value, so an odd stored text leads to a usable setting and not to an error.
   */
  read(): Promise<T>;
  /**
   * Must store a form that `read` turns back into the same value, or the setting changes at the
   * next load. For `currentTimeFormat`, "h12" is written as "12" and read as "h12". The promise
   * carries no value, so a caller isn't told about rounding done here:
   * `travelEnergyRangeWarningThreshold` passes on a start of 10.9 as 10, and the caller still has
   * 10.9.
   */
  write(value: T): Promise<void>;
  /** A setter named like its field is an accessor, any other a method. Null: the app never changes it this way. */
  setter: S;
}

/**
 * For settings whose memory form or access differs from a plain key. Rows that start with an empty
 * list name the type arguments, since `[]` alone doesn't tell what the list holds. TypeScript
 * can't infer just one of two type arguments, so the setter's name then appears twice, as a type
 * and as a value, and both must be changed together. Rows such as `appBarTop` leave the types to
 * inference.
 */
function own<T, S extends string | null>(
  start: T,
  read: () => Promise<T>,
  write: (value: T) => Promise<void>,
  setter: S,
): Row<T, S> {
  // Nothing is read or written while the table is built; the functions are only kept for later
  // calls. They are kept detached from the object they came from, such as `prefs`, so they must
  // not depend on `this`. A list or object given as the start value isn't copied either. Changes
  // should build a new one, as `SettingsProvider` does with spreads and `toSpliced`, or the start
  // value in the table would change too.
  return { start, read, write, setter };
}

/** A setting that is held as it is stored. It starts at the key's default unless told otherwise. */
function row<K extends SettingKey, S extends string | null>(key: K, setter: S, start = settings[key]) {
  // Only the key is passed on, not `start`. A different start, such as `false` for
  // `fullScreenByLongTap` or "ask" for `onBackButtonAppExit`, therefore holds only until the row
  // is read; it has no influence on what `read` gives when nothing is stored. To change that
  // result, the key's own default or the access functions are the place to look.
  const { read, write } = plainAccess(key);
  // The value type is taken from the key and not inferred from `start`, so a row with its own
  // start value keeps the full type of its setting. The setter's literal name is passed through in
  // the same way.
  return own<SettingType<K>, S>(start, read, write, setter);
}

/** One of some texts; any other stored text counts as the start value. */
function choice<T extends string, S extends string>(
  start: T,
  all: readonly T[],
  read: () => Promise<string>,
  write: (value: string) => Promise<void>,
  setter: S,
) {
  // Wraps the plain read so that the rest of the app gets only listed values, even if the store
  // holds a text from a backup or a misspelt one. The check is needed only on this side, because
  // the type `T` already restricts what can be written. Nothing is written back here: an unknown
  // text stays in the store until a setter replaces it.
  const known = async () => {
    // The local name hides the imported `text`, which the row for locked tabs uses to describe its
    // entries. A read that fails isn't caught here and rejects the whole call; the fallback below
    // is for texts that were read but aren't known.
    const text = await read();
    // `find` returns the listed entry itself, which already has the type `T`, so no cast from
    // `string` is needed as it would be after `includes`. The comparison is exact. For the browser
    // refresh method, "icon" is found and returned, while "x" gives "both". A stored "App" for the
    // browser gives "app" only because that is the start value, not because case is ignored.
    return all.find((one) => one === text) ?? start;
  };
  // `start` has two roles here, the value before loading and the replacement for unknown texts, so
  // changing it changes both. `write` is passed on unwrapped, which fits because a function that
  // takes any string also takes the narrower `T`.
  return own<T, S>(start, known, write, setter);
}

/**
 * Keyed by the stored text, which the row's `write` produces with `toLowerCase()`. Each key must
 * therefore be the lower-case form of its value: "zendraStats" is stored as "zendrastats" and
 * found again under that key. A stored "zendraStats" with its capital letter has no entry and
 * loads as "off", as does an empty text.
 */
const nerveBarSources: Record<string, NaturalNerveBarSource> = { ovik: "ovik", zendrastats: "zendraStats" };

/**
 * The property name is the field, and the text in the row is the key in the store. The two often
 * differ, as with `discreetNotifications` and "kuvo_discreteNotifications", so a field can be
 * renamed freely, but a changed key no longer finds the value that players have stored. Some rows
 * have no setter because `SettingsProvider` has its own methods for them, which do more than
 * store: changing `highRefreshRateEnabled` or `allowScreenRotation` also calls the device, and
 * switching `oCrimesEnabled` off resets `oCrimeDisregarded` to 0.
 */
export const rows = {
  lastAppUse: row("kuvo_lastAppUse", "updateLastUsed"),
  currentBrowser: choice<BrowserSetting, "changeBrowser">(
    "app",
    ["app", "external"],
    prefs.getDefaultBrowser,
    prefs.setDefaultBrowser,
    "changeBrowser",
  ),
  disableTravelSection: row("kuvo_disableTravelSection", "changeDisableTravelSection"),
  restoreSessionCookie: row("kuvo_restoreSessionCookie", "restoreSessionCookie"),
  webviewCacheEnabled: row("kuvo_webviewCacheEnabled", "webviewCacheEnabled", false),
  disableUpdateDialog: row("kuvo_updateDialogDisabled", "disableUpdateDialog"),
  androidBrowserScale: row("kuvo_androidBrowserScale", "setAndroidBrowserScale"),
  androidBrowserTextZoom: row("kuvo_androidBrowserTextZoom", "changeAndroidBrowserTextZoom"),
  androidLiveActivitiesTravelEnabled: row("kuvo_androidLiveActivityTravelEnabled", "androidLiveActivityTravelEnabled"),
  androidLiveActivitiesRacingEnabled: own(
    false,
    prefs.getAndroidLiveActivityRacingEnabled,
    prefs.setAndroidLiveActivityRacingEnabled,
    "androidLiveActivityRacingEnabled",
  ),
  iosBrowserPinch: row("kuvo_iosBrowserPinch", null),
  iosDisallowOverscroll: row("kuvo_iosDisallowOverscroll", null),
  browserReverseNavigationSwipe: row("kuvo_browserReverseNavigationSwipe", "browserReverseNavigationSwipe"),
  browserCenterEditingTextField: row("kuvo_browserCenterEditingTextField", "browserCenterEditingTextField"),
  browserExtendHeightForKeyboard: row("kuvo_browserExtendHeightForKeyboard", "browserExtendHeightForKeyboard"),
  loadBarBrowser: row("kuvo_loadBarBrowser", "changeLoadBarBrowser"),
  restoreScrollAfterReload: row("kuvo_restoreScrollAfterReload", "restoreScrollAfterReload"),
  highRefreshRateEnabled: row("kuvo_highRefreshRateEnabled", null),
  useTabsFullBrowser: row("kuvo_useTabsInFullBrowser", "changeUseTabsFullBrowser"),
  useTabsHideFeature: row("kuvo_useTabsHideFeature", "changeUseTabsHideFeature"),
  tabsHideBarColor: row("kuvo_tabsHideBarColor", "changeTabsHideBarColor"),
  showTabLockWarnings: row("kuvo_showTabLockWarnings", "showTabLockWarnings"),
  fullLockNavigationAttemptOpensNewTab: row(
    "kuvo_fullLockNavigationAttemptOpensNewTab",
    "fullLockNavigationAttemptOpensNewTab",
  ),
  lockedTabsNavigationExceptions: own<string[][], null>(
    [],
    async () =>
      readStoredList("tab_lock_exceptions_unreadable", await prefs.getLockedTabsNavigationExceptions(), listOf(text)),
    (pairs) => prefs.setLockedTabsNavigationExceptions(writeJson(pairs)),
    null,
  ),
  fullScreenRemovesWidgets: row("kuvo_fullScreenRemovesWidgets", "fullScreenRemovesWidgets"),
  fullScreenRemovesChat: row("kuvo_fullScreenRemovesChat", "fullScreenRemovesChat"),
  fullScreenExtraCloseButton: row("kuvo_fullScreenExtraCloseButton", "fullScreenExtraCloseButton"),
  fullScreenExtraReloadButton: row("kuvo_fullScreenExtraReloadButton", "fullScreenExtraReloadButton"),
  fullScreenOverNotch: row("kuvo_fullScreenOverNotch", "fullScreenOverNotch"),
  fullScreenOverBottom: row("kuvo_fullScreenOverBottom", "fullScreenOverBottom"),
  fullScreenOverSides: row("kuvo_fullScreenOverSides", "fullScreenOverSides"),
  fullScreenHeaderDoubleTap: row("kuvo_fullScreenHeaderDoubleTap", "fullScreenHeaderDoubleTap"),
  fullScreenByShortTap: row("kuvo_fullScreenByShortTap", "fullScreenByShortTap"),
  fullScreenByLongTap: row("kuvo_fullScreenByLongTap", "fullScreenByLongTap", false),
  fullScreenByNotificationTap: row("kuvo_fullScreenByNotificationTap", "fullScreenByNotificationTap"),
  fullScreenByShortChainingTap: row("kuvo_fullScreenByShortChainingTap", "fullScreenByShortChainingTap"),
  fullScreenByLongChainingTap: row("kuvo_fullScreenByLongChainingTap", "fullScreenByLongChainingTap"),
  fullScreenByDeepLinkTap: row("kuvo_fullScreenByDeepLinkTap", "fullScreenByDeepLinkTap"),
  newTabByDeepLinkTap: row("kuvo_newTabByDeepLinkTap", "newTabByDeepLinkTap"),
  fullScreenByQuickItemTap: row("kuvo_fullScreenByQuickItemTap", "fullScreenByQuickItemTap"),
  fullScreenIncludesKUVOButtonTap: row("kuvo_fullScreenIncludesKUVOButtonTap", "fullScreenIncludesKUVOButtonTap"),
  lifeNotificationTapAction: row("kuvo_lifeNotificationTapAction", "lifeNotificationTapAction"),
  drugsNotificationTapAction: row("kuvo_drugsNotificationTapAction", "drugsNotificationTapAction"),
  medicalNotificationTapAction: row("kuvo_medicalNotificationTapAction", "medicalNotificationTapAction"),
  boosterNotificationTapAction: row("kuvo_BoosterNotificationTapAction", "boosterNotificationTapAction"),
  travelNotificationTapAction: row("kuvo_travelNotificationTapAction", "travelNotificationTapAction"),
  travelLiveActivityTapAction: row("kuvo_travelLiveActivityTapAction", "travelLiveActivityTapAction"),
  browserRefreshMethod: choice<BrowserRefreshSetting, "changeBrowserRefreshMethod">(
    "both",
    ["icon", "pull", "both"],
    prefs.getBrowserRefreshMethod,
    prefs.setBrowserRefreshMethod,
    "changeBrowserRefreshMethod",
  ),
  browserShowNavArrowsAppbar: row("kuvo_browserShowNavArrowsAppbar", "browserShowNavArrowsAppbar"),
  onBackButtonAppExit: row("kuvo_onBackButtonAppExit", "changeOnAppExit", "ask"),
  chatRemoveEnabled: row("kuvo_chatRemovalEnabled", "changeChatRemoveEnabled"),
  highlightChat: row("kuvo_highlightChat", "changeHighlightChat"),
  highlightColor: row("kuvo_highlightColor", "changeHighlightColor"),
  highlightWordList: row("kuvo_highlightChatWordsList", "changeHighlightWordList"),
  removeAirplane: row("kuvo_removeAirplane", "changeRemoveAirplane"),
  androidFastKeyboard: row("kuvo_androidFastKeyboard", "androidFastKeyboard"),
  removeForeignItemsDetails: row("kuvo_removeForeignItemsDetails", "removeForeignItemsDetails"),
  preventBasketKeyboard: row("kuvo_preventBasketKeyboard", "preventBasketKeyboard"),
  cityShopsBuyMaxEnabled: row("kuvo_cityShopsBuyMaxEnabled", "cityShopsBuyMaxEnabled"),
  foreignStocksBuyMaxEnabled: row("kuvo_foreignStocksBuyMaxEnabled", "foreignStocksBuyMaxEnabled"),
  removeTravelQuickReturnButton: row("kuvo_removeTravelQuickReturnButton", "removeTravelQuickReturnButton"),
  extraPlayerInformation: row("kuvo_extraPlayerInformation", "changeExtraPlayerInformation", false),
  shareAttackOptions: row("kuvo_shareAttackOptions", "shareOptions"),
  ffScouterEnabledStatus: row("kuvo_ffScouterEnabledStatus", "ffScouterEnabledStatus"),
  preferFFScouterOverEstimated: row("kuvo_preferFFScouterOverEstimated", "preferFFScouterOverEstimated"),
  ffsOverrideSpyMonths: row("kuvo_ffsOverrideSpyMonths", "ffsOverrideSpyMonths"),
  ovikStatsEnabledStatus: row("kuvo_ovikStatsEnabledStatus", "ovikStatsEnabledStatus", 0),
  friendlyFactions: own<FriendlyFaction[], "setFriendlyFactions">(
    [],
    async () => readStoredList("friendly_factions_unreadable", await prefs.getFriendlyFactions(), FriendlyFaction),
    (factions) => prefs.setFriendlyFactions(writeJson(factions.map(FriendlyFaction.toJson))),
    "setFriendlyFactions",
  ),
  notesWidgetEnabledProfile: row("kuvo_notesWidgetEnabledProfile", "changeNotesWidgetEnabledProfile"),
  notesWidgetEnabledProfileWhenEmpty: row(
    "kuvo_notesWidgetEnabledProfileWhenEmpty",
    "changeNotesWidgetEnabledProfileWhenEmpty",
  ),
  extraPlayerNetworth: row("kuvo_extraPlayerNetworth", "changeExtraPlayerNetworth"),
  bountyAlertEnabled: row("kuvo_bountyAlertEnabled", "changeBountyAlertEnabled"),
  hitInMiniProfileOpensNewTab: row("kuvo__hitInMiniProfileOpensNewTab", "hitInMiniProfileOpensNewTab"),
  hitInMiniProfileOpensNewTabAndChangeTab: row(
    "kuvo__hitInMiniProfileOpensNewTabAndChangeTab",
    "hitInMiniProfileOpensNewTabAndChangeTab",
    false,
  ),
  removeNotificationsOnLaunch: row("kuvo_removeNotificationsOnLaunch", "changeRemoveNotificationsOnLaunch"),
  currentTimeFormat: own<TimeFormatSetting, "changeTimeFormat">(
    "h24",
    async () => ((await prefs.getDefaultTimeFormat()) === "12" ? "h12" : "h24"),
    (format) => prefs.setDefaultTimeFormat(format === "h12" ? "12" : "24"),
    "changeTimeFormat",
  ),
  currentTimeZone: own<TimeZoneSetting, "changeTimeZone">(
    "localTime",
    async () => ((await prefs.getDefaultTimeZone()) === "zendra" ? "zendraTime" : "localTime"),
    (zone) => prefs.setDefaultTimeZone(zone === "zendraTime" ? "zendra" : "local"),
    "changeTimeZone",
  ),
  naturalNerveBarSource: own<NaturalNerveBarSource, "naturalNerveBarSource">(
    "ovik",
    async () => nerveBarSources[await prefs.getNaturalNerveBarSource()] ?? "off",
    (source) => prefs.setNaturalNerveBarSource(source.toLowerCase()),
    "naturalNerveBarSource",
  ),
  discreetNotifications: row("kuvo_discreteNotifications", "discreetNotifications"),
  showDateInClock: row("kuvo_showDateInClockString", "changeShowDateInClock"),
  showSecondsInClock: row("kuvo_showSecondsInClock", "changeShowSecondsInClock"),
  appBarTop: own(
    true,
    async () => (await prefs.getAppBarPosition()) === "top",
    (top) => prefs.setAppBarPosition(top ? "top" : "bottom"),
    "changeAppBarTop",
  ),
  oCrimesEnabled: row("kuvo_OCrimesEnabled", null),
  oCrimeDisregarded: row("kuvo_OCrimeDisregarded", "changeOCrimeDisregarded"),
  oCrimeLastKnown: row("kuvo_OCrimeLastKnown", "oCrimeLastKnown"),
  playerInOCv2: row("kuvo_PlayerAlreadyInOCv2", "playerInOCv2"),
  showAllRentedOutProperties: row("kuvo_showAllRentedOutProperties", "showAllRentedOutProperties", true),
  allowScreenRotation: row("kuvo_allowScreenRotation", null),
  lifeBarOption: row("kuvo_LifeBarOption", "changeLifeBarOption"),
  educationBarEnabled: row("kuvo_educationBarEnabled", "educationBarEnabled"),
  virusBarEnabled: row("kuvo_virusBarEnabled", "virusBarEnabled"),
  colorCodedStatusCard: row("kuvo_colorCodedStatusCard", "colorCodedStatusCard"),
  iosAllowLinkPreview: row("kuvo_allowIosLinkPreview", null),
  warnAboutExcessEnergy: row("kuvo_warnAboutExcessEnergy", "changeWarnAboutExcessEnergy"),
  warnAboutExcessEnergyThreshold: row("kuvo_warnAboutExcessEnergyThreshold", "changeWarnAboutExcessEnergyThreshold"),
  warnAboutChains: row("kuvo_warnAboutChains", "changeWarnAboutChains"),
  travelEnergyExcessWarning: row("kuvo_travelEnergyExcessWarning", "travelEnergyExcessWarning"),
  travelEnergyRangeWarningThreshold: own(
    { start: 10, end: 100 },
    prefs.getTravelEnergyRangeWarningRange,
    ({ start, end }) => prefs.setTravelEnergyRangeWarningRange(Math.trunc(start), Math.trunc(end)),
    "travelEnergyRangeWarningThreshold",
  ),
  travelNerveExcessWarning: row("kuvo_travelNerveExcessWarning", "travelNerveExcessWarning"),
  travelNerveExcessWarningThreshold: row("kuvo_travelNerveExcessWarningThreshold", "travelNerveExcessWarningThreshold"),
  travelLifeExcessWarning: row("kuvo_travelLifeExcessWarning", "travelLifeExcessWarning"),
  travelLifeExcessWarningThreshold: row("kuvo_travelLifeExcessWarningThreshold", "travelLifeExcessWarningThreshold"),
  travelDrugCooldownWarning: row("kuvo_travelDrugCooldownWarning", "travelDrugCooldownWarning"),
  travelDrugCooldownWarningThreshold: row(
    "kuvo_travelDrugCooldownWarningThreshold",
    "travelDrugCooldownWarningThreshold",
  ),
  travelBoosterCooldownWarning: row("kuvo_travelBoosterCooldownWarning", "travelBoosterCooldownWarning"),
  travelBoosterCooldownWarningThreshold: row(
    "kuvo_travelBoosterCooldownWarningThreshold",
    "travelBoosterCooldownWarningThreshold",
  ),
  travelWalletMoneyWarning: row("kuvo_travelWalletMoneyWarning", "travelWalletMoneyWarning"),
  travelWalletMoneyWarningThreshold: row("kuvo_travelWalletMoneyWarningThreshold", "travelWalletMoneyWarningThreshold"),
  terminalEnabled: row("kuvo_terminalEnabled", "changeTerminalEnabled"),
  rankedWarsInMenu: row("kuvo_rankedWarsInMenu", "changeRankedWarsInMenu"),
  rankedWarsInProfile: row("kuvo_rankedWarsInProfile", "changeRankedWarsInProfile", false),
  rankedWarsInProfileShowTotalHours: row(
    "kuvo_rankedWarsInProfileShowTotalHours",
    "changeRankedWarsInProfileShowTotalHours",
  ),
  stockExchangeInMenu: row("kuvo_stockExchangeInMenu", "changeStockExchangeInMenu"),
  foreignStockSellingFee: row("kuvo_foreignStockSellingFee", "changeForeignStockSellingFee"),
  iconsFiltered: row("kuvo_iconsFiltered", "changeIconsFiltered"),
  showCases: row("kuvo_showCases", null),
  travelTicket: choice<TravelTicket, "changeTravelTicket">(
    "private",
    travelTickets,
    prefs.getTravelTicket,
    prefs.setTravelTicket,
    "changeTravelTicket",
  ),
  foreignStocksDataProvider: row("kuvo_foreignStocksDataProvider", "foreignStocksDataProvider"),
  targetSkippingAll: row("kuvo_targetSkipping", "changeTargetSkippingAll"),
  targetSkippingFirst: row("kuvo_targetSkippingFirst", "changeTargetSkippingFirst", true),
  zendraStatsChartDateTime: row("kuvo_zendraStatsChartDateTime", "setZendraStatsChartDateTime"),
  zendraStatsChartEnabled: row("kuvo_zendraStatsChartEnabled", "setZendraStatsChartEnabled"),
  zendraStatsChartType: row("kuvo_zendraStatsChartType", "setZendraStatsChartType"),
  zendraStatsChartRange: row("kuvo_zendraStatsChartRange", "setZendraStatsChartRange"),
  zendraStatsChartInCollapsedMiscCard: row(
    "kuvo_zendraStatsChartInCollapsedMiscCard",
    "setZendraStatsChartInCollapsedMiscCard",
  ),
  zendraStatsChartShowBoth: row("kuvo_zendraStatsChartShowBoth", "setZendraStatsChartShowBoth"),
  retaliationSectionEnabled: row("kuvo_retaliationSectionEnabled", "setRetaliationSectionEnabled"),
  singleRetaliationOpensBrowser: row("kuvo_singleRetaliationOpensBrowser", "setSingleRetaliationOpensBrowser"),
  quickItemsEnabled: row("kuvo_quickItemsEnabled", "quickItemsEnabled"),
  quickItemsFactionEnabled: row("kuvo_quickItemsFactionEnabled", "quickItemsFactionEnabled"),
  syncZendraWebTheme: row("zendraVesk_syncTheme", "syncZendraWebTheme"),
  syncDeviceTheme: row("zendraVesk_syncDeviceTheme", "syncDeviceTheme"),
  darkThemeToSync: row("zendraVesk_themeToSync", "darkThemeToSyncFromWeb"),
  debugMessages: row("kuvo_debugMessages", "debugMessages"),
  shortcutsEnabledProfile: row("kuvo_enableShortcuts", "shortcutsEnabledProfile"),
  profileCheckAttackEnabled: row("kuvo_profileCheckAttackEnabled", "profileCheckAttackEnabled"),
  showShortcutEditIcon: row("kuvo_showShortcutEditIcon", "showShortcutEditIcon"),
  appwidgetDarkMode: row("kuvo_appwidgetDarkMode", "appwidgetDarkMode"),
  appwidgetRemoveShortcutsOneRowLayout: row(
    "kuvo_appwidgetRemoveShortcutsOneRowLayout",
    "appwidgetRemoveShortcutsOneRowLayout",
  ),
  appwidgetMoneyEnabled: row("kuvo_appwidgetMoneyEnabled", "appwidgetMoneyEnabled", false),
  appwidgetCooldownTapOpenBrowser: row("kuvo__appwidgetCooldownTapOpensBrowser", "appwidgetCooldownTapOpenBrowser"),
  appwidgetCooldownTapOpenBrowserDestination: row(
    "kuvo__appwidgetCooldownTapOpensBrowserDestination",
    "appwidgetCooldownTapOpenBrowserDestination",
  ),
  appwidgetRacingTapOpenBrowser: row("kuvo__appwidgetRacingTapOpensBrowser", "appwidgetRacingTapOpenBrowser"),
  exactPermissionDialogShownAndroid: row("kuvo_exactPermissionDialogShownAndroid", "exactPermissionDialogShownAndroid"),
  downloadActionShare: row("kuvo_downloadActionShare", "downloadActionShare"),
  zctClockHighlightsEvents: row("kuvo_zctClockHighlightsEvents", "zctClockHighlightsEvents"),
  showWikiInDrawer: row("kuvo_showWikiInDrawer", "showWikiInDrawer"),
  drawerSectionOrder: own<readonly string[], "drawerSectionOrder">(
    [],
    prefs.getDrawerSectionOrder,
    prefs.setDrawerSectionOrder,
    "drawerSectionOrder",
  ),
  drawerSectionHidden: own<readonly string[], "drawerSectionHidden">(
    [],
    prefs.getDrawerSectionHidden,
    prefs.setDrawerSectionHidden,
    "drawerSectionHidden",
  ),
  showMemoryInDrawer: row("kuvo_showMemoryInDrawer", "showMemoryInDrawer"),
  showMemoryInWebview: row("kuvo_showMemoryInWebview", "showMemoryInWebview"),
  joblessWarningEnabled: row("kuvo_joblessWarningEnabled", "changeJoblessWarningEnabled"),
};

/** Switches and texts from remote configuration: start value and key. They are never stored. */
export const remoteRows = {
  browserExtendHeightForKeyboardRemoteConfigAllowed: [true, "browser_extend_height_for_keyboard_allowed"],
  browserCenterEditingTextFieldRemoteConfigAllowed: [true, "browser_center_editing_text_field_allowed"],
  browserRestoreWebViewFocusRemoteConfigAllowed: [true, "browser_restore_webview_focus_allowed"],
  browserEnginePrewarmRemoteConfigAllowed: [true, "browser_engine_prewarm_allowed"],
  browserWebViewRecoveryRemoteConfigAllowed: [true, "browser_webview_recovery_allowed"],
  browserRenderProcessGoneRemoteConfigAllowed: [true, "browser_render_process_gone_allowed"],
  webviewCacheEnabledRemoteConfig: ["user", "use_browser_cache"],
  ffScouterEnabledStatusRemoteConfig: [true, "ffscouter_enabled"],
  ovikStatsEnabledStatusRemoteConfig: [true, "ovik_stats_enabled"],
  ovikUploadEnabledRemoteConfig: [true, "ovik_upload_enabled"],
  prometheusUploadEnabledRemoteConfig: [true, "prometheus_upload_enabled"],
  backupPrefsEnabledStatusRemoteConfig: [true, "prefs_backup_enabled"],
  zendraExchangeEnabledStatusRemoteConfig: [true, "zendraexchange_enabled"],
  quickItemsInventoryCheckEnabled: [true, "quick_items_inventory_check_enabled"],
  kuvoUpdateDetailsRC: ["", "kuvo_update_details"],
  reviveWolverinesPrice: ["1 million or 1 Xanax each", "revive_wolverines"],
  reviveMidnightPrice: ["1.8 million or 2 Xanax each", "revive_midnight"],
  reviveNukePrice: ["1.8 million or 2 Xanax each", "revive_nuke"],
  reviveUhcPrice: ["1.8 million or 2 Xanax each", "revive_uhc"],
  reviveWtfPrice: ["1.8 million or 2 Xanax each", "revive_wtf"],
  reviveCombatReadyPrice: ["1.5 million or 2 Xanax", "revive_combat_ready"],
} satisfies Record<string, [boolean | string, string]>;
