import { find, the } from "../../../config/registry.ts";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { showDialog } from "../../../providers/navigation.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { log } from "../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { confirmPageRequestUnlessJustAsked } from "./confirm_page_request.ts";
import type { TabAddressReporter } from "./tab_address_reporter.ts";

/** How long a tab's lock stays off after a tap on "Override!". */
const lockOffAfterOverrideMs = 2000;
const minLockWarningIntervalMs = 3000;
/** Minimum time between two new tabs for addresses that a tab's lock has refused. */
const minLockNewTabIntervalMs = 3000;

/** The parts of a tab's page that `PageNavigationPolicy` uses. */
interface PageNavigationPolicyOwner extends Pick<WebViewPage, "properties" | "currentUrl" | "loadUrl"> {
  readonly historyReporter: TabAddressReporter;
  /** Whether a web page has loaded in this tab. The tab's lock applies only from then on. */
  readonly hasLoadedPage: boolean;
  /** Stores the address that is being requested. Loading it may take long or fail. */
  setRequestedUrl(url: string): void;
  countOpenedPage(): void;
}

/** Decides which addresses a tab's web page may open. */
export class PageNavigationPolicy {
  private readonly _page: PageNavigationPolicyOwner;
  private _isLockOverridden = false;
  private _lastLockNewTabAt = -minLockNewTabIntervalMs;

  constructor(page: PageNavigationPolicyOwner) {
    this._page = page;
  }

  /** Handlers for the engine's requests about this view. */
  readonly engineRequestHandlers: WebViewController["engineRequestHandlers"] = {
    "webView.navigate": ({ url, isMainFrame, method, byTap }) => {
      if (!isMainFrame) return true;
      if (!/^(https?|zendrakuvo):/i.test(url)) {
        unawaited(this._openInOtherAppOrAskFirst(url, byTap), "open outside");
        return false;
      }
      const isNavigationAllowed = this._handleNavigation(url, byTap);
      if (isNavigationAllowed) this._page.setRequestedUrl(method === "GET" ? url : "");
      if (isNavigationAllowed && byTap) this._page.countOpenedPage();
      return isNavigationAllowed;
    },
    "webView.createWindow": (window) => this._handleNewWindow(window),
  };

  // Handlers of navigation requests. They must not wait for the web page, which responds only after the decision.

  private _handleNavigation(targetUrl: string, byTap: boolean): boolean {
    const page = this._page;
    if (this.refuseIfFullyLocked(targetUrl)) return false;
    page.historyReporter.forgetUnrecordedLoad();
    if (isUserScriptUrl(targetUrl)) {
      unawaited(this._offerUserScript(targetUrl, byTap), "offer script");
      return false;
    }
    const secureUrl = toHttpsUnlessConfiguredAsHttp(targetUrl);
    if (secureUrl !== targetUrl) {
      page.loadUrl(secureUrl);
      return false;
    }
    const imageUrl = removeProfileImageVersion(targetUrl);
    if (imageUrl !== targetUrl) {
      page.loadUrl(imageUrl);
      return false;
    }
    return true;
  }

  private async _openInOtherAppOrAskFirst(targetUrl: string, byTap: boolean) {
    const { clientDevice } = platform();
    const urlScheme = /^[a-z][a-z0-9+.-]*:/i.exec(targetUrl)?.[0];
    const canOpenApp = clientDevice.isUrlSafeToOpen(targetUrl);
    // Asks the user unless they tapped on this web page. The device only knows that there was some tap in the app.
    if (
      canOpenApp &&
      !byTap &&
      !(await confirmPageRequestUnlessJustAsked(
        this._page,
        `This page wants to open another app: ${urlScheme}`,
        "Open",
      ))
    )
      return;
    if (canOpenApp && clientDevice.openUrlExternally(targetUrl)) return;
    log(`Error launching intent: no app for ${targetUrl.split(":")[0]}`);
    const text = urlScheme
      ? `Cannot find a compatible app for link ${urlScheme}`
      : "Cannot find a compatible app for this link!";
    showBrowserToast({ text, color: toastPalette.orange, seconds: 4 });
  }

  /**
   * Opens the dialog for a userscript file if the user tapped a link to the file, else asks first. Otherwise a web page
   * could open one dialog after another and block the app.
   */
  private async _offerUserScript(targetUrl: string, byTap: boolean) {
    // Ignores requests while the dialog is open, as no tap can come from the web page behind it.
    if (the("Navigation").dialogs.some(({ name }) => name === "UserScriptsAddDialog")) return;
    const text = `This page wants to add a script: ${new URL(targetUrl).host}`;
    if (byTap || (await confirmPageRequestUnlessJustAsked(this._page, text, "Look"))) this._page.loadUrl(targetUrl);
  }

  /** Opens the dialog for new userscripts if the address is a userscript file. Returns false for other addresses. */
  openDialogIfUserScript(targetUrl: string): boolean {
    if (!isUserScriptUrl(targetUrl)) return false;
    const scriptsProvider = find("UserScriptsProvider");
    if (!scriptsProvider) return false;
    const existingScript = scriptsProvider.userScriptList.find((script) => script.url === targetUrl);
    const text = existingScript ? "UserScript already exists, redirecting!" : "UserScript detected, redirecting!";
    showBrowserToast({ text, color: toastPalette.blue });
    showDialog("UserScriptsAddDialog", { script: existingScript, url: targetUrl });
    return true;
  }

