import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { runHookInAllFeatures } from "../config/features.ts";
import { findPageLoader } from "../config/pages.ts";
import { find, the } from "../config/registry.ts";
import { DrawerSection, drawerSectionsAndDividers, parseStoredLaunchSection } from "../models/drawer_section.ts";
import { platform } from "../platform/platform.ts";
import { DialogQueue } from "../services/dialog_queue.ts";
import { prefs } from "../services/prefs.ts";
import type { PageToReopen } from "../services/reload_client.ts";
import { closeTopMenuOrTour } from "../utils/back_gesture.ts";
import { taskTicker } from "../utils/clock.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { errorText, log } from "../utils/log.ts";
import { showBrowserToast, toastPalette } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import { ConnectivityHandler } from "./connectivity_handler.ts";
import { NotificationAndLinkRouter, wouldLoseTypedText } from "./notification_and_link_router.ts";
import { RemoteConfigLoader } from "./remote_config_loader.ts";
import { enqueueAnnouncement, enqueueChangelogAfterUpdate } from "./start_up_dialogs.ts";
import { isAppTheme } from "./theme_provider.ts";
import { startSendingScriptsToHost } from "./userscripts/sync_scripts_with_host.ts";

/** Sections that have their own visibility setting instead of an entry in the list of hidden sections. */
const dedicatedVisibilitySettingBySection: Partial<
  Record<DrawerSection, "disableTravelSection" | "rankedWarsInMenu" | "stockExchangeInMenu" | "showWikiInDrawer">
> = {
  travel: "disableTravelSection",
  rankedWars: "rankedWarsInMenu",
  stockMarket: "stockExchangeInMenu",
  wiki: "showWikiInDrawer",
};

/** Returns all sections in the user's order. Sections missing from `order` follow in the standard order. */
export function getAllSectionsInUserOrder(order: readonly string[]): DrawerSection[] {
  const knownSections = order.flatMap((id) => DrawerSection.fromId(id) ?? []);
  return [...new Set([...knownSections, ...drawerSectionsAndDividers])];
}

/**
 * Sections that can't be hidden. A restored backup that hides Settings would otherwise leave no way to show sections
 * again.
 */
export const alwaysVisibleSections: readonly DrawerSection[] = ["settings", "about"];

export function isSectionEnabledInSettings(section: DrawerSection): boolean {
  const settings = the("SettingsProvider");
  const visibilitySetting = dedicatedVisibilitySettingBySection[section];
  if (visibilitySetting === "disableTravelSection") return !settings.disableTravelSection;
  if (visibilitySetting) return settings[visibilitySetting];
  return alwaysVisibleSections.includes(section) || !settings.drawerSectionHidden.includes(section);
}

// Maximum time for which a missing network delays the app's first screen.
const maxInternetWaitMs = 3000;

/**
 * State of the app's shell: loads everything in the right order, holds the current drawer section, and runs the work
 * that is due when the app is hidden or shown again.
 */
export class DrawerPageState {
  currentSection: DrawerSection = "settings";
  /** Sections that have been opened. Their views stay mounted. */
  mountedSections: DrawerSection[] = [];
  /** The props that each section was last opened with. */
  propsBySection: Partial<Record<DrawerSection, object>> = {};
  isAppLoaded = false;
  isDrawerOpen = false;
  /** Where the user was before the app reloaded itself. Null after a normal start. */
  locationBeforeReload: PageToReopen | null = null;
  /**
   * Resolves once settings, userscripts and the user's profile are loaded and the first section is open. Links and
   * notifications that open the app wait for this.
   */
  readonly whenAppLoaded: Promise<void>;
  readonly notificationAndLinkRouter = new NotificationAndLinkRouter(this);
  private readonly _remoteConfigLoader = new RemoteConfigLoader();
  private _resolveAppLoaded!: () => void;

  constructor() {
    this.whenAppLoaded = new Promise((complete) => {
      this._resolveAppLoaded = complete;
    });
    makeAutoObservable(
      this,
      {
        mountedSections: observableRef,
        propsBySection: observableRef,
        whenAppLoaded: false,
        notificationAndLinkRouter: false,
      },
      { autoBind: true },
    );
  }

  /** The sections that the drawer lists. Without a valid API key these are only Settings and About. */
  get visibleSections(): DrawerSection[] {
    const settings = the("SettingsProvider");
    if (!the("UserController").isApiKeyValid) return ["settings", "about"];
    return getAllSectionsInUserOrder(settings.drawerSectionOrder).filter(isSectionEnabledInSettings);
  }

