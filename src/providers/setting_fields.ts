/** The settings that `SettingsProvider` holds: one definition per field, in loading order. */

import type { BrowserRefreshSetting } from "../models/browser/browser_refresh_setting.ts";
import type { TimeFormatSetting, TimeZoneSetting } from "../models/clock_settings.ts";
import { normalizeLaunchSection } from "../models/drawer_section.ts";
import { FriendlyFaction } from "../models/friendly_faction.ts";
import { BountiesModel } from "../models/page_tools/bounties_model.ts";
import { JailModel } from "../models/page_tools/jail_model.ts";
import { listOf, type RecordType, text } from "../models/record.ts";
import type { SpiesSource } from "../models/spies_source.ts";
import type { TradePriceProvider } from "../models/trades/trade_price_provider.ts";
import { type TravelTicket, travelTickets } from "../models/travel/travel_ticket.ts";
import { type NotificationType, notificationTypes } from "../services/exact_alarms.ts";
import { getNotificationChannelsModifiers } from "../services/notification_channels.ts";
import { getPlainAccessors, prefs } from "../services/prefs.ts";
import type { SettingKey } from "../services/prefs_table.ts";
import { readStoredList } from "../services/stored_list.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { choiceField, customField, storedField } from "./settings_holder.ts";

/** Whether links open in the in-app browser or in the system's browser. */
export type BrowserSetting = "app" | "external";
export type NaturalNerveBarSource = "off" | "zendraStats" | "ovik";

const nerveBarSources: Record<string, NaturalNerveBarSource> = { ovik: "ovik", zendrastats: "zendraStats" };

function notificationTypeField(key: `kuvo_${string}NotificationType` & SettingKey) {
  const { read, write } = getPlainAccessors(key);
  return customField<NotificationType>(
    "notification",
    async () => notificationTypes[Number(await read())] ?? "notification",
    (type) => write(String(notificationTypes.indexOf(type))),
  );
}
/** Defines a setting that is an object in memory and JSON text in the store. */
function jsonField<T, S extends string | undefined = undefined>(
  { empty, fromJson, toJson }: Pick<RecordType<T>, "empty" | "fromJson" | "toJson">,
  read: () => Promise<string>,
  write: (text: string) => Promise<void>,
  setter?: S,
) {
  const stored = async () => fromJson(readJsonObject((await read()) || "{}"));
  return customField<T, S>(empty(), stored, (value) => write(writeJson(toJson(value))), setter);
}
/** Defines an alarm's lead time in minutes, at least 1. Older versions stored 0 for the shortest time. */
function alarmLeadMinutesField(key: "kuvo_rankedWarAlarmAhead" | "kuvo_raceStartAlarmAhead") {
  const { read, write } = getPlainAccessors(key);
  return customField<number>(1, async () => (await read()) || 1, write);
}
/** Defines how many lines a card shows, from 3 to 100. A backup from another device may contain any number. */
function lineCountField(key: "kuvo_eventsShowNumber" | "kuvo_messagesShowNumber") {
  const { read, write } = getPlainAccessors(key);
  return customField<number>(25, async () => Math.min(Math.max(await read(), 3), 100), write);
}

