/**
 * Every page and dialog that something else leads to, by name. Its module registers it; until then a section, row or
 * button that leads to it stays hidden: `hasPage("Loot")`. The file of a page loads when it is first opened.
 */
import type { ComponentType } from "react";
import type { TabDetails } from "../models/browser/tab_details.ts";
import type { WebViewPage } from "../models/browser/web_view_page.ts";
import type { OwnProfileExtended } from "../models/profile/own_profile_extended.ts";
import type { StatsChartZendraStats } from "../models/profile/stats_chart_model.ts";
import type { UserScriptModel } from "../providers/userscripts/user_script_model.ts";
import type { BrowserScreen } from "../providers/web_view/web_view_provider.ts";
import type { ExactAlarmSettings } from "../utils/exact_alarms.ts";
import type { ReviveServiceName } from "../utils/external/revive_services.ts";

/** What each is given. Dialogs also get `close(result)`. */
export interface Pages {
  /** Sections of the drawer have the names of `DrawerSection` and are given nothing. */
  [section: `section:${string}`]: object;
  SettingsPage: { highlight?: string };
  SettingsBrowserPage: { highlight?: string };
  AlternativeKeysPage: object;
  DrawerSectionsPage: object;
  ApiErrorDialog: object;
  BrowserInfoDialog: object;
  AppLinksBrowserDialog: object;
  ChangelogDialog: object;
  UpdateDialog: { details: string };
  AnnouncementDialog: { text: string };
  /** Without a profile it asks the game for one when the player calls for help. */
  ReviveDialog: { service: ReviveServiceName; profile: OwnProfileExtended | null };
  /** Opened from the browser, it leads back there. */
  UserScriptsPage: { openedFromBrowser?: boolean };
  /** The scripts could not be loaded, or are not stored because of that; closes with "reset" to begin anew. */
  UserScriptsWarningDialog: { problem: "load" | "locked" };
  ForeignStockPage: object;
  ProfileOptionsPage: {
    /** Whether the dashboard's last reading of the player succeeded. */
    apiGood: boolean;
    user: OwnProfileExtended | null;
    /** Called when the manual-alert page closes. */
    notificationOptionsCallback(): void;
    statsChart: StatsChartZendraStats | null;
  };
  /** How the player is alerted to each event of the dashboard. */
  ProfileNotificationsAndroid: { callback(): void; energyMax: number; nerveMax: number };
  TravelOptionsAndroid: object;
  HospitalAheadOptions: object;
  JailAheadOptions: object;
  WarAheadOptions: object;
  RaceStartAheadOptions: object;
  IconsFilterPage: object;
  ShortcutsPage: object;
  /** Shows what rings, until the player stops it. */
  RingingDialog: object;
  AlarmPermissionsDialog: { settings: ExactAlarmSettings };
  /** What discreet notifications look like. */
  DiscreetInfo: object;
  /** Stock alerts that came while no page was open, one a line. */
  StockAlertsDialog: { text: string };
  /** Address, search and more for a tab's page. */
  WebviewUrlDialog: { page: WebViewPage };
  /** The player's shortcuts, to open in the given page or else in the current tab. */
  WebviewShortcutsDialog: { page?: WebViewPage };
  CustomShortcutDialog: { name: string; url: string };
  EditTabDialog: { tab: TabDetails };
  TabsWipeDialog: object;
  TabsHideReminderDialog: object;
  TabsLockDialog: object;
  TabsExcessDialog: object;
  FullScreenExplanationDialog: object;
  /** Closes with true: switch it off. */
  FullScreenHeaderDoubleTapWarningDialog: object;
  /** What a finger rested on in a page: a link, an image or both. */
  LongPressCard: { page: WebViewPage; link: string | null; image: string | null };
  /** Lies over the browser, which stays in use, until the player closes it. */
  BrowserTextLivePanel: object;
  /** Closes with { user, password }. */
  HttpAuthenticationDialog: { host: string; realm: string };
  /** An alert, question or prompt of a page; closes with { accept, text }. */
  PageDialog: { kind: "alert" | "confirm" | "prompt" | "beforeunload"; text: string; initial: string };
  /** Adds a script, or changes the given one; with `url` it begins at loading from there. */
  UserScriptsAddDialog: { script?: UserScriptModel; url?: string };
  /** The browser's whole screen. */
  WebViewStackView: BrowserScreen;
}

type Load<P> = () => Promise<{ default: ComponentType<P> }>;

const pages = new Map<string, Load<never>>();

export function registerPage<N extends keyof Pages>(name: N, load: Load<Pages[N]>) {
  pages.set(name as string, load as Load<never>);
}

export const hasPage = (name: keyof Pages): boolean => pages.has(name as string);

export const loadPage = (name: string): Load<never> | undefined => pages.get(name);

export const clearPages = () => pages.clear();
