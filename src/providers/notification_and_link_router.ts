import type { Pages } from "../config/pages.ts";
import { the } from "../config/registry.ts";
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import type { NotificationResponse } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { getGameUrl, openLink, openLinkUnlessUserStays } from "../services/open_link.ts";
import { prefs } from "../services/prefs.ts";
import { isAbroadOrFlyingThere } from "../services/travel/flights.ts";
import { showToast } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";
import { findUnsavedFields, submitFocusedField } from "../utils/unsaved_fields.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import { startAttackWithLootRangers } from "./chain/attack_series.ts";
import * as destinations from "./notification_and_link_destinations.ts";
import type { TapDestination } from "./tap_destination.ts";
import { createIdleSinceNowCheck } from "./user_idle_check.ts";

const maxDestinationLoadMs = 5_000;
/** Delay before a toast says that the alert is being opened. Faster responses show no toast. */
const loadingToastDelayMs = 200;

/** What the user has tapped: an alert in the app or on the device, or a link, widget or quick action outside the app. */
export type DestinationOrigin = "alert" | "link";

/** A destination that the app has opened. */
interface OpenedDestination {
  /** Resolves to false if the user stays on a web page that asked before being left. */
  hasLeftWebPage: Promise<boolean>;
}

interface AppShell {
  whenAppLoaded: Promise<void>;
  bringAppInFrontOfBrowser(): void;
  closeMenus(): void;
  closeMenusAndDialogs(): void;
  /** Opens a drawer section. Hides the browser, unless the browser is shown beside the app. */
  callSectionFromOutside(section: DrawerSection, props?: object): void;
}

/**
 * Whether text that the user has typed would be lost if all dialogs closed, and with `closesPages`, all opened pages,
 * too.
 */