  /**
   * Opens a drawer section. Its props say what the section shows, such as a tab or a country; a section that is already
   * open receives the new props.
   */
  openSection(section: DrawerSection, props: object = {}) {
    this.currentSection = section;
    if (!this.mountedSections.includes(section)) this.mountedSections = [...this.mountedSections, section];
    if (Object.keys(props).length > 0) this.propsBySection = { ...this.propsBySection, [section]: props };
    this.isDrawerOpen = false;
    the("Navigation").closeAllPages();
  }

  /**
   * Opens a section from the browser, a link or a notification. Hides the browser, unless the browser is shown beside
   * the app.
   */
  callSectionFromOutside(section: DrawerSection, props?: object) {
    this.bringAppInFrontOfBrowser();
    this.openSection(section, props);
  }

  /**
   * Opens the form for a new API key after the game has rejected the user's. If the browser covers the app, it stays in
   * front, and a toast tells the user. If text that the user has typed would be lost, only the toast appears.
   */
  openApiKeyForm() {
    const browser = find("WebViewProvider");
    const isInSettings = this.currentSection === "settings";
    const hasTypedText = !isInSettings && wouldLoseTypedText(true);
    if (hasTypedText || (browser?.browserShowInForeground && !browser.webViewSplitActive)) {
      const text = "The game no longer accepts your API key. Please enter a new one in the app's settings.";
      showBrowserToast({ text, color: toastPalette.orange, seconds: 8 });
    } else if (!isInSettings) this.closeMenusAndDialogs();
    if (!isInSettings && !hasTypedText) this.openSection("settings");
  }

  bringAppInFrontOfBrowser() {
    const browser = find("WebViewProvider");
    if (browser && !browser.webViewSplitActive) browser.browserShowInForeground = false;
  }

  /** Closes the drawer and open menus of the app and the browser, which cover both. */
  closeMenus() {
    this.isDrawerOpen = false;
    find("WebViewProvider")?.verticalMenuClose();
    if (globalThis.document) closeTopMenuOrTour();
  }

  closeMenusAndDialogs() {
    this.closeMenus();
    the("Navigation").closeDialogs();
  }

  setDrawerOpen(isOpen: boolean) {
    this.isDrawerOpen = isOpen;
  }

  /** Starts the app's shell: loads everything, then starts all work that needs the settings. */
  async startApp() {
    DialogQueue.holdDialogsUntilAuth();
    await this.loadAppAndOpenStartSection();
    // The cloud doesn't know the app's new version yet.
    if (currentRunInfo.appUpdatedThisRun) the("ProfileUpload").require();
    await this._runStepAndLogError("usage", () => the("StatsController").startAppUseTimer());
    const launchNotification = await platform()
      .notifications.takeLaunchResponse()
      .catch(() => null);
    if (launchNotification?.wantsToReply)
      unawaited(the("NotificationTray").openReply(launchNotification), "notification");
    else if (launchNotification)
      unawaited(this.notificationAndLinkRouter.openNotification(launchNotification), "notification");
    this._remoteConfigLoader.loadAndListen();
    unawaited(runHookInAllFeatures("onAppStarted"), "start");
    unawaited(enqueueChangelogAfterUpdate(), "start-up dialogs");
    const recoveryDone = the("AuthRecovery").startAuthRecovery();
    const recoveryFinished = recoveryDone.finally(() => {
      currentRunInfo.justImportedFromLocalBackup = false;
    });
    unawaited(recoveryFinished.then(enqueueAnnouncement), "cloud");
    unawaited(this._startProfileUploads(recoveryDone), "cloud profile");
  }

  private async _startProfileUploads(recoveryDone: Promise<void>) {
    await recoveryDone;
    // Waits for the refreshed profile, which is then uploaded.
    await the("UserController").whenProfileRefreshEnded;
    await the("ProfileUpload").runIfDue();
    // Checks every hour whether an upload is due, as the app may stay visible on a desktop for days.
    taskTicker.runEverySeconds(3600, () => {
      if (!globalThis.document?.hidden && the("ProfileUpload").isDue)
        unawaited(this._retryRecoveryThenUploadProfile(), "cloud profile");
    });
    // Uploads the new push token that a browser gets when it is allowed to show notifications.
    find("DeviceNotifications")?.availabilityStream.listenWithCurrentValue(() =>
      unawaited(the("ProfileUpload").runIfDue(), "cloud profile"),
    );
  }