export const settingFields = {
  lastAppUse: storedField("kuvo_lastAppUse", "updateLastUsed"),
  currentBrowser: choiceField<BrowserSetting, "changeBrowser">(
    "app",
    ["app", "external"],
    prefs.getDefaultBrowser,
    prefs.setDefaultBrowser,
    "changeBrowser",
  ),
  defaultSection: customField(
    "profile",
    async () => normalizeLaunchSection(await prefs.getDefaultSection()),
    prefs.setDefaultSection,
    "changeDefaultSection",
  ),
  vibration: customField(
    "medium",
    async () => (await getNotificationChannelsModifiers()).name,
    prefs.setVibrationPattern,
    "changeVibration",
  ),
  manualAlarmSound: storedField("kuvo_manualAlarmSound"),
  manualAlarmVibration: storedField("kuvo_manualAlarmVibration"),
  disableTravelSection: storedField("kuvo_disableTravelSection", "changeDisableTravelSection"),
  restoreSessionCookie: storedField("kuvo_restoreSessionCookie"),
  webviewCacheEnabled: storedField("kuvo_webviewCacheEnabled"),
  disableUpdateDialog: storedField("kuvo_updateDialogDisabled"),
  androidBrowserScale: storedField("kuvo_androidBrowserScale", "setAndroidBrowserScale"),
  androidBrowserTextZoom: storedField("kuvo_androidBrowserTextZoom", "changeAndroidBrowserTextZoom"),
  androidLiveActivitiesTravelEnabled: storedField(
    "kuvo_androidLiveActivityTravelEnabled",
    "androidLiveActivityTravelEnabled",
  ),
  androidLiveActivitiesRacingEnabled: customField(
    false,
    prefs.getAndroidLiveActivityRacingEnabled,
    prefs.setAndroidLiveActivityRacingEnabled,
    "androidLiveActivityRacingEnabled",
  ),
  iosBrowserPinch: storedField("kuvo_iosBrowserPinch", null),
  iosDisallowOverscroll: storedField("kuvo_iosDisallowOverscroll", null),
  browserReverseNavigationSwipe: storedField("kuvo_browserReverseNavigationSwipe"),
  browserCenterEditingTextField: storedField("kuvo_browserCenterEditingTextField"),
  browserExtendHeightForKeyboard: storedField("kuvo_browserExtendHeightForKeyboard"),
  loadBarBrowser: storedField("kuvo_loadBarBrowser", "changeLoadBarBrowser"),
  restoreScrollAfterReload: storedField("kuvo_restoreScrollAfterReload"),
  highRefreshRateEnabled: storedField("kuvo_highRefreshRateEnabled", null),
  useTabsFullBrowser: storedField("kuvo_useTabsInFullBrowser", "changeUseTabsFullBrowser"),
  useTabsHideFeature: storedField("kuvo_useTabsHideFeature", "changeUseTabsHideFeature"),
  tabsHideBarColor: storedField("kuvo_tabsHideBarColor", "changeTabsHideBarColor"),
  showTabLockWarnings: storedField("kuvo_showTabLockWarnings"),
  fullLockNavigationAttemptOpensNewTab: storedField("kuvo_fullLockNavigationAttemptOpensNewTab"),
  lockedTabsNavigationExceptions: customField<string[][], null>(
    [],
    async () =>
      readStoredList("tab_lock_exceptions_unreadable", await prefs.getLockedTabsNavigationExceptions(), listOf(text)),
    (pairs) => prefs.setLockedTabsNavigationExceptions(writeJson(pairs)),
    null,
  ),
  fullScreenRemovesWidgets: storedField("kuvo_fullScreenRemovesWidgets"),
  fullScreenRemovesChat: storedField("kuvo_fullScreenRemovesChat"),
  fullScreenExtraCloseButton: storedField("kuvo_fullScreenExtraCloseButton"),
  fullScreenExtraReloadButton: storedField("kuvo_fullScreenExtraReloadButton"),
  fullScreenOverNotch: storedField("kuvo_fullScreenOverNotch"),
  fullScreenOverBottom: storedField("kuvo_fullScreenOverBottom"),
  fullScreenOverSides: storedField("kuvo_fullScreenOverSides"),
  fullScreenHeaderDoubleTap: storedField("kuvo_fullScreenHeaderDoubleTap"),
  fullScreenByShortTap: storedField("kuvo_fullScreenByShortTap"),
  fullScreenByLongTap: storedField("kuvo_fullScreenByLongTap"),
  fullScreenByNotificationTap: storedField("kuvo_fullScreenByNotificationTap"),
  fullScreenByShortChainingTap: storedField("kuvo_fullScreenByShortChainingTap"),
  fullScreenByLongChainingTap: storedField("kuvo_fullScreenByLongChainingTap"),
  fullScreenByDeepLinkTap: storedField("kuvo_fullScreenByDeepLinkTap"),
  newTabByDeepLinkTap: storedField("kuvo_newTabByDeepLinkTap"),
  fullScreenByQuickItemTap: storedField("kuvo_fullScreenByQuickItemTap"),
  fullScreenIncludesKUVOButtonTap: storedField("kuvo_fullScreenIncludesKUVOButtonTap"),
  lifeNotificationTapAction: storedField("kuvo_lifeNotificationTapAction"),
  drugsNotificationTapAction: storedField("kuvo_drugsNotificationTapAction"),
  medicalNotificationTapAction: storedField("kuvo_medicalNotificationTapAction"),
  boosterNotificationTapAction: storedField("kuvo_BoosterNotificationTapAction"),
  travelNotificationTapAction: storedField("kuvo_travelNotificationTapAction"),
  travelLiveActivityTapAction: storedField("kuvo_travelLiveActivityTapAction"),
  browserRefreshMethod: choiceField<BrowserRefreshSetting, "changeBrowserRefreshMethod">(
    "both",
    ["icon", "pull", "both"],
    prefs.getBrowserRefreshMethod,
    prefs.setBrowserRefreshMethod,
    "changeBrowserRefreshMethod",
  ),
  browserShowNavArrowsAppbar: storedField("kuvo_browserShowNavArrowsAppbar"),
  onBackButtonAppExit: storedField("kuvo_onBackButtonAppExit", "changeOnAppExit"),
  chatRemoveEnabled: storedField("kuvo_chatRemovalEnabled", "changeChatRemoveEnabled"),
  highlightChat: storedField("kuvo_highlightChat", "changeHighlightChat"),
  highlightColor: storedField("kuvo_highlightColor", "changeHighlightColor"),
  highlightWordList: storedField("kuvo_highlightChatWordsList", "changeHighlightWordList"),
  removeAirplane: storedField("kuvo_removeAirplane", "changeRemoveAirplane"),
  androidFastKeyboard: storedField("kuvo_androidFastKeyboard"),
  removeForeignItemsDetails: storedField("kuvo_removeForeignItemsDetails"),
  preventBasketKeyboard: storedField("kuvo_preventBasketKeyboard"),
  /** Quick crimes in their stored format, which `getQuickCrimes()` parses. */
  quickCrimeTexts: storedField("kuvo_activeCrimesList"),
  cityFinderEnabled: storedField("kuvo_cityFinderActive"),
  jailFilter: jsonField(JailModel, prefs.getJailModel, prefs.setJailModel),
  bountiesFilter: jsonField(BountiesModel, prefs.getBountiesModel, prefs.setBountiesModel),
  cityShopsBuyMaxEnabled: storedField("kuvo_cityShopsBuyMaxEnabled"),
  foreignStocksBuyMaxEnabled: storedField("kuvo_foreignStocksBuyMaxEnabled"),
  removeTravelQuickReturnButton: storedField("kuvo_removeTravelQuickReturnButton"),
  extraPlayerInformation: storedField("kuvo_extraPlayerInformation", "changeExtraPlayerInformation"),
  shareAttackOptions: storedField("kuvo_shareAttackOptions", "shareOptions"),
  ffScouterEnabledStatus: storedField("kuvo_ffScouterEnabledStatus"),
  preferFFScouterOverEstimated: storedField("kuvo_preferFFScouterOverEstimated"),
  ffsOverrideSpyMonths: storedField("kuvo_ffsOverrideSpyMonths"),
  ovikStatsEnabledStatus: storedField("kuvo_ovikStatsEnabledStatus"),
  autoBackupReminderEnabled: storedField("kuvo_autoBackupReminderEnabled"),
  friendlyFactions: customField<FriendlyFaction[], "setFriendlyFactions">(
    [],
    async () => readStoredList("friendly_factions_unreadable", await prefs.getFriendlyFactions(), FriendlyFaction),
    (factions) => prefs.setFriendlyFactions(writeJson(factions.map(FriendlyFaction.toJson))),
    "setFriendlyFactions",
  ),
  notesWidgetEnabledProfile: storedField("kuvo_notesWidgetEnabledProfile", "changeNotesWidgetEnabledProfile"),
  notesWidgetEnabledProfileWhenEmpty: storedField(
    "kuvo_notesWidgetEnabledProfileWhenEmpty",
    "changeNotesWidgetEnabledProfileWhenEmpty",
  ),
  extraPlayerNetworth: storedField("kuvo_extraPlayerNetworth", "changeExtraPlayerNetworth"),
  bountyAlertEnabled: storedField("kuvo_bountyAlertEnabled", "changeBountyAlertEnabled"),
  hitInMiniProfileOpensNewTab: storedField("kuvo__hitInMiniProfileOpensNewTab"),
  hitInMiniProfileOpensNewTabAndChangeTab: storedField("kuvo__hitInMiniProfileOpensNewTabAndChangeTab"),
  removeNotificationsOnLaunch: storedField("kuvo_removeNotificationsOnLaunch", "changeRemoveNotificationsOnLaunch"),
  currentTimeFormat: customField<TimeFormatSetting, "changeTimeFormat">(
    "h24",
    async () => ((await prefs.getDefaultTimeFormat()) === "12" ? "h12" : "h24"),
    (format) => prefs.setDefaultTimeFormat(format === "h12" ? "12" : "24"),
    "changeTimeFormat",
  ),
  currentTimeZone: customField<TimeZoneSetting, "changeTimeZone">(
    "localTime",
    async () => ((await prefs.getDefaultTimeZone()) === "zendra" ? "zendraTime" : "localTime"),
    (zone) => prefs.setDefaultTimeZone(zone === "zendraTime" ? "zendra" : "local"),
    "changeTimeZone",
  ),
  naturalNerveBarSource: customField<NaturalNerveBarSource>(
    "ovik",
    async () => nerveBarSources[await prefs.getNaturalNerveBarSource()] ?? "off",
    (source) => prefs.setNaturalNerveBarSource(source.toLowerCase()),
  ),
  useNukeRevive: storedField("kuvo_useNukeRevive"),
  useUhcRevive: storedField("kuvo_useUhcRevive"),
  useWtfRevive: storedField("kuvo_useWtfRevive"),
  useMidnightXRevive: storedField("kuvo_useMidnightXRevive"),
  useWolverinesRevive: storedField("kuvo_useWolverinesRevive"),
  useCombatReadyRevive: storedField("kuvo_useCombatReadyRevive"),
  spiesSource: customField<SpiesSource>(
    "ovik",
    async () => ((await prefs.getSpiesSource()) === "ovik" ? "ovik" : "zendraStats"),
    (source) => prefs.setSpiesSource(source.toLowerCase()),
  ),
  /** Whether players who are unknown to the chosen spies source are looked up in the other one. */
  allowMixedSpiesSources: storedField("kuvo_allowMixedSpiesSources"),
  discreetNotifications: storedField("kuvo_discreteNotifications"),
  showDateInClock: storedField("kuvo_showDateInClockString", "changeShowDateInClock"),
  showSecondsInClock: storedField("kuvo_showSecondsInClock", "changeShowSecondsInClock"),
  appBarTop: customField(
    true,
    async () => (await prefs.getAppBarPosition()) === "top",
    (top) => prefs.setAppBarPosition(top ? "top" : "bottom"),
    "changeAppBarTop",
  ),
  oCrimesEnabled: storedField("kuvo_OCrimesEnabled", null),
  oCrimeDisregarded: storedField("kuvo_OCrimeDisregarded", "changeOCrimeDisregarded"),
  oCrimeLastKnown: storedField("kuvo_OCrimeLastKnown"),
  playerInOCv2: storedField("kuvo_PlayerAlreadyInOCv2"),
  showAllRentedOutProperties: storedField("kuvo_showAllRentedOutProperties"),
  allowScreenRotation: storedField("kuvo_allowScreenRotation", null),
  lifeBarOption: storedField("kuvo_LifeBarOption", "changeLifeBarOption"),
  educationBarEnabled: storedField("kuvo_educationBarEnabled"),
  virusBarEnabled: storedField("kuvo_virusBarEnabled"),
  colorCodedStatusCard: storedField("kuvo_colorCodedStatusCard"),
  iosAllowLinkPreview: storedField("kuvo_allowIosLinkPreview", null),
  warnAboutExcessEnergy: storedField("kuvo_warnAboutExcessEnergy", "changeWarnAboutExcessEnergy"),
  warnAboutExcessEnergyThreshold: storedField(
    "kuvo_warnAboutExcessEnergyThreshold",
    "changeWarnAboutExcessEnergyThreshold",
  ),
  warnAboutChains: storedField("kuvo_warnAboutChains", "changeWarnAboutChains"),
  travelEnergyExcessWarning: storedField("kuvo_travelEnergyExcessWarning"),
  travelEnergyRangeWarningThreshold: customField(
    { start: 10, end: 100 },
    prefs.getTravelEnergyRangeWarningRange,
    ({ start, end }) => prefs.setTravelEnergyRangeWarningRange(Math.trunc(start), Math.trunc(end)),
  ),
  travelNerveExcessWarning: storedField("kuvo_travelNerveExcessWarning"),
  travelNerveExcessWarningThreshold: storedField("kuvo_travelNerveExcessWarningThreshold"),
  travelLifeExcessWarning: storedField("kuvo_travelLifeExcessWarning"),
  travelLifeExcessWarningThreshold: storedField("kuvo_travelLifeExcessWarningThreshold"),
  travelDrugCooldownWarning: storedField("kuvo_travelDrugCooldownWarning"),
  travelDrugCooldownWarningThreshold: storedField("kuvo_travelDrugCooldownWarningThreshold"),
  travelBoosterCooldownWarning: storedField("kuvo_travelBoosterCooldownWarning"),
  travelBoosterCooldownWarningThreshold: storedField("kuvo_travelBoosterCooldownWarningThreshold"),
  travelWalletMoneyWarning: storedField("kuvo_travelWalletMoneyWarning"),
  tradeCalculatorEnabled: storedField("kuvo_tradeCalculatorActive"),
  tradePriceProvider: customField<TradePriceProvider>("none", prefs.getTradePriceProvider, prefs.setTradePriceProvider),
  tradeProfitsShown: storedField("kuvo_zendraExchangeProfitActive"),
  vaultShareEnabled: storedField("kuvo_vaultShareEnabled"),
  travelWalletMoneyWarningThreshold: storedField("kuvo_travelWalletMoneyWarningThreshold"),
  terminalEnabled: storedField("kuvo_terminalEnabled", "changeTerminalEnabled"),
  rankedWarsInMenu: storedField("kuvo_rankedWarsInMenu", "changeRankedWarsInMenu"),
  rankedWarsInProfile: storedField("kuvo_rankedWarsInProfile", "changeRankedWarsInProfile"),
  rankedWarsInProfileShowTotalHours: storedField(
    "kuvo_rankedWarsInProfileShowTotalHours",
    "changeRankedWarsInProfileShowTotalHours",
  ),
  stockExchangeInMenu: storedField("kuvo_stockExchangeInMenu", "changeStockExchangeInMenu"),
  foreignStockSellingFee: storedField("kuvo_foreignStockSellingFee", "changeForeignStockSellingFee"),
  iconsFiltered: storedField("kuvo_iconsFiltered", "changeIconsFiltered"),
  showCases: storedField("kuvo_showCases", null),
  travelTicket: choiceField<TravelTicket, "changeTravelTicket">(
    "private",
    travelTickets,
    prefs.getTravelTicket,
    prefs.setTravelTicket,
    "changeTravelTicket",
  ),
  foreignStocksDataProvider: storedField("kuvo_foreignStocksDataProvider"),
  stockCapacity: storedField("kuvo_stockCapacity"),
  showArrivalTime: storedField("kuvo_showArrivalTime"),
  showBarsCooldownAnalysis: storedField("kuvo_showBarsCooldownAnalysis"),
  stockAutoFilterOnTravel: storedField("kuvo_stockAutoFilterOnTravel"),
  targetSkippingAll: storedField("kuvo_targetSkipping", "changeTargetSkippingAll"),
  targetSkippingFirst: storedField("kuvo_targetSkippingFirst", "changeTargetSkippingFirst"),
  zendraStatsChartDateTime: storedField("kuvo_zendraStatsChartDateTime", "setZendraStatsChartDateTime"),
  zendraStatsChartEnabled: storedField("kuvo_zendraStatsChartEnabled", "setZendraStatsChartEnabled"),
  zendraStatsChartType: storedField("kuvo_zendraStatsChartType", "setZendraStatsChartType"),
  zendraStatsChartRange: storedField("kuvo_zendraStatsChartRange", "setZendraStatsChartRange"),
  zendraStatsChartInCollapsedMiscCard: storedField(
    "kuvo_zendraStatsChartInCollapsedMiscCard",
    "setZendraStatsChartInCollapsedMiscCard",
  ),
  zendraStatsChartShowBoth: storedField("kuvo_zendraStatsChartShowBoth", "setZendraStatsChartShowBoth"),
  showTargetsNotes: storedField("kuvo_showTargetsNotes"),
  showBlankTargetsNotes: storedField("kuvo_showBlankTargetsNotes"),
  statsShareIncludeHiddenTargets: storedField("kuvo_statsShareIncludeHiddenTargets"),
  statsShareShowOnlyTotals: storedField("kuvo_statsShareShowOnlyTotals"),
  statsShareShowEstimatesIfNoSpyAvailable: storedField("kuvo_statsShareShowEstimatesIfNoSpyAvailable"),
  statsShareIncludeTargetsWithNoStatsAvailable: storedField("kuvo_statsShareIncludeTargetsWithNoStatsAvailable"),
  statsShareIncludeFFScouterFairFight: storedField("kuvo_statsShareIncludeFFScouterFairFight"),
  showOnlineFactionWarning: storedField("kuvo_showOnlineFactionWarning"),
  ovikTargetsEnabled: storedField("kuvo_ovikTargetsEnabled"),
  targetFinderSectionEnabled: storedField("kuvo_targetFinderSectionEnabled"),
  retaliationSectionEnabled: storedField("kuvo_retaliationSectionEnabled", "setRetaliationSectionEnabled"),
  singleRetaliationOpensBrowser: storedField("kuvo_singleRetaliationOpensBrowser", "setSingleRetaliationOpensBrowser"),
  quickItemsEnabled: storedField("kuvo_quickItemsEnabled"),
  quickItemsFactionEnabled: storedField("kuvo_quickItemsFactionEnabled"),
  quickItemsHideCount: storedField("kuvo_quickItemsHideInventoryCount"),
  quickItemsHoldToAdd: storedField("kuvo_quickItemsLongPressToAdd"),
  syncZendraWebTheme: storedField("zendraVesk_syncTheme"),
  syncDeviceTheme: storedField("zendraVesk_syncDeviceTheme"),
  darkThemeToSync: storedField("zendraVesk_themeToSync", "darkThemeToSyncFromWeb"),
  debugMessages: storedField("kuvo_debugMessages"),
  shortcutsEnabledProfile: storedField("kuvo_enableShortcuts"),
  profileCheckAttackEnabled: storedField("kuvo_profileCheckAttackEnabled"),
  showShortcutEditIcon: storedField("kuvo_showShortcutEditIcon"),
  appwidgetDarkMode: storedField("kuvo_appwidgetDarkMode"),
  appwidgetRemoveShortcutsOneRowLayout: storedField("kuvo_appwidgetRemoveShortcutsOneRowLayout"),
  appwidgetMoneyEnabled: storedField("kuvo_appwidgetMoneyEnabled"),
  appwidgetCooldownTapOpenBrowser: storedField("kuvo__appwidgetCooldownTapOpensBrowser"),
  appwidgetCooldownTapOpenBrowserDestination: storedField("kuvo__appwidgetCooldownTapOpensBrowserDestination"),
  appwidgetRacingTapOpenBrowser: storedField("kuvo__appwidgetRacingTapOpensBrowser"),
  exactPermissionDialogShownAndroid: storedField("kuvo_exactPermissionDialogShownAndroid"),
  downloadActionShare: storedField("kuvo_downloadActionShare"),
  zctClockHighlightsEvents: storedField("kuvo_zctClockHighlightsEvents"),
  showWikiInDrawer: storedField("kuvo_showWikiInDrawer"),
  drawerSectionOrder: customField<readonly string[]>([], prefs.getDrawerSectionOrder, prefs.setDrawerSectionOrder),
  drawerSectionHidden: customField<readonly string[]>([], prefs.getDrawerSectionHidden, prefs.setDrawerSectionHidden),
  showMemoryInDrawer: storedField("kuvo_showMemoryInDrawer"),
  showMemoryInWebview: storedField("kuvo_showMemoryInWebview"),
  joblessWarningEnabled: storedField("kuvo_joblessWarningEnabled", "changeJoblessWarningEnabled"),
  showHeaderWallet: storedField("kuvo_showHeaderWallet"),
  showHeaderIcons: storedField("kuvo_showHeaderIcons"),
  dedicatedTravelCard: storedField("kuvo_dedicatedTravelCard"),
  hideProfileFab: storedField("kuvo_hideProfileFab"),
  eventsShowNumber: lineCountField("kuvo_eventsShowNumber"),
  messagesShowNumber: lineCountField("kuvo_messagesShowNumber"),
  expandEvents: storedField("kuvo_ExpandEvents"),
  expandMessages: storedField("kuvo_ExpandMessages"),
  expandBasicInfo: storedField("kuvo_ExpandBasicInfo"),
  expandNetworth: storedField("kuvo_ExpandNetworth"),
  profileSectionOrder: storedField("kuvo_ProfileSectionOrder"),
  travelNotificationType: notificationTypeField("kuvo_travelNotificationType"),
  energyNotificationType: notificationTypeField("kuvo_energyNotificationType"),
  nerveNotificationType: notificationTypeField("kuvo_nerveNotificationType"),
  lifeNotificationType: notificationTypeField("kuvo_lifeNotificationType"),
  hospitalNotificationType: notificationTypeField("kuvo_hospitalNotificationType"),
  jailNotificationType: notificationTypeField("kuvo_jailNotificationType"),
  drugNotificationType: notificationTypeField("kuvo_drugNotificationType"),
  medicalNotificationType: notificationTypeField("kuvo_medicalNotificationType"),
  educationNotificationType: notificationTypeField("kuvo_educationNotificationType"),
  virusNotificationType: notificationTypeField("kuvo_virusNotificationType"),
  boosterNotificationType: notificationTypeField("kuvo_boosterNotificationType"),
  rankedWarNotificationType: notificationTypeField("kuvo_rankedWarNotificationType"),
  raceStartNotificationType: notificationTypeField("kuvo_raceStartNotificationType"),
  energyNotificationValue: storedField("kuvo_energyNotificationValue"),
  nerveNotificationValue: storedField("kuvo_nerveNotificationValue"),
  travelNotificationTitle: storedField("kuvo_travelNotificationTitle"),
  travelNotificationBody: storedField("kuvo_travelNotificationBody"),
  travelNotificationAhead: storedField("kuvo_travelNotificationAhead"),
  travelAlarmAhead: storedField("kuvo_travelAlarmAhead"),
  travelTimerAhead: storedField("kuvo_travelTimerAhead"),
  lootNotificationType: notificationTypeField("kuvo_lootNotificationType"),
  lootNotificationAhead: storedField("kuvo_lootNotificationAhead"),
  lootAlarmAhead: storedField("kuvo_lootAlarmAhead"),
  lootTimerAhead: storedField("kuvo_lootTimerAhead"),
  lootTimerType: storedField("kuvo_lootTimerType"),
  lootFiltered: storedField("kuvo_lootFiltered"),
  hospitalNotificationAhead: storedField("kuvo_hospitalNotificationAhead"),
  hospitalAlarmAhead: storedField("kuvo_hospitalAlarmAhead"),
  hospitalTimerAhead: storedField("kuvo_hospitalTimesAhead"),
  jailNotificationAhead: storedField("kuvo_jailNotificationAhead"),
  jailAlarmAhead: storedField("kuvo_jailAlarmAhead"),
  jailTimerAhead: storedField("kuvo_jailTimesAhead"),
  rankedWarNotificationAhead: storedField("kuvo_rankedWarNotificationAhead"),
  rankedWarAlarmAhead: alarmLeadMinutesField("kuvo_rankedWarAlarmAhead"),
  rankedWarTimerAhead: storedField("kuvo_rankedWarTimesAhead"),
  raceStartNotificationAhead: storedField("kuvo_raceStartNotificationAhead"),
  raceStartAlarmAhead: alarmLeadMinutesField("kuvo_raceStartAlarmAhead"),
  raceStartTimerAhead: storedField("kuvo_raceStartTimesAhead"),
  stakeoutsEnabled: storedField("kuvo_stakeoutsEnabled"),
  /** Stakeout notifications are paused until this time, in epoch milliseconds; 0: not paused. */
  stakeoutsSleepTime: storedField("kuvo_stakeoutsSleepTime"),
  /**
   * Maximum minutes since a player's previous fetch. After a longer gap, a stakeout's change may be old and isn't
   * reported.
   */
  stakeoutsFetchDelayLimit: storedField("kuvo_stakeoutsFetchDelayLimit"),
};

/**
 * Switches and texts that remote configuration sets, each with its default value and its key. They are never stored.
 */
export const remoteSettingFields = {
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
