import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { tellFeatures } from "../config/features.ts";
import { hasPage, loadPage } from "../config/pages.ts";
import { find, the } from "../config/registry.ts";
import { DrawerSection, drawerSections, launchSection } from "../models/drawer_section.ts";
import { platform } from "../platform/platform.ts";
import { DialogQueue } from "../services/dialog_queue.ts";
import type { Place } from "../services/load_anew.ts";
import { prefs } from "../services/prefs.ts";
import { clock, ticker } from "../utils/clock.ts";
import { inTime } from "../utils/in_time.ts";
import { errorText, log } from "../utils/log.ts";
import { runFlags } from "../utils/run_flags.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ConnectivityHandler } from "./connectivity_handler.ts";
import { EntryRouter } from "./entry_router.ts";
import { RemoteConfigIntake } from "./remote_config_intake.ts";
import { enqueueAnnouncement, enqueueStartUpDialogs } from "./start_up_dialogs.ts";
import { isAppTheme } from "./theme_provider.ts";
import { keepScriptsInPages } from "./userscripts/scripts_in_pages.ts";

/** Sections that have a switch of their own instead of a place in the hidden list. */
const switches: Partial<
  Record<DrawerSection, "disableTravelSection" | "rankedWarsInMenu" | "stockExchangeInMenu" | "showWikiInDrawer">
> = {
  travel: "disableTravelSection",
  rankedWars: "rankedWarsInMenu",
  stockMarket: "stockExchangeInMenu",
  wiki: "showWikiInDrawer",
};

/** The player's order; what it doesn't name follows in the standard order. */
export function orderedSections(order: readonly string[]): DrawerSection[] {
  const known = order.flatMap((id) => DrawerSection.fromId(id) ?? []);
  return [...new Set([...known, ...drawerSections])];
}

/** Nobody can hide them: a backup that says so would take away the way back. */
export const alwaysThere: readonly DrawerSection[] = ["settings", "about"];

export function isSectionVisible(section: DrawerSection): boolean {
  const settings = the("SettingsProvider");
  const own = switches[section];
  if (own === "disableTravelSection") return !settings.disableTravelSection;
  if (own) return settings[own];
  return alwaysThere.includes(section) || !settings.drawerSectionHidden.includes(section);
}

// The network may hold the shell's first picture back no longer than this.
const longestWaitMs = 3000;

/**
 * Minimum time between two reports of use. The alert server switches all alerts off after five days without a report, so
 * someone who opens the app daily, at varying hours, must be reported each day.
 */
const reportPauseMs = 43_200_000;

function isCloudDue() {
  const { lastAppUse } = the("SettingsProvider");
  return lastAppUse === 0 || clock.since(lastAppUse) >= reportPauseMs;
}

/** Pushes reach this device elsewhere than when the cloud was told of it last. */
async function hasNewAddress(): Promise<boolean> {
  const token = await platform()
    .push.token()
    .catch(() => null);
  return token !== null && token !== (await prefs.getFCMToken());
}

/** The shell: its load order, the section on screen, and what it does when the app comes and goes. */
export class DrawerPageState {
  section: DrawerSection = "settings";
  /** Sections that were opened stay alive. */
  opened: DrawerSection[] = [];
  /** What each was last opened with. */
  given: Partial<Record<DrawerSection, object>> = {};
  isLoaded = false;
  drawerOpen = false;
  /** Where the player was when the app had to load anew. */
  lastPlace: Place | null = null;
  /** Completes once settings and player are known: everything that is routed into the app waits for it. */
  readonly settingsLoaded: Promise<void>;
  readonly entries = new EntryRouter(this);
  private readonly _intake = new RemoteConfigIntake();
  private _completeLoaded!: () => void;
  private _told: Promise<void> = Promise.resolve();

  constructor() {
    this.settingsLoaded = new Promise((complete) => {
      this._completeLoaded = complete;
    });
    makeAutoObservable(
      this,
      { opened: observableRef, given: observableRef, settingsLoaded: false, entries: false },
      { autoBind: true },
    );
  }