export const wouldLoseTypedText = (closesPages: boolean) =>
  globalThis.document !== undefined &&
  findUnsavedFields().some((field) => {
    const container = field.closest("#app-side, #browser-side, [data-page]");
    // Dialogs are outside these containers. Drawer sections and web pages stay open and keep their texts.
    return !container || (closesPages && container.matches("[data-page]"));
  });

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
    platform().on("notification.response", (response) => {
      // Ignores taps on a notification's buttons, which are handled by the feature that added the button.
      if (response.actionId === undefined) unawaited(this.openNotification(response), "notification");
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

  /** Opens the destination of a tapped notification, if any. The notification stays until that is open. */
  async openNotification({ purpose, id, payload }: NotificationResponse) {
    const destination = payload ? await this.openNotificationPayload(payload) : null;
    if (await destination?.hasLeftWebPage) await platform().notifications.removeOpened(purpose, id);
  }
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
    if (deepLinkDestination) return this._openDestinationOnceAppLoaded(() => deepLinkDestination, "deeplink", "link");
    const quickActionDestination = destinations.getQuickActionDestination(link);
    if (quickActionDestination)
      return this._openDestinationOnceAppLoaded(() => quickActionDestination, "quickItem", "link");
    return this._openDestinationOnceAppLoaded(
      () => destinations.getWidgetLinkDestination(link, the("SettingsProvider")),
      "notification",
      "link",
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
    getDestination: () => TapDestination | null,
    tap: BrowserTapType = "notification",
    origin: DestinationOrigin = "alert",
  ) {
    await this._shell.whenAppLoaded;
    return this.openDestination(getDestination(), tap, origin);
  }

  /**
   * Closes what would cover a destination, and opens it. Null only brings the app to the front. Resolves to null if
   * nothing was opened, because the user didn't want to lose typed text or has moved on.
   */
  async openDestination(
    destination: TapDestination | null,
    tap: BrowserTapType,
    origin: DestinationOrigin = "alert",
  ): Promise<OpenedDestination | null> {
    if (destination && "retals" in destination) return this._openRetalsListOrFallback(destination.fallback, tap);
    if (destination && "stocks" in destination) return this._openForeignStocksIfAway(destination.fallback, tap);
    if (!(await this._closeDialogsOrStay(destination, origin))) return null;
    const hasLeftWebPage = this._showDestination(destination, tap);
    unawaited(hasLeftWebPage, "open destination");
    return { hasLeftWebPage };
  }

  /** Resolves to false if the user stays on a web page that asked before being left. */
  private async _showDestination(
    destination: Exclude<TapDestination, { fallback: unknown }> | null,
    tap: BrowserTapType,
  ): Promise<boolean> {
    if (!destination) this._shell.bringAppInFrontOfBrowser();
    else if ("game" in destination) return openLinkUnlessUserStays(getGameUrl(destination.game), tap);
    else if ("url" in destination) return openLinkUnlessUserStays(destination.url, tap);
    else if ("lootRangersAttack" in destination) return startAttackWithLootRangers(destination.lootRangersAttack);
    else if ("page" in destination) this._openAppPage(destination.page, destination.props);
    else this._shell.callSectionFromOutside(destination.section, destination.props);
    return true;
  }

  /**
   * Closes menus and dialogs, so that they don't cover what opens next. If text that the user has typed would be lost,
   * asks first. Returns false, with everything as it was, if the user wants to stay.
   */
  private async _closeDialogsOrStay(destination: TapDestination | null, origin: DestinationOrigin) {
    const isInApp = !destination || "page" in destination || "section" in destination;
    if (!isInApp && (await prefs.getDefaultBrowser()) !== "app") return true;
    const closesPages =
      (isInApp && destination && ("section" in destination || destination.page === "SettingsBrowserPage")) ?? false;
    if (wouldLoseTypedText(closesPages)) await submitFocusedField();
    if (wouldLoseTypedText(closesPages)) {
      const { dialogs, closeDialogById, openDialog } = the("Navigation");
      // Withdraws the question about an alert that the user has tapped before. Only the last one counts.
      for (const { id, name } of dialogs) if (name === "UnsavedTextDialog") closeDialogById(id);
      if (!(await openDialog("UnsavedTextDialog", { origin }))) return false;
    }
    this._shell.closeMenusAndDialogs();
    return true;
  }

  /** Opens a page in place of an older one of the same kind, so that several alerts don't pile up pages. */
  private _openAppPage(name: keyof Pages, props: object) {
    if (name === "SettingsBrowserPage") this._shell.callSectionFromOutside("settings");
    else this._shell.bringAppInFrontOfBrowser();
    const { pages, openPage, closePage } = the("Navigation");
    const olderPage = pages.find((page) => page.name === name);
    unawaited(name === "ForeignStockPage" ? this._showForeignStockPage(props) : openPage(name, props), name);
    if (olderPage) closePage(olderPage.id);
  }

  /**
   * Opens the list of players who can be hit back. If it can't be fetched within five seconds, opens `fallback`, the
   * attack page of one of them, because the time for hitting back is short.
   */
  private _openRetalsListOrFallback(fallback: TapDestination, tap: BrowserTapType) {
    const loading =
      the("UserController").factionId === 0 ? Promise.resolve(false) : the("RetalsController").updateRetals();
    const retalsTab = { section: "chaining", props: { requestedTab: { analyticsName: "retals" } } } as const;
    return this._openOnceFetchedIfUserIdle(loading, tap, (canReadAttacks) => (canReadAttacks ? retalsTab : fallback));
  }

  /** Opens the items sold in the country where the user is or is flying to, or `fallback` at home and on the way home. */
  private _openForeignStocksIfAway(fallback: TapDestination, tap: BrowserTapType) {
    const ownStatus = the("OwnStatusController");
    return this._openOnceFetchedIfUserIdle(ownStatus.fetchStatus(), tap, (response) => {
      const { travel } = response ?? ownStatus.statusModel ?? {};
      const isAway = travel && isAbroadOrFlyingThere(travel);
      const props = { destinationCountry: travel?.destination ?? undefined };
      return isAway ? { page: "ForeignStockPage", props } : fallback;
    });
  }

  /**
   * Waits for the data that a destination depends on, then opens the destination. `getDestination` gets null if loading
   * failed or took too long. Returns null if the user has moved on to something else meanwhile.
   */
  private async _openOnceFetchedIfUserIdle<T>(
    loading: Promise<T>,
    tap: BrowserTapType,
    getDestination: (response: T | null) => TapDestination,
  ) {
    const isUserIdle = createIdleSinceNowCheck();
    let closeToast: (() => void) | undefined;
    const toastTimer = setTimeout(() => {
      closeToast = showToast({ text: "Opening your alert...", seconds: null });
    }, loadingToastDelayMs);
    const response = await withTimeout(loading, maxDestinationLoadMs, new Error("The game is slow")).catch(() => null);
    clearTimeout(toastTimer);
    closeToast?.();
    return isUserIdle() ? this.openDestination(getDestination(response), tap) : null;
  }

  /** Opens the foreign stocks page. A tap on a country's flag there opens the game's travel agency. */
  private async _showForeignStockPage(props: object) {
    const result = await the("Navigation").openPage("ForeignStockPage", props);
    if (result?.flagPressed) openLink(getGameUrl("travelagency.php"), result.shortTap ? "short" : "long");
  }
}