  /** Downloads the code of the first section while the settings are still loading. */
  async preloadStartSection() {
    const chosenSection =
      this.locationBeforeReload?.section ?? parseStoredLaunchSection(await prefs.getDefaultSection());
    const startSectionId = (await prefs.getOwnDetails()) === "" ? "settings" : chosenSection;
    await (findPageLoader(`section:${startSectionId}`) ?? findPageLoader("section:profile"))?.();
  }

  async loadAppAndOpenStartSection() {
    try {
      const connectivity = ConnectivityHandler.instance;
      if (connectivity.isEnabled) {
        const internetConnection = connectivity.initialized.then(() => connectivity.waitForInternetConnection());
        await withTimeout(internetConnection, maxInternetWaitMs, new Error("The app starts without internet"));
      }
    } catch (error) {
      log(`connectivity: ${errorText(error)}`);
    }
    await this._runStepAndLogError("settings", () => the("SettingsProvider").whenLoaded);
    await this._runStepAndLogError("userscripts", () => find("UserScriptsProvider")?.loadPreferencesAndScripts());
    await this._runStepAndLogError("player", () => the("UserController").loadPreferences());
    await this._runStepAndLogError("scripts in pages", startSendingScriptsToHost);
    await this._runStepAndLogError("start section", () => this._openStartSection());
    runInAction(() => {
      this.isAppLoaded = true;
    });
    this._resolveAppLoaded();
  }

  private async _runStepAndLogError(name: string, step: () => unknown) {
    try {
      await step();
    } catch (error) {
      log(`Error loading ${name}: ${errorText(error)}`);
    }
  }

  private async _openStartSection() {
    const browser = find("WebViewProvider");
    // Also opens the browser without an API key: the user may be copying theirs from the game's website.
    if (browser && this.locationBeforeReload?.isInBrowser) browser.browserShowInForeground = true;
    if (!the("UserController").isApiKeyValid) {
      this.openSection("settings");
      return;
    }
    if (this.locationBeforeReload) {
      // After an update, the app may no longer have this section.
      this.openSection(DrawerSection.fromId(this.locationBeforeReload.section) ?? "profile");
      return;
    }
    const startSectionId = parseStoredLaunchSection(await prefs.getDefaultSection());
    const section = DrawerSection.fromId(startSectionId);
    this.openSection(section && !section.startsWith("divider") ? section : "profile");
    if (!browser || (startSectionId !== "browser" && startSectionId !== "browser_full")) return;
    if (startSectionId === "browser_full") browser.enterFullScreenWithChatSetting();
    browser.browserShowInForeground = true;
  }

  /** Switches to the light or dark theme of the device, if the user has enabled that. */
  syncThemeWithDevice() {
    const settings = the("SettingsProvider");
    const theme = the("ThemeProvider");
    if (!settings.syncDeviceTheme) return;
    const isDeviceDark = platform().clientDevice.getColorScheme() === "dark";
    if (isDeviceDark === (theme.currentTheme !== "light")) return;
    const newTheme = isDeviceDark ? settings.darkThemeToSync : "light";
    if (isAppTheme(newTheme)) theme.changeTheme(newTheme);
  }

  /** Runs the work that is due when the app is visible again. */
  async onAppResumed() {
    await this.whenAppLoaded;
    // Runs before anything that waits for the host or a server: the user may hide the app again during such a wait.
    this.syncThemeWithDevice();
    const browser = find("WebViewProvider");
    if (browser?.browserShowInForeground || browser?.webViewSplitActive) browser.resumeAllWebviews();
    const featuresNotified = runHookInAllFeatures("onAppResumed");
    await this._runStepAndLogError("usage", () => the("StatsController").startAppUseTimer());
    await this._runStepAndLogError("daily tasks", () => the("PeriodicExecutionController").checkAndExecuteTasks());
    await Promise.all([featuresNotified, this._retryRecoveryThenUploadProfile()]);
  }

  private _retryRecoveryThenUploadProfile() {
    return this._runStepAndLogError("cloud profile", async () => {
      // Creates the cloud user if that failed at start-up because the network was missing.
      await the("AuthRecovery").onAppResumed();
      await the("ProfileUpload").runIfDue();
    });
  }

  /** Runs the work that is due when the app is hidden. */
  async onAppPaused() {
    // Waits for the load as `onAppResumed` does, so that features hear of both in the right order.
    await this.whenAppLoaded;
    const featuresNotified = runHookInAllFeatures("onAppPaused");
    await this._runStepAndLogError("usage", () => the("StatsController").stopAndSaveTimer());
    await featuresNotified;
  }
}