  /** What the drawer lists. Without a known key only Settings and About; a section without a page stays out. */
  get visibleSections(): DrawerSection[] {
    const settings = the("SettingsProvider");
    if (!the("UserController").isApiKeyValid) return ["settings", "about"];
    return orderedSections(settings.drawerSectionOrder).filter(
      (section) => isSectionVisible(section) && (section.startsWith("divider") || hasPage(`section:${section}`)),
    );
  }

  /** `given` says what the section shows: a tab, a country. One that is open already is told anew. */
  openSection(section: DrawerSection, given: object = {}) {
    this.section = hasPage(`section:${section}`) ? section : "profile";
    if (!hasPage(`section:${this.section}`)) this.section = "settings";
    if (!this.opened.includes(this.section)) this.opened = [...this.opened, this.section];
    if (this.section === section && Object.keys(given).length > 0) this.given = { ...this.given, [section]: given };
    this.drawerOpen = false;
    the("Navigation").closeAll();
  }

  /** From outside the shell: the browser goes back first, unless it stands beside the app. */
  callSectionFromOutside(section: DrawerSection, given?: object) {
    this.bringAppForward();
    this.openSection(section, given);
  }

  bringAppForward() {
    const browser = find("WebViewProvider");
    if (browser && !browser.webViewSplitActive) browser.browserShowInForeground = false;
  }

  setDrawerOpen(open: boolean) {
    this.drawerOpen = open;
  }

  /** The whole start of the shell: load, then what waits for the settings. */
  async start() {
    DialogQueue.setAuthGate();
    await this.load();
    // The cloud knows nothing of the new version yet.
    if (runFlags.appUpdatedThisRun) the("SettingsProvider").updateLastUsed(0);
    await this._step("usage", () => the("StatsController").logCheckIn());
    const shown = await platform()
      .notifications.launchResponse()
      .catch(() => null);
    if (shown?.toAnswer) unawaited(the("NotificationTray").answer(shown), "notification");
    else if (shown?.payload) unawaited(this.entries.openPayload(shown.payload), "notification");
    this._intake.start();
    unawaited(tellFeatures("started"), "start");
    unawaited(enqueueStartUpDialogs(), "start-up dialogs");
    const signedIn = the("AuthRecovery").startAuthRecovery();
    const settled = signedIn.finally(() => {
      runFlags.justImportedFromLocalBackup = false;
    });
    unawaited(settled.then(enqueueAnnouncement), "cloud");
    unawaited(this._keepCloudInformed(signedIn), "cloud profile");
  }

  private async _keepCloudInformed(signedIn: Promise<void>) {
    await signedIn;
    // By then the game has told who the player is now.
    await the("UserController").refreshed;
    await this.tellCloud();
    // At the desk the app may stay in sight for days: nobody comes back to it.
    ticker.every(3600, () => {
      if (!globalThis.document?.hidden && isCloudDue()) unawaited(this._meetCloud(), "cloud profile");
    });
    // A browser that may show notifications from now on has an address for pushes.
    find("DeviceNotices")?.state.listen(() => unawaited(this.tellCloud(), "cloud profile"));
  }

  /** The first section's file comes while the settings are loaded and the shell is drawn. */
  async fetchStart() {
    const chosen = this.lastPlace?.section ?? launchSection(await prefs.getDefaultSection());
    const start = (await prefs.getOwnDetails()) === "" ? "settings" : chosen;
    await (loadPage(`section:${start}`) ?? loadPage("section:profile"))?.();
  }

  async load() {
    try {
      const reach = ConnectivityHandler.instance;
      if (reach.isEnabled) {
        const online = reach.initialized.then(() => reach.waitForInternetConnection());
        await inTime(online, longestWaitMs, new Error("the first picture doesn't wait for it any longer"));
      }
    } catch (error) {
      log(`connectivity: ${errorText(error)}`);
    }
    await this._step("settings", () => the("SettingsProvider").loaded);
    await this._step("userscripts", () => find("UserScriptsProvider")?.loadPreferencesAndScripts());
    await this._step("player", () => the("UserController").loadPreferences());
    await this._step("scripts in pages", keepScriptsInPages);
    await this._step("start section", () => this._chooseStart());
    runInAction(() => {
      this.isLoaded = true;
    });
    this._completeLoaded();
  }

