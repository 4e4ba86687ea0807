/** The settings that `SettingsProvider` holds: one definition per field, in loading order. */

import type { BrowserRefreshSetting } from "../models/browser/browser_refresh_setting.ts";
import type { TimeFormatSetting, TimeZoneSetting } from "../models/clock_settings.ts";
import { parseStoredLaunchSection } from "../models/drawer_section.ts";
import { FriendlyFaction } from "../models/friendly_faction.ts";
import { BountiesModel } from "../models/page_tools/bounties_model.ts";
import { JailModel } from "../models/page_tools/jail_model.ts";
import { listOf, type RecordType, text } from "../models/record.ts";
import type { SpiesSource } from "../models/spies_source.ts";
import type { TradePriceProvider } from "../models/trades/trade_price_provider.ts";
import { type TravelTicket, travelTicketNames } from "../models/travel/travel_ticket.ts";
import { allNotificationTypes, type NotificationType } from "../services/exact_alarms.ts";
import { getNotificationChannelsModifiers } from "../services/notification_channels.ts";
import { getRawAccessors, prefs } from "../services/prefs.ts";
import type { SettingKey } from "../services/prefs_table.ts";
import { parseStoredListSavingUnreadable } from "../services/stored_list.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { createChoiceField, createCustomField, createStoredField } from "./settings_holder.ts";

/** Whether links open in the in-app browser or in the system's browser. */
export type BrowserSetting = "app" | "external";
/** The site that is asked for the user's natural nerve bar, or "off". */
export type NaturalNerveBarSource = "off" | "zendraStats" | "ovik";

const nerveBarSourceByStoredText: Record<string, NaturalNerveBarSource> = { ovik: "ovik", zendrastats: "zendraStats" };

/** Defines whether a reminder is a notification, an alarm or a timer. */
function createNotificationTypeField(key: `kuvo_${string}NotificationType` & SettingKey) {
  const { read, write } = getRawAccessors(key);
  return createCustomField<NotificationType>(
    "notification",
    async () => allNotificationTypes[Number(await read())] ?? "notification",
    (type) => write(String(allNotificationTypes.indexOf(type))),
  );
}
/** Defines a setting that is an object in memory and JSON text in the store. */
function createJsonField<T, S extends string | undefined = undefined>(
  { createEmptyRecord, fromJson, toJson }: Pick<RecordType<T>, "createEmptyRecord" | "fromJson" | "toJson">,
  read: () => Promise<string>,
  write: (text: string) => Promise<void>,
  setterName?: S,
) {
  const loadValue = async () => fromJson(readJsonObject((await read()) || "{}"));
  return createCustomField<T, S>(
    createEmptyRecord(),
    loadValue,
    (value) => write(writeJson(toJson(value))),
    setterName,
  );
}
/** Defines an alarm's lead time in minutes, at least 1. Older versions stored 0 for the shortest time. */
function createAlarmLeadMinutesField(key: "kuvo_rankedWarAlarmAhead" | "kuvo_raceStartAlarmAhead") {
  const { read, write } = getRawAccessors(key);
  return createCustomField<number>(1, async () => (await read()) || 1, write);
}
/**
 * Defines how many events or messages the dashboard shows, from 3 to 100. Limits the stored number, because a backup
 * from another device may contain any.
 */
function createMaxShownEntriesField(key: "kuvo_eventsShowNumber" | "kuvo_messagesShowNumber") {
  const { read, write } = getRawAccessors(key);
  return createCustomField<number>(25, async () => Math.min(Math.max(await read(), 3), 100), write);
}

