import type { Pages } from "../config/pages.ts";
import { the } from "../config/registry.ts";
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { platform } from "../platform/platform.ts";
import { getGameUrl, openLink } from "../services/open_link.ts";
import { isAbroadOrFlyingThere } from "../services/travel/flights.ts";
import { showToast } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import { startAttackWithLootRangers } from "./chain/attack_series.ts";
import * as destinations from "./notification_and_link_destinations.ts";
import { createIdleSinceNowCheck } from "./user_idle_check.ts";

const maxDestinationLoadMs = 5_000;
/** Delay before a toast says that the alert is being opened. Faster responses show no toast. */
const loadingToastDelayMs = 200;

interface AppShell {
  whenAppLoaded: Promise<void>;
  bringAppInFrontOfBrowser(): void;
  closeMenus(): void;
  /** Opens a drawer section. Hides the browser, unless the browser is shown beside the app. */
  callSectionFromOutside(section: DrawerSection, props?: object): void;
}

/**
 * Opens the right page for everything that reaches the app from outside: notifications, pushes, links and files. Waits
 * until the app has loaded the settings and the player.
 */
export class NotificationAndLinkRouter {
  private readonly _shell: AppShell;

  constructor(shell: AppShell) {
    this._shell = shell;
  }

  /** Starts to listen for events that open the app. Call this before anything loads, so that no event is missed. */
  startListening() {
    platform().on("notification.response", ({ payload, actionId }) => {
      // Ignores taps on a notification's buttons, which are handled by the feature that added the button.
      if (payload && actionId === undefined) unawaited(this.openNotificationPayload(payload), "notification");
    });
    platform().on("push.opened", ({ data }) => unawaited(this.openPushNotification(data), "push"));
    platform().on("linkOrFileOpened", (openedItem) => {
      unawaited(
        "link" in openedItem
          ? this.openLinkOrQuickAction(openedItem.link)
          : this.openFileInImportDialog(openedItem.bytes),
        "opened from outside",
      );
    });
  }

  /** Opens the destination of a tapped notification. */
  openNotificationPayload(payload: string) {
    return this._openDestinationOnceAppLoaded(() =>
      destinations.getPayloadDestination(payload, the("SettingsProvider")),
    );
  }
  openPushNotification(data: Record<string, string>) {
    return this._openDestinationOnceAppLoaded(() => destinations.getPushDestination(data, the("SettingsProvider")));
  }
  /** Opens a home-screen widget's link, a quick action by its name, or a deep link. */
  openLinkOrQuickAction(link: string) {
    const deepLinkDestination = destinations.getDeepLinkDestination(link, platform().config.gameSite);
    if (deepLinkDestination) return this._openDestinationOnceAppLoaded(() => deepLinkDestination, "deeplink");
    const quickActionDestination = destinations.getQuickActionDestination(link);
    if (quickActionDestination) return this._openDestinationOnceAppLoaded(() => quickActionDestination, "quickItem");
    return this._openDestinationOnceAppLoaded(() =>
      destinations.getWidgetLinkDestination(link, the("SettingsProvider")),
    );
  }

  /** Opens a file in the import dialog, which also reports files that the app can't use. */
  readonly openFileInImportDialog = async (bytes: Uint8Array) => {
    await this._shell.whenAppLoaded;
    this._shell.bringAppInFrontOfBrowser();
    this._shell.closeMenus();
    await the("Navigation").openDialog("PreferencesImportDialog", { bytes });
  };

  /**
   * Opens the destination that the callback returns. The callback runs after the app has loaded, as the destination
   * may depend on settings.
   */
  private async _openDestinationOnceAppLoaded(
    getDestination: () => destinations.TapDestination | null,
    tap: BrowserTapType = "notification",
  ) {
    await this._shell.whenAppLoaded;
    const destination = getDestination();
    if (destination) this._openDestination(destination, tap);
    else this._shell.bringAppInFrontOfBrowser();
  }