  private async _step(name: string, step: () => unknown) {
    try {
      await step();
    } catch (error) {
      log(`Error loading ${name}: ${errorText(error)}`);
    }
  }

  private async _chooseStart() {
    const browser = find("WebViewProvider");
    // Also without a key, which some get on the game's website right now.
    if (browser && this.lastPlace?.inBrowser) browser.browserShowInForeground = true;
    if (!the("UserController").isApiKeyValid) {
      this.openSection("settings");
      return;
    }
    if (this.lastPlace) {
      this.openSection(this.lastPlace.section);
      return;
    }
    const start = launchSection(await prefs.getDefaultSection());
    const section = DrawerSection.fromId(start);
    this.openSection(section && !section.startsWith("divider") ? section : "profile");
    if (!browser || (start !== "browser" && start !== "browser_full")) return;
    if (start === "browser_full") browser.enterFullScreen();
    browser.browserShowInForeground = true;
  }

  /** The theme follows the device when the player wants that. */
  syncThemeWithDevice() {
    const settings = the("SettingsProvider");
    const theme = the("ThemeProvider");
    if (!settings.syncDeviceTheme) return;
    const dark = platform().hand.brightness() === "dark";
    if (dark === (theme.currentTheme !== "light")) return;
    const wanted = dark ? settings.darkThemeToSync : "light";
    if (isAppTheme(wanted)) theme.changeTheme(wanted);
  }

  /** The app is back in front. */
  async resumed() {
    await this.settingsLoaded;
    // At once, before anything that waits for the host or a server: by then the player may be gone again.
    this.syncThemeWithDevice();
    const browser = find("WebViewProvider");
    if (browser?.browserShowInForeground || browser?.webViewSplitActive) browser.resumeAllWebviews();
    const told = tellFeatures("resumed");
    await this._step("usage", () => the("StatsController").logCheckIn());
    await this._step("daily tasks", () => the("PeriodicExecutionController").checkAndExecuteTasks());
    await Promise.all([told, this._meetCloud()]);
  }

  private _meetCloud() {
    return this._step("cloud profile", async () => {
      // Without a network at the start there may be no cloud user yet.
      await the("AuthRecovery").resumed();
      await this.tellCloud();
    });
  }

  /** One after the other: the next one finds it done. */
  tellCloud(): Promise<void> {
    this._told = this._told.then(() => this._step("cloud profile", () => this._tellCloudNow()));
    return this._told;
  }
  /** The alert server forgets players who don't show up for long. */
  private async _tellCloudNow() {
    const cloud = find("FirestoreHelper");
    const settings = the("SettingsProvider");
    const { basic, isApiKeyValid, apiKey } = the("UserController");
    const now = clock.now();
    if (!cloud || !basic || !isApiKeyValid) return;
    // Until it knows the new address, its alerts go nowhere.
    if (await hasNewAddress()) settings.updateLastUsed(0);
    if (!isCloudDue()) return;
    // A document without the alerts would take the place of what this device remembers of them.
    if (await prefs.getAlertsToRecover()) return;
    await cloud.uploadUsersProfileDetail(basic);
    if (!(await cloud.uploadLastActiveTimeAndTokensToFirebase(now))) return;
    await cloud.setVibrationPattern(await prefs.getVibrationPattern());
    // Of another player, who has signed in meanwhile, it hasn't heard yet.
    if (the("UserController").apiKey === apiKey) settings.updateLastUsed(now);
  }

  /** The page is hidden. */
  async paused() {
    // Never before what its last return started.
    await this.settingsLoaded;
    const told = tellFeatures("paused");
    await this._step("usage", () => the("StatsController").logCheckOut());
    await told;
  }
}