  private _handleNewWindow({
    windowId,
    url,
    byTap,
    inBackground,
  }: {
    windowId: string;
    url: string | null;
    byTap: boolean;
    inBackground: boolean;
  }): boolean {
    const targetUrl = toHttpsUnlessConfiguredAsHttp(url ?? "");
    if (!byTap) {
      if (targetUrl !== "") unawaited(this._offerNewTab(targetUrl), "offer tab");
      return false;
    }
    if (this.openDialogIfUserScript(targetUrl)) return false;
    if (!the("SettingsProvider").useTabsFullBrowser) {
      if (targetUrl !== "") this._page.loadUrl(targetUrl);
      return false;
    }
    the("WebViewProvider").addTab({ url: targetUrl, windowId, shouldActivate: !inBackground });
    return true;
  }

  private async _offerNewTab(url: string) {
    const isTabAccepted = await confirmPageRequestUnlessJustAsked(
      this._page,
      `This page wants to open a tab: ${new URL(url).host}`,
      "Open",
    );
    if (!isTabAccepted || this.openDialogIfUserScript(url)) return;
    if (the("SettingsProvider").useTabsFullBrowser) the("WebViewProvider").addTab({ url, shouldActivate: true });
    else this._page.loadUrl(url);
  }

  // Locked tabs

  /**
   * Returns true if the tab's full lock forbids an address, after showing a warning or opening the address in a new
   * tab, as the user has chosen. A full lock keeps the visible tab on its page, except for the pairs of pages that the
   * user has allowed.
   */
  refuseIfFullyLocked(targetUrl: string): boolean {
    const page = this._page;
    const browser = the("WebViewProvider");
    const tab = browser.getTabByUid(page.properties.tabUid);
    if (!tab?.isLocked || !tab.isLockFull || !browser.isTabUidActive(tab.tabUid)) return false;
    if (targetUrl === "" || this._isLockOverridden || !page.hasLoadedPage || page.currentUrl === "") return false;
    const settings = the("SettingsProvider");
    if (isNavigationAllowedByExceptions(settings.lockedTabsNavigationExceptions, page.currentUrl, targetUrl))
      return false;
    if (hasSameOriginAndPath(page.currentUrl, targetUrl)) return false;

    // Uses the machine's monotonic time, because the app's clock may be corrected in between.
    const now = performance.now();
    if (
      settings.showTabLockWarnings &&
      now - (browser.lastLockWarningTime ?? -minLockWarningIntervalMs) >= minLockWarningIntervalMs
    ) {
      browser.lastLockWarningTime = now;
      this._showLockWarning(targetUrl);
    }
    if (settings.fullLockNavigationAttemptOpensNewTab && now - this._lastLockNewTabAt >= minLockNewTabIntervalMs) {
      this._lastLockNewTabAt = now;
      browser.addTab({ url: targetUrl });
    }
    return true;
  }

  private _showLockWarning(targetUrl: string) {
    showBrowserToast({
      text: "This tab is locked!",
      action: {
        text: "Override!",
        run: () => {
          this._isLockOverridden = true;
          this._page.loadUrl(targetUrl);
          setTimeout(() => {
            this._isLockOverridden = false;
          }, lockOffAfterOverrideMs);
        },
      },
    });
  }
}

const isUserScriptUrl = (url: string) => url.endsWith(".user.js");

/** Returns whether two addresses differ only in query or fragment, e.g. pages of one forum or list. */
function hasSameOriginAndPath(firstUrl: string, secondUrl: string): boolean {
  const [from, to] = [firstUrl, secondUrl].map((url) => (URL.canParse(url) ? new URL(url) : null));
  return !!from && !!to && from.origin === to.origin && from.pathname === to.pathname;
}

/** Returns whether one of the user's pairs of addresses allows this navigation, in either direction. */
function isNavigationAllowedByExceptions(pairs: readonly (readonly string[])[], from: string, to: string): boolean {
  return pairs.some((pair) => {
    const [firstPattern = "", secondPattern = ""] = pair.map((pattern) =>
      toHttpsUnlessConfiguredAsHttp(pattern.trim()),
    );
    if (firstPattern === "" || secondPattern === "") return false;
    return (
      (matchesWildcardPattern(firstPattern, from) && matchesWildcardPattern(secondPattern, to)) ||
      (matchesWildcardPattern(secondPattern, from) && matchesWildcardPattern(firstPattern, to))
    );
  });
}

function matchesWildcardPattern(pattern: string, url: string): boolean {
  if (!pattern.includes("*")) return url.includes(pattern);
  const escapedParts = pattern.split("*").map((part) => part.replace(/[.+?^${}()|[\]\\]/g, "\\$&"));
  return new RegExp(escapedParts.join(".*"), "i").test(url);
}

/** Removes the version from a profile picture's address, which otherwise doesn't open. */
function removeProfileImageVersion(targetUrl: string): string {
  if (!URL.canParse(targetUrl)) return targetUrl;
  const { hostname } = new URL(targetUrl);
  return hostname === getProfileImageHost() ? targetUrl.replaceAll(/\?v=\d+/g, "") : targetUrl;
}

const getProfileImageHost = () => new URL(platform().config.gameSite).hostname.replace(/^www\./, "profileimages.");
