import { hasPage } from "../config/pages.ts";
import { the } from "../config/registry.ts";
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { platform } from "../platform/platform.ts";
import { gameUrl, openLink } from "../services/open_link.ts";
import { getTravelStage } from "../services/travel/flights.ts";
import { clock } from "../utils/clock.ts";
import { showToast } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import { startJointAttack } from "./chain/attack_series.ts";
import * as entry from "./entry_routes.ts";
import { createStillHereCheck } from "./still_here_check.ts";

const maxLoadingMs = 5_000;
/** Delay before a toast says that the alert is being opened. Faster responses show no toast. */
const toastDelayMs = 200;

interface Shell {
  settingsLoaded: Promise<void>;
  bringAppForward(): void;
  callSectionFromOutside(section: DrawerSection, props?: object): void;
}

/**
 * Opens the right page for everything that reaches the app from outside: notifications, pushes, links and files. Waits
 * until the settings are loaded.
 */
export class EntryRouter {
  private readonly _shell: Shell;

  constructor(shell: Shell) {
    this._shell = shell;
  }

  /** Starts to listen for events that open the app. Call this before anything loads, so that no event is missed. */
  listen() {
    platform().on("notification.response", ({ payload, actionId }) => {
      // A tap on one of the notification's buttons is handled by the feature that added the button.
      if (payload && actionId === undefined) unawaited(this.openPayload(payload), "notification");
    });
    platform().on("push.opened", ({ data }) => unawaited(this.openPush(data), "push"));
    platform().on("opened", (what) => {
      unawaited("link" in what ? this.openLink(what.link) : this.openFile(what.bytes), "opened from outside");
    });
  }

  /** Opens the destination of a tapped notification. */
  openPayload(payload: string) {
    return this._openOnceSettingsLoaded(() => entry.getPayloadDestination(payload, the("SettingsProvider")));
  }
  openPush(data: Record<string, string>) {
    return this._openOnceSettingsLoaded(() => entry.getPushDestination(data, the("SettingsProvider")));
  }
  /** Opens a home-screen widget's link, a quick action by its name, or a deep link. */
  openLink(link: string) {
    const deep = entry.getDeepLinkDestination(link, platform().config.gameSite);
    if (deep) return this._openOnceSettingsLoaded(() => deep, "deeplink");
    const action = entry.getQuickActionDestination(link);
    if (action) return this._openOnceSettingsLoaded(() => action, "quickItem");
    return this._openOnceSettingsLoaded(() => entry.getWidgetLinkDestination(link, the("SettingsProvider")));
  }

  /** Opens a file in the import dialog, which also reports files that the app can't use. */
  readonly openFile = async (bytes: Uint8Array) => {
    await this._shell.settingsLoaded;
    this._shell.bringAppForward();
    await the("Navigation").openDialog("PreferencesImportDialog", { bytes });
  };

  /**
   * Opens the destination that the callback returns. The callback runs after the settings are loaded, as the
   * destination may depend on them.
   */
  private async _openOnceSettingsLoaded(
    getDestination: () => entry.Destination | null,
    tap: BrowserTapType = "notification",
  ) {
    await this._shell.settingsLoaded;
    const destination = getDestination();
    if (destination) this._open(destination, tap);
    else this._shell.bringAppForward();
  }

  private _open(destination: entry.Destination, tap: BrowserTapType) {
    if ("game" in destination) openLink(gameUrl(destination.game), tap);
    else if ("url" in destination) openLink(destination.url, tap);
    else if ("chain" in destination) unawaited(startJointAttack(destination.chain), "chain");
    else if ("retals" in destination) unawaited(this._openRetals(destination.otherwise, tap), "retaliation");
    else if ("stocks" in destination) unawaited(this._openStocks(destination.otherwise, tap), "foreign stocks");
    else if ("page" in destination) {
      const { page, props, otherwise } = destination;
      if (!hasPage(page)) {
        this._open(otherwise, tap);
        return;
      }
      if (page === "SettingsBrowserPage") this._shell.callSectionFromOutside("settings");
      else this._shell.bringAppForward();
      unawaited(page === "ForeignStockPage" ? this._showStocks(props) : the("Navigation").open(page, props), page);
    } else {
      const { section, props, otherwise } = destination;
      if (otherwise && !hasPage(`section:${section}`)) this._open(otherwise, tap);
      else this._shell.callSectionFromOutside(section, props);
    }
  }

  /**
   * Opens the list of retaliation targets, or a single attack if the game responds too slowly: the time for a
   * retaliation is short.
   */
  private async _openRetals(otherwise: entry.Destination, tap: BrowserTapType) {
    const loading =
      the("UserController").factionId === 0 ? Promise.resolve(false) : the("RetalsController").updateRetals();
    await this._openOnceFetched(loading, (canRead) => {
      if (canRead) this._shell.callSectionFromOutside("chaining", { requestedTab: { tab: "retals" } });
      else this._open(otherwise, tap);
    });
  }

  /** Opens the items sold at the player's travel destination, or `otherwise` if the player is already at home. */
  private async _openStocks(otherwise: entry.Destination, tap: BrowserTapType) {
    const ownStatus = the("OwnStatusController");
    const statusRequest = hasPage("ForeignStockPage") ? ownStatus.fetchStatus() : Promise.resolve(null);
    await this._openOnceFetched(statusRequest, (response) => {
      const { travel } = response ?? ownStatus.statusModel ?? {};
      const isAbroadOrFlying = travel && getTravelStage(travel, clock.now()) !== "home";
      const props = { destinationCountry: travel?.destination ?? undefined };
      this._open(isAbroadOrFlying ? { page: "ForeignStockPage", props, otherwise } : otherwise, tap);
    });
  }

  /**
   * Passes the loaded value to `open`, or null if loading failed or took too long. Doesn't call `open` if the player
   * has moved on to something else.
   */
  private async _openOnceFetched<T>(loading: Promise<T>, open: (response: T | null) => void) {
    const isStillHere = createStillHereCheck();
    let closeToast: (() => void) | undefined;
    const toastTimer = setTimeout(() => {
      closeToast = showToast({ text: "Opening your alert...", seconds: null, isAboutWorkInProgress: true });
    }, toastDelayMs);
    const response = await withTimeout(loading, maxLoadingMs, new Error("The game is slow")).catch(() => null);
    clearTimeout(toastTimer);
    closeToast?.();
    if (isStillHere()) open(response);
  }

  /** Opens the foreign stocks page. A tap on a country's flag there opens the game's travel agency. */
  private async _showStocks(props: object) {
    const result = await the("Navigation").open("ForeignStockPage", props);
    if (result?.flagPressed) openLink(gameUrl("travelagency.php"), result.shortTap ? "short" : "long");
  }
}