  private _openDestination(destination: destinations.TapDestination, tap: BrowserTapType) {
    if ("game" in destination) openLink(getGameUrl(destination.game), tap);
    else if ("url" in destination) openLink(destination.url, tap);
    else if ("lootRangersAttack" in destination)
      unawaited(startAttackWithLootRangers(destination.lootRangersAttack), "Loot Rangers");
    else if ("retals" in destination)
      unawaited(this._openRetalsListOrFallback(destination.fallback, tap), "retaliation");
    else if ("stocks" in destination)
      unawaited(this._openForeignStocksIfAway(destination.fallback, tap), "foreign stocks");
    else if ("page" in destination) this._openAppPage(destination.page, destination.props);
    else this._openSection(destination.section);
  }

  private _openSection(section: DrawerSection, props?: object) {
    the("HiddenDialogs").closeMenusAndHideDialogs();
    this._shell.callSectionFromOutside(section, props);
  }

  /** Opens a page in place of an older one of the same kind, so that several alerts don't pile up pages. */
  private _openAppPage(name: keyof Pages, props: object) {
    const hiddenDialogs = the("HiddenDialogs");
    hiddenDialogs.closeMenusAndHideDialogs();
    if (name === "SettingsBrowserPage") this._shell.callSectionFromOutside("settings");
    else this._shell.bringAppInFrontOfBrowser();
    const { pages, openPage, closePage } = the("Navigation");
    const olderPage = pages.find((page) => page.name === name && !hiddenDialogs.isPageBehindDialogs(page));
    unawaited(name === "ForeignStockPage" ? this._showForeignStockPage(props) : openPage(name, props), name);
    if (olderPage) closePage(olderPage.id);
  }

  /**
   * Opens the list of players who can be hit back. If it can't be fetched within five seconds, opens `fallback`, the
   * attack page of one of them, because the time for hitting back is short.
   */
  private async _openRetalsListOrFallback(fallback: destinations.TapDestination, tap: BrowserTapType) {
    const loading =
      the("UserController").factionId === 0 ? Promise.resolve(false) : the("RetalsController").updateRetals();
    await this._openOnceFetchedIfUserIdle(loading, (canReadAttacks) => {
      if (canReadAttacks) this._openSection("chaining", { requestedTab: { analyticsName: "retals" } });
      else this._openDestination(fallback, tap);
    });
  }

  /** Opens the items sold in the country where the user is or is flying to, or `fallback` at home and on the way home. */
  private async _openForeignStocksIfAway(fallback: destinations.TapDestination, tap: BrowserTapType) {
    const ownStatus = the("OwnStatusController");
    await this._openOnceFetchedIfUserIdle(ownStatus.fetchStatus(), (response) => {
      const { travel } = response ?? ownStatus.statusModel ?? {};
      const isAway = travel && isAbroadOrFlyingThere(travel);
      const props = { destinationCountry: travel?.destination ?? undefined };
      this._openDestination(isAway ? { page: "ForeignStockPage", props } : fallback, tap);
    });
  }

  /**
   * Waits for the data that a destination depends on, then calls `openDestination` with it, or with null if loading
   * failed or took too long. Does nothing if the user has moved on to something else meanwhile.
   */
  private async _openOnceFetchedIfUserIdle<T>(loading: Promise<T>, openDestination: (response: T | null) => void) {
    const isUserIdle = createIdleSinceNowCheck();
    let closeToast: (() => void) | undefined;
    const toastTimer = setTimeout(() => {
      closeToast = showToast({ text: "Opening your alert...", seconds: null, isObsoleteAfterReload: true });
    }, loadingToastDelayMs);
    const response = await withTimeout(loading, maxDestinationLoadMs, new Error("The game is slow")).catch(() => null);
    clearTimeout(toastTimer);
    closeToast?.();
    if (isUserIdle()) openDestination(response);
  }

  /** Opens the foreign stocks page. A tap on a country's flag there opens the game's travel agency. */
  private async _showForeignStockPage(props: object) {
    const result = await the("Navigation").openPage("ForeignStockPage", props);
    if (result?.flagPressed) openLink(getGameUrl("travelagency.php"), result.shortTap ? "short" : "long");
  }
}