export const settingFields = {
  /** Time of the last profile upload to the alert server, in epoch milliseconds; 0: an upload is due. */
  lastAppUse: createStoredField("kuvo_lastAppUse", "updateLastUsed"),
  currentBrowser: createChoiceField<BrowserSetting, "changeBrowser">(
    "app",
    ["app", "external"],
    prefs.getDefaultBrowser,
    prefs.setDefaultBrowser,
    "changeBrowser",
  ),
  defaultSection: createCustomField(
    "profile",
    async () => parseStoredLaunchSection(await prefs.getDefaultSection()),
    prefs.setDefaultSection,
    "changeDefaultSection",
  ),
  vibration: createCustomField(
    "medium",
    async () => (await getNotificationChannelsModifiers()).name,
    prefs.setVibrationPattern,
    "changeVibration",
  ),
  manualAlarmSound: createStoredField("kuvo_manualAlarmSound"),
  manualAlarmVibration: createStoredField("kuvo_manualAlarmVibration"),
  disableTravelSection: createStoredField("kuvo_disableTravelSection", "changeDisableTravelSection"),
  restoreSessionCookie: createStoredField("kuvo_restoreSessionCookie"),
  webviewCacheEnabled: createStoredField("kuvo_webviewCacheEnabled"),
  disableUpdateDialog: createStoredField("kuvo_updateDialogDisabled"),
  androidBrowserScale: createStoredField("kuvo_androidBrowserScale", "setAndroidBrowserScale"),
  androidBrowserTextZoom: createStoredField("kuvo_androidBrowserTextZoom", "changeAndroidBrowserTextZoom"),
  androidLiveActivitiesTravelEnabled: createStoredField(
    "kuvo_androidLiveActivityTravelEnabled",
    "androidLiveActivityTravelEnabled",
  ),
  androidLiveActivitiesRacingEnabled: createCustomField(
    false,
    prefs.getAndroidLiveActivityRacingEnabled,
    prefs.setAndroidLiveActivityRacingEnabled,
    "androidLiveActivityRacingEnabled",
  ),
  iosBrowserPinch: createStoredField("kuvo_iosBrowserPinch", null),
  iosDisallowOverscroll: createStoredField("kuvo_iosDisallowOverscroll", null),
  browserReverseNavigationSwipe: createStoredField("kuvo_browserReverseNavigationSwipe"),
  browserCenterEditingTextField: createStoredField("kuvo_browserCenterEditingTextField"),
  browserExtendHeightForKeyboard: createStoredField("kuvo_browserExtendHeightForKeyboard"),
  loadBarBrowser: createStoredField("kuvo_loadBarBrowser", "changeLoadBarBrowser"),
  restoreScrollAfterReload: createStoredField("kuvo_restoreScrollAfterReload"),
  highRefreshRateEnabled: createStoredField("kuvo_highRefreshRateEnabled", null),
  useTabsFullBrowser: createStoredField("kuvo_useTabsInFullBrowser", "changeUseTabsFullBrowser"),
  useTabsHideFeature: createStoredField("kuvo_useTabsHideFeature", "changeUseTabsHideFeature"),
  tabsHideBarColor: createStoredField("kuvo_tabsHideBarColor", "changeTabsHideBarColor"),
  showTabLockWarnings: createStoredField("kuvo_showTabLockWarnings"),
  fullLockNavigationAttemptOpensNewTab: createStoredField("kuvo_fullLockNavigationAttemptOpensNewTab"),
  lockedTabsNavigationExceptions: createCustomField<string[][], null>(
    [],
    async () =>
      parseStoredListSavingUnreadable(
        "tab_lock_exceptions_unreadable",
        await prefs.getLockedTabsNavigationExceptions(),
        listOf(text),
      ),
    (pairs) => prefs.setLockedTabsNavigationExceptions(writeJson(pairs)),
    null,
  ),
  fullScreenRemovesWidgets: createStoredField("kuvo_fullScreenRemovesWidgets"),
  fullScreenRemovesChat: createStoredField("kuvo_fullScreenRemovesChat"),
  fullScreenExtraCloseButton: createStoredField("kuvo_fullScreenExtraCloseButton"),
  fullScreenExtraReloadButton: createStoredField("kuvo_fullScreenExtraReloadButton"),
  fullScreenOverNotch: createStoredField("kuvo_fullScreenOverNotch"),
  fullScreenOverBottom: createStoredField("kuvo_fullScreenOverBottom"),
  fullScreenOverSides: createStoredField("kuvo_fullScreenOverSides"),
  fullScreenHeaderDoubleTap: createStoredField("kuvo_fullScreenHeaderDoubleTap"),
  fullScreenByShortTap: createStoredField("kuvo_fullScreenByShortTap"),
  fullScreenByLongTap: createStoredField("kuvo_fullScreenByLongTap"),
  fullScreenByNotificationTap: createStoredField("kuvo_fullScreenByNotificationTap"),
  fullScreenByShortChainingTap: createStoredField("kuvo_fullScreenByShortChainingTap"),
  fullScreenByLongChainingTap: createStoredField("kuvo_fullScreenByLongChainingTap"),
  fullScreenByDeepLinkTap: createStoredField("kuvo_fullScreenByDeepLinkTap"),
  newTabByDeepLinkTap: createStoredField("kuvo_newTabByDeepLinkTap"),
  fullScreenByQuickItemTap: createStoredField("kuvo_fullScreenByQuickItemTap"),
  fullScreenIncludesKUVOButtonTap: createStoredField("kuvo_fullScreenIncludesKUVOButtonTap"),
  lifeNotificationTapAction: createStoredField("kuvo_lifeNotificationTapAction"),
  drugsNotificationTapAction: createStoredField("kuvo_drugsNotificationTapAction"),
  medicalNotificationTapAction: createStoredField("kuvo_medicalNotificationTapAction"),
  boosterNotificationTapAction: createStoredField("kuvo_BoosterNotificationTapAction"),
  travelNotificationTapAction: createStoredField("kuvo_travelNotificationTapAction"),
  travelLiveActivityTapAction: createStoredField("kuvo_travelLiveActivityTapAction"),
  browserRefreshMethod: createChoiceField<BrowserRefreshSetting, "changeBrowserRefreshMethod">(
    "both",
    ["icon", "pull", "both"],
    prefs.getBrowserRefreshMethod,
    prefs.setBrowserRefreshMethod,
    "changeBrowserRefreshMethod",
  ),
  browserShowNavArrowsAppbar: createStoredField("kuvo_browserShowNavArrowsAppbar"),
  /** Whether the back button on a drawer section closes the app ("exit") or opens the drawer ("stay"). */
  onBackButtonAppExit: createStoredField("kuvo_onBackButtonAppExit", "changeOnAppExit"),
  chatRemoveEnabled: createStoredField("kuvo_chatRemovalEnabled", "changeChatRemoveEnabled"),
  highlightChat: createStoredField("kuvo_highlightChat", "changeHighlightChat"),
  highlightColor: createStoredField("kuvo_highlightColor", "changeHighlightColor"),
  highlightWordList: createStoredField("kuvo_highlightChatWordsList", "changeHighlightWordList"),
  /** Whether the game's flight animation is hidden. */
  removeAirplane: createStoredField("kuvo_removeAirplane", "changeRemoveAirplane"),
  /** Whether the on-screen keyboard covers the web page instead of resizing it. */
  androidFastKeyboard: createStoredField("kuvo_androidFastKeyboard"),
  removeForeignItemsDetails: createStoredField("kuvo_removeForeignItemsDetails"),
  preventBasketKeyboard: createStoredField("kuvo_preventBasketKeyboard"),
  /** Quick crimes in their stored format, which `getQuickCrimes()` parses. */
  quickCrimeTexts: createStoredField("kuvo_activeCrimesList"),
  cityFinderEnabled: createStoredField("kuvo_cityFinderActive"),
  jailFilter: createJsonField(JailModel, prefs.getJailModel, prefs.setJailModel),
  bountiesFilter: createJsonField(BountiesModel, prefs.getBountiesModel, prefs.setBountiesModel),
  cityShopsBuyMaxEnabled: createStoredField("kuvo_cityShopsBuyMaxEnabled"),
  foreignStocksBuyMaxEnabled: createStoredField("kuvo_foreignStocksBuyMaxEnabled"),
  removeTravelQuickReturnButton: createStoredField("kuvo_removeTravelQuickReturnButton"),
  /** Whether the browser adds what the app knows about a player to the player's profile page in the game. */
  extraPlayerInformation: createStoredField("kuvo_extraPlayerInformation", "changeExtraPlayerInformation"),
  /** The optional lines in messages that share an attack target: "estimates", "spies" and "ffscouter". */
  shareAttackOptions: createStoredField("kuvo_shareAttackOptions", "shareOptions"),
  /** -1: the user hasn't decided yet; 0: off; 1: on. */
  ffScouterEnabledStatus: createStoredField("kuvo_ffScouterEnabledStatus"),
  preferFFScouterOverEstimated: createStoredField("kuvo_preferFFScouterOverEstimated"),
  /** Spied battle stats of at least this many months' age are replaced by FFScouter's estimate; 0: never. */
  ffsOverrideSpyMonths: createStoredField("kuvo_ffsOverrideSpyMonths"),
  ovikStatsEnabledStatus: createStoredField("kuvo_ovikStatsEnabledStatus"),
  autoBackupReminderEnabled: createStoredField("kuvo_autoBackupReminderEnabled"),
  friendlyFactions: createCustomField<FriendlyFaction[], "setFriendlyFactions">(
    [],
    async () =>
      parseStoredListSavingUnreadable(
        "friendly_factions_unreadable",
        await prefs.getFriendlyFactions(),
        FriendlyFaction,
      ),
    (factions) => prefs.setFriendlyFactions(writeJson(factions.map(FriendlyFaction.toJson))),
    "setFriendlyFactions",
  ),
  notesWidgetEnabledProfile: createStoredField("kuvo_notesWidgetEnabledProfile", "changeNotesWidgetEnabledProfile"),
  notesWidgetEnabledProfileWhenEmpty: createStoredField(
    "kuvo_notesWidgetEnabledProfileWhenEmpty",
    "changeNotesWidgetEnabledProfileWhenEmpty",
  ),
  extraPlayerNetworth: createStoredField("kuvo_extraPlayerNetworth", "changeExtraPlayerNetworth"),
  bountyAlertEnabled: createStoredField("kuvo_bountyAlertEnabled", "changeBountyAlertEnabled"),
  hitInMiniProfileOpensNewTab: createStoredField("kuvo__hitInMiniProfileOpensNewTab"),
  hitInMiniProfileOpensNewTabAndChangeTab: createStoredField("kuvo__hitInMiniProfileOpensNewTabAndChangeTab"),
  removeNotificationsOnLaunch: createStoredField(
    "kuvo_removeNotificationsOnLaunch",
    "changeRemoveNotificationsOnLaunch",
  ),
  currentTimeFormat: createCustomField<TimeFormatSetting, "changeTimeFormat">(
    "h24",
    async () => ((await prefs.getDefaultTimeFormat()) === "12" ? "h12" : "h24"),
    (format) => prefs.setDefaultTimeFormat(format === "h12" ? "12" : "24"),
    "changeTimeFormat",
  ),
  currentTimeZone: createCustomField<TimeZoneSetting, "changeTimeZone">(
    "localTime",
    async () => ((await prefs.getDefaultTimeZone()) === "zendra" ? "zendraTime" : "localTime"),
    (zone) => prefs.setDefaultTimeZone(zone === "zendraTime" ? "zendra" : "local"),
    "changeTimeZone",
  ),
  naturalNerveBarSource: createCustomField<NaturalNerveBarSource>(
    "ovik",
    async () => nerveBarSourceByStoredText[await prefs.getNaturalNerveBarSource()] ?? "off",
    (source) => prefs.setNaturalNerveBarSource(source.toLowerCase()),
  ),
  useNukeRevive: createStoredField("kuvo_useNukeRevive"),
  useUhcRevive: createStoredField("kuvo_useUhcRevive"),
  useWtfRevive: createStoredField("kuvo_useWtfRevive"),
  useMidnightXRevive: createStoredField("kuvo_useMidnightXRevive"),
  useWolverinesRevive: createStoredField("kuvo_useWolverinesRevive"),
  useCombatReadyRevive: createStoredField("kuvo_useCombatReadyRevive"),
  spiesSource: createCustomField<SpiesSource>(
    "ovik",
    async () => ((await prefs.getSpiesSource()) === "ovik" ? "ovik" : "zendraStats"),
    (source) => prefs.setSpiesSource(source.toLowerCase()),
  ),
  /** Whether players who are unknown to the chosen spies source are looked up in the other one. */
  allowMixedSpiesSources: createStoredField("kuvo_allowMixedSpiesSources"),
  discreetNotifications: createStoredField("kuvo_discreteNotifications"),
  showDateInClock: createStoredField("kuvo_showDateInClockString", "changeShowDateInClock"),
  showSecondsInClock: createStoredField("kuvo_showSecondsInClock", "changeShowSecondsInClock"),
  appBarTop: createCustomField(
    true,
    async () => (await prefs.getAppBarPosition()) === "top",
    (top) => prefs.setAppBarPosition(top ? "top" : "bottom"),
    "changeAppBarTop",
  ),
  oCrimesEnabled: createStoredField("kuvo_OCrimesEnabled", null),
  /** Due time of the organized crime that the user has hidden on the dashboard, in epoch milliseconds; 0: none. */
  oCrimeDisregarded: createStoredField("kuvo_OCrimeDisregarded", "changeOCrimeDisregarded"),
  /** Due time of the last organized crime in the user's events, in epoch milliseconds; 0: none. */
  oCrimeLastKnown: createStoredField("kuvo_OCrimeLastKnown"),
  playerInOCv2: createStoredField("kuvo_PlayerAlreadyInOCv2"),
  showAllRentedOutProperties: createStoredField("kuvo_showAllRentedOutProperties"),
  allowScreenRotation: createStoredField("kuvo_allowScreenRotation", null),
  /** What a tap on the life bar opens: the medical items in the "inventory" or of the "faction", or "ask". */
  lifeBarOption: createStoredField("kuvo_LifeBarOption", "changeLifeBarOption"),
  educationBarEnabled: createStoredField("kuvo_educationBarEnabled"),
  virusBarEnabled: createStoredField("kuvo_virusBarEnabled"),
  colorCodedStatusCard: createStoredField("kuvo_colorCodedStatusCard"),
  iosAllowLinkPreview: createStoredField("kuvo_allowIosLinkPreview", null),
  warnAboutExcessEnergy: createStoredField("kuvo_warnAboutExcessEnergy", "changeWarnAboutExcessEnergy"),
  warnAboutExcessEnergyThreshold: createStoredField(
    "kuvo_warnAboutExcessEnergyThreshold",
    "changeWarnAboutExcessEnergyThreshold",
  ),
  warnAboutChains: createStoredField("kuvo_warnAboutChains", "changeWarnAboutChains"),
  travelEnergyExcessWarning: createStoredField("kuvo_travelEnergyExcessWarning"),
  travelEnergyRangeWarningThreshold: createCustomField(
    { start: 10, end: 100 },
    prefs.getTravelEnergyRangeWarningRange,
    ({ start, end }) => prefs.setTravelEnergyRangeWarningRange(Math.trunc(start), Math.trunc(end)),
  ),
  travelNerveExcessWarning: createStoredField("kuvo_travelNerveExcessWarning"),
  travelNerveExcessWarningThreshold: createStoredField("kuvo_travelNerveExcessWarningThreshold"),
  travelLifeExcessWarning: createStoredField("kuvo_travelLifeExcessWarning"),
  travelLifeExcessWarningThreshold: createStoredField("kuvo_travelLifeExcessWarningThreshold"),
  travelDrugCooldownWarning: createStoredField("kuvo_travelDrugCooldownWarning"),
  /** Before a flight, the app warns if the drug cooldown ends within this many hours. */
  travelDrugCooldownWarningThreshold: createStoredField("kuvo_travelDrugCooldownWarningThreshold"),
  travelBoosterCooldownWarning: createStoredField("kuvo_travelBoosterCooldownWarning"),
  /** Before a flight, the app warns if the booster cooldown ends within this many hours. */
  travelBoosterCooldownWarningThreshold: createStoredField("kuvo_travelBoosterCooldownWarningThreshold"),
  travelWalletMoneyWarning: createStoredField("kuvo_travelWalletMoneyWarning"),
  tradeCalculatorEnabled: createStoredField("kuvo_tradeCalculatorActive"),
  tradePriceProvider: createCustomField<TradePriceProvider>(
    "none",
    prefs.getTradePriceProvider,
    prefs.setTradePriceProvider,
  ),
  tradeProfitsShown: createStoredField("kuvo_zendraExchangeProfitActive"),
  vaultShareEnabled: createStoredField("kuvo_vaultShareEnabled"),
  travelWalletMoneyWarningThreshold: createStoredField("kuvo_travelWalletMoneyWarningThreshold"),
  terminalEnabled: createStoredField("kuvo_terminalEnabled", "changeTerminalEnabled"),
  rankedWarsInMenu: createStoredField("kuvo_rankedWarsInMenu", "changeRankedWarsInMenu"),
  rankedWarsInProfile: createStoredField("kuvo_rankedWarsInProfile", "changeRankedWarsInProfile"),
  rankedWarsInProfileShowTotalHours: createStoredField(
    "kuvo_rankedWarsInProfileShowTotalHours",
    "changeRankedWarsInProfileShowTotalHours",
  ),
  stockExchangeInMenu: createStoredField("kuvo_stockExchangeInMenu", "changeStockExchangeInMenu"),
  /** Fee in percent that the user pays when selling items from abroad. */
  foreignStockSellingFee: createStoredField("kuvo_foreignStockSellingFee", "changeForeignStockSellingFee"),
  /** Ids of the status icons that the dashboard hides. */
  iconsFiltered: createStoredField("kuvo_iconsFiltered", "changeIconsFiltered"),
  /** Ids of the steps of guided tours that the user has seen. */
  showCases: createStoredField("kuvo_showCases", null),
  travelTicket: createChoiceField<TravelTicket, "changeTravelTicket">(
    "private",
    travelTicketNames,
    prefs.getTravelTicket,
    prefs.setTravelTicket,
    "changeTravelTicket",
  ),
  foreignStocksDataProvider: createStoredField("kuvo_foreignStocksDataProvider"),
  /** Number of items that the user can carry on a flight. */
  stockCapacity: createStoredField("kuvo_stockCapacity"),
  showArrivalTime: createStoredField("kuvo_showArrivalTime"),
  showBarsCooldownAnalysis: createStoredField("kuvo_showBarsCooldownAnalysis"),
  stockAutoFilterOnTravel: createStoredField("kuvo_stockAutoFilterOnTravel"),
  /**
   * Whether a series of attacks in the browser skips targets who can't be attacked now. The first target is skipped
   * only if `targetSkippingFirst` is on, too.
   */
  targetSkippingAll: createStoredField("kuvo_targetSkipping", "changeTargetSkippingAll"),
  targetSkippingFirst: createStoredField("kuvo_targetSkippingFirst", "changeTargetSkippingFirst"),
  zendraStatsChartDateTime: createStoredField("kuvo_zendraStatsChartDateTime", "setZendraStatsChartDateTime"),
  zendraStatsChartEnabled: createStoredField("kuvo_zendraStatsChartEnabled", "setZendraStatsChartEnabled"),
  zendraStatsChartType: createStoredField("kuvo_zendraStatsChartType", "setZendraStatsChartType"),
  zendraStatsChartRange: createStoredField("kuvo_zendraStatsChartRange", "setZendraStatsChartRange"),
  zendraStatsChartInCollapsedMiscCard: createStoredField(
    "kuvo_zendraStatsChartInCollapsedMiscCard",
    "setZendraStatsChartInCollapsedMiscCard",
  ),
  zendraStatsChartShowBoth: createStoredField("kuvo_zendraStatsChartShowBoth", "setZendraStatsChartShowBoth"),
  showTargetsNotes: createStoredField("kuvo_showTargetsNotes"),
  showBlankTargetsNotes: createStoredField("kuvo_showBlankTargetsNotes"),
  statsShareIncludeHiddenTargets: createStoredField("kuvo_statsShareIncludeHiddenTargets"),
  statsShareShowOnlyTotals: createStoredField("kuvo_statsShareShowOnlyTotals"),
  statsShareShowEstimatesIfNoSpyAvailable: createStoredField("kuvo_statsShareShowEstimatesIfNoSpyAvailable"),
  statsShareIncludeTargetsWithNoStatsAvailable: createStoredField("kuvo_statsShareIncludeTargetsWithNoStatsAvailable"),
  statsShareIncludeFFScouterFairFight: createStoredField("kuvo_statsShareIncludeFFScouterFairFight"),
  showOnlineFactionWarning: createStoredField("kuvo_showOnlineFactionWarning"),
  ovikTargetsEnabled: createStoredField("kuvo_ovikTargetsEnabled"),
  targetFinderSectionEnabled: createStoredField("kuvo_targetFinderSectionEnabled"),
  retaliationSectionEnabled: createStoredField("kuvo_retaliationSectionEnabled", "setRetaliationSectionEnabled"),
  singleRetaliationOpensBrowser: createStoredField(
    "kuvo_singleRetaliationOpensBrowser",
    "setSingleRetaliationOpensBrowser",
  ),
  quickItemsEnabled: createStoredField("kuvo_quickItemsEnabled"),
  quickItemsFactionEnabled: createStoredField("kuvo_quickItemsFactionEnabled"),
  quickItemsHideCount: createStoredField("kuvo_quickItemsHideInventoryCount"),
  quickItemsHoldToAdd: createStoredField("kuvo_quickItemsLongPressToAdd"),
  syncZendraWebTheme: createStoredField("zendraVesk_syncTheme"),
  syncDeviceTheme: createStoredField("zendraVesk_syncDeviceTheme"),
  darkThemeToSync: createStoredField("zendraVesk_themeToSync", "darkThemeToSyncFromWeb"),
  debugMessages: createStoredField("kuvo_debugMessages"),
  shortcutsEnabledProfile: createStoredField("kuvo_enableShortcuts"),
  /** Whether attack pages show the same information about the player as profile pages. */
  profileCheckAttackEnabled: createStoredField("kuvo_profileCheckAttackEnabled"),
  showShortcutEditIcon: createStoredField("kuvo_showShortcutEditIcon"),
  appwidgetDarkMode: createStoredField("kuvo_appwidgetDarkMode"),
  appwidgetRemoveShortcutsOneRowLayout: createStoredField("kuvo_appwidgetRemoveShortcutsOneRowLayout"),
  appwidgetMoneyEnabled: createStoredField("kuvo_appwidgetMoneyEnabled"),
  appwidgetCooldownTapOpenBrowser: createStoredField("kuvo__appwidgetCooldownTapOpensBrowser"),
  appwidgetCooldownTapOpenBrowserDestination: createStoredField("kuvo__appwidgetCooldownTapOpensBrowserDestination"),
  appwidgetRacingTapOpenBrowser: createStoredField("kuvo__appwidgetRacingTapOpensBrowser"),
  /** Permission for exact alarms. 0: not requested yet; 1: requested, the app now explains it; 2: never ask again. */
  exactPermissionDialogShownAndroid: createStoredField("kuvo_exactPermissionDialogShownAndroid"),
  /** Whether downloads are shared with another app instead of saved. */
  downloadActionShare: createStoredField("kuvo_downloadActionShare"),
  zctClockHighlightsEvents: createStoredField("kuvo_zctClockHighlightsEvents"),
  showWikiInDrawer: createStoredField("kuvo_showWikiInDrawer"),
  drawerSectionOrder: createCustomField<readonly string[]>(
    [],
    prefs.getDrawerSectionOrder,
    prefs.setDrawerSectionOrder,
  ),
  drawerSectionHidden: createCustomField<readonly string[]>(
    [],
    prefs.getDrawerSectionHidden,
    prefs.setDrawerSectionHidden,
  ),
  showMemoryInDrawer: createStoredField("kuvo_showMemoryInDrawer"),
  showMemoryInWebview: createStoredField("kuvo_showMemoryInWebview"),
  joblessWarningEnabled: createStoredField("kuvo_joblessWarningEnabled", "changeJoblessWarningEnabled"),
  showHeaderWallet: createStoredField("kuvo_showHeaderWallet"),
  showHeaderIcons: createStoredField("kuvo_showHeaderIcons"),
  dedicatedTravelCard: createStoredField("kuvo_dedicatedTravelCard"),
  hideProfileFab: createStoredField("kuvo_hideProfileFab"),
  eventsShowNumber: createMaxShownEntriesField("kuvo_eventsShowNumber"),
  messagesShowNumber: createMaxShownEntriesField("kuvo_messagesShowNumber"),
  expandEvents: createStoredField("kuvo_ExpandEvents"),
  expandMessages: createStoredField("kuvo_ExpandMessages"),
  expandBasicInfo: createStoredField("kuvo_ExpandBasicInfo"),
  expandNetworth: createStoredField("kuvo_ExpandNetworth"),
  profileSectionOrder: createStoredField("kuvo_ProfileSectionOrder"),
  /** The `...NotificationType` settings choose between notification, alarm and timer. */
  travelNotificationType: createNotificationTypeField("kuvo_travelNotificationType"),
  energyNotificationType: createNotificationTypeField("kuvo_energyNotificationType"),
  nerveNotificationType: createNotificationTypeField("kuvo_nerveNotificationType"),
  lifeNotificationType: createNotificationTypeField("kuvo_lifeNotificationType"),
  hospitalNotificationType: createNotificationTypeField("kuvo_hospitalNotificationType"),
  jailNotificationType: createNotificationTypeField("kuvo_jailNotificationType"),
  drugNotificationType: createNotificationTypeField("kuvo_drugNotificationType"),
  medicalNotificationType: createNotificationTypeField("kuvo_medicalNotificationType"),
  educationNotificationType: createNotificationTypeField("kuvo_educationNotificationType"),
  virusNotificationType: createNotificationTypeField("kuvo_virusNotificationType"),
  boosterNotificationType: createNotificationTypeField("kuvo_boosterNotificationType"),
  rankedWarNotificationType: createNotificationTypeField("kuvo_rankedWarNotificationType"),
  raceStartNotificationType: createNotificationTypeField("kuvo_raceStartNotificationType"),
  /** The "energy" reminder is due when the user has this much energy. */
  energyNotificationValue: createStoredField("kuvo_energyNotificationValue"),
  nerveNotificationValue: createStoredField("kuvo_nerveNotificationValue"),
  travelNotificationTitle: createStoredField("kuvo_travelNotificationTitle"),
  travelNotificationBody: createStoredField("kuvo_travelNotificationBody"),
  /** How early the reminder comes, as a code: "exact", or "0" to "4" for the times in `travelReminderLeadTimes`. */
  travelNotificationAhead: createStoredField("kuvo_travelNotificationAhead"),
  travelAlarmAhead: createStoredField("kuvo_travelAlarmAhead"),
  travelTimerAhead: createStoredField("kuvo_travelTimerAhead"),
  lootNotificationType: createNotificationTypeField("kuvo_lootNotificationType"),
  /** How early the reminder comes, as a code for one of the times in `src/pages/loot/lead_times.ts`. */
  lootNotificationAhead: createStoredField("kuvo_lootNotificationAhead"),
  lootAlarmAhead: createStoredField("kuvo_lootAlarmAhead"),
  lootTimerAhead: createStoredField("kuvo_lootTimerAhead"),
  lootTimerType: createStoredField("kuvo_lootTimerType"),
  /** Ids of the NPCs that the loot page hides. */
  lootFiltered: createStoredField("kuvo_lootFiltered"),
  /** How early the reminder comes, in seconds. All `...Ahead` settings below are in seconds, for alarms in minutes. */
  hospitalNotificationAhead: createStoredField("kuvo_hospitalNotificationAhead"),
  hospitalAlarmAhead: createStoredField("kuvo_hospitalAlarmAhead"),
  hospitalTimerAhead: createStoredField("kuvo_hospitalTimesAhead"),
  jailNotificationAhead: createStoredField("kuvo_jailNotificationAhead"),
  jailAlarmAhead: createStoredField("kuvo_jailAlarmAhead"),
  jailTimerAhead: createStoredField("kuvo_jailTimesAhead"),
  rankedWarNotificationAhead: createStoredField("kuvo_rankedWarNotificationAhead"),
  rankedWarAlarmAhead: createAlarmLeadMinutesField("kuvo_rankedWarAlarmAhead"),
  rankedWarTimerAhead: createStoredField("kuvo_rankedWarTimesAhead"),
  raceStartNotificationAhead: createStoredField("kuvo_raceStartNotificationAhead"),
  raceStartAlarmAhead: createAlarmLeadMinutesField("kuvo_raceStartAlarmAhead"),
  raceStartTimerAhead: createStoredField("kuvo_raceStartTimesAhead"),
  stakeoutsEnabled: createStoredField("kuvo_stakeoutsEnabled"),
  /** Stakeout notifications are paused until this time, in epoch milliseconds; 0: not paused. */
  stakeoutsSleepTime: createStoredField("kuvo_stakeoutsSleepTime"),
  /**
   * Maximum minutes since a player's previous fetch. After a longer gap, a stakeout's change may be old and isn't
   * reported.
   */
  stakeoutsFetchDelayLimit: createStoredField("kuvo_stakeoutsFetchDelayLimit"),
};

/**
 * Switches and texts that remote configuration sets, each with its default value and its key. They are never stored.
 */
export const remoteConfigDefaultsAndKeys = {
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
