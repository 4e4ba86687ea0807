import { find, the } from "../../../config/registry.ts";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { secureAddress } from "../../../services/secure_address.ts";
import { log } from "../../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { playerAnswers } from "./player_answers.ts";
import { askForPage } from "./unasked.ts";
import type { Visits } from "./visits.ts";

const overrideMs = 2000;
const warnEveryMs = 3000;
const newTabEveryMs = 3000;

/** A page as it moves. */
interface MovingPage extends Pick<WebViewPage, "widget" | "currentUrl" | "load"> {
  readonly visits: Visits;
  /** At least one page has loaded; a tab's lock holds only from then on. */
  readonly firstLoadStopped: boolean;
  /** It may take long until it is there, or never come. */
  setsOutFor(url: string): void;
}

/** Where a page may go. */
export class PageNavigation {
  private readonly _page: MovingPage;
  private _lockOverride = false;
  private _lastLockedNewTabMs = -newTabEveryMs;

  constructor(page: MovingPage) {
    this._page = page;
  }

  /** What the engine asks about this view. */
  readonly answers: WebViewController["answers"] = {
    "webView.navigate": ({ url, isMainFrame, method, byTap }) => {
      if (!isMainFrame) return true;
      if (!/^(https?|zendrakuvo):/i.test(url)) {
        unawaited(this._openOutside(url, byTap), "open outside");
        return false;
      }
      const may = this._mayNavigate(url, byTap);
      if (may) this._page.setsOutFor(method === "GET" ? url : "");
      return may;
    },
    "webView.createWindow": (window) => this._createWindow(window),
    ...playerAnswers,
    "webView.dialog": async (dialog) => {
      const answer = await playerAnswers["webView.dialog"](dialog);
      if (dialog.kind === "beforeunload" && !answer.accept) this._page.visits.stays();
      return answer;
    },
  };

  // Decisions. They never ask the page itself: it answers only when the decision is made.

  private _mayNavigate(target: string, byTap: boolean): boolean {
    const page = this._page;
    if (this.isLockedAgainst(target)) return false;
    page.visits.leaves();
    if (isScriptFile(target)) {
      unawaited(this._offerScript(target, byTap), "offer script");
      return false;
    }
    const secure = secureAddress(target);
    if (secure !== target) {
      page.load(secure);
      return false;
    }
    const picture = withoutVersion(target);
    if (picture !== target) {
      page.load(picture);
      return false;
    }
    return true;
  }

  private async _openOutside(target: string, byTap: boolean) {
    const { hand } = platform();
    const scheme = /^[a-z][a-z0-9+.-]*:/i.exec(target)?.[0];
    const canOpen = hand.canOpen(target);
    // The device only knows that the player tapped somewhere in the app.
    if (canOpen && !byTap && !(await askForPage(this._page, `This page wants to open another app: ${scheme}`, "Open")))
      return;
    if (canOpen && hand.openOutside(target)) return;
    log(`Error launching intent: no app for ${target.split(":")[0]}`);
    const text = scheme
      ? `Cannot find a compatible app for link ${scheme}`
      : "Cannot find a compatible app for this link!";
    showBrowserToast({ text, color: toastColors.orange, seconds: 4 });
  }

  /** A page that leads to one file after the other would else keep the player from the app. */
  private async _offerScript(target: string, byTap: boolean) {
    // Nobody taps on the page behind it.
    if (the("Navigation").dialogs.some(({ name }) => name === "UserScriptsAddDialog")) return;
    const text = `This page wants to add a script: ${new URL(target).host}`;
    if (byTap || (await askForPage(this._page, text, "Look"))) this._page.load(target);
  }

  /** A script file opens where scripts are added, not as a page. */
  isUserScript(target: string): boolean {
    if (!isScriptFile(target)) return false;
    const scripts = find("UserScriptsProvider");
    if (!scripts) return false;
    const known = scripts.userScriptList.find((script) => script.url === target);
    const text = known ? "UserScript already exists, redirecting!" : "UserScript detected, redirecting!";
    showBrowserToast({ text, color: toastColors.blue });
    unawaited(the("Navigation").ask("UserScriptsAddDialog", { script: known, url: target }), "add script");
    return true;
  }

  private _createWindow({ windowId, url, byTap }: { windowId: string; url: string | null; byTap: boolean }): boolean {
    const target = secureAddress(url ?? "");
    if (!byTap) {
      if (target !== "") unawaited(this._offerTab(target), "offer tab");
      return false;
    }
    if (this.isUserScript(target)) return false;
    if (!the("SettingsProvider").useTabsFullBrowser) {
      if (target !== "") this._page.load(target);
      return false;
    }
    the("WebViewProvider").addTab({ url: target, windowId, inFront: true });
    return true;
  }

  private async _offerTab(url: string) {
    const isWanted = await askForPage(this._page, `This page wants to open a tab: ${new URL(url).host}`, "Open");
    if (!isWanted || this.isUserScript(url)) return;
    if (the("SettingsProvider").useTabsFullBrowser) the("WebViewProvider").addTab({ url, inFront: true });
    else this._page.load(url);
  }

  // Locked tabs

  /** A fully locked tab keeps its page while it is on screen, but for the pairs of pages that the player allows. */
  isLockedAgainst(target: string): boolean {
    const page = this._page;
    const browser = the("WebViewProvider");
    const tab = browser.getTabByUid(page.widget.tabUid);
    if (!tab?.isLocked || !tab.isLockFull || !browser.isTabUidActive(tab.tabUid)) return false;
    if (target === "" || this._lockOverride || !page.firstLoadStopped || page.currentUrl === "") return false;
    const settings = the("SettingsProvider");
    if (isException(settings.lockedTabsNavigationExceptions, page.currentUrl, target)) return false;
    if (isSamePlace(page.currentUrl, target)) return false;

    // By the machine's own time: the game's may jump in between.
    const now = performance.now();
    if (settings.showTabLockWarnings && now - (browser.lastLockWarningTime ?? -warnEveryMs) >= warnEveryMs) {
      browser.lastLockWarningTime = now;
      this._warn(target);
    }
    if (settings.fullLockNavigationAttemptOpensNewTab && now - this._lastLockedNewTabMs >= newTabEveryMs) {
      this._lastLockedNewTabMs = now;
      browser.addTab({ url: target });
    }
    return true;
  }

  private _warn(target: string) {
    showBrowserToast({
      text: "This tab is locked!",
      action: {
        text: "Override!",
        run: () => {
          this._lockOverride = true;
          this._page.load(target);
          setTimeout(() => {
            this._lockOverride = false;
          }, overrideMs);
        },
      },
    });
  }
}

const isScriptFile = (url: string) => url.endsWith(".user.js");

/** What follows the path turns the leaves of one page: a forum's, a list's. */
function isSamePlace(one: string, other: string): boolean {
  const [from, to] = [one, other].map((url) => (URL.canParse(url) ? new URL(url) : null));
  return !!from && !!to && from.origin === to.origin && from.pathname === to.pathname;
}

/** Whether a pair of the player's list allows the move, in either direction. */
function isException(pairs: readonly (readonly string[])[], from: string, to: string): boolean {
  return pairs.some((pair) => {
    const [one = "", other = ""] = pair.map((pattern) => secureAddress(pattern.trim()));
    if (one === "" || other === "") return false;
    return (matches(one, from) && matches(other, to)) || (matches(other, from) && matches(one, to));
  });
}

function matches(pattern: string, url: string): boolean {
  if (!pattern.includes("*")) return url.includes(pattern);
  const escaped = pattern.split("*").map((part) => part.replace(/[.+?^${}()|[\]\\]/g, "\\$&"));
  return new RegExp(escaped.join(".*"), "i").test(url);
}

/** Profile pictures come with a version that keeps them from opening. */
function withoutVersion(target: string): string {
  if (!URL.canParse(target)) return target;
  const { hostname } = new URL(target);
  return hostname === profileImageHost() ? target.replaceAll(/\?v=\d+/g, "") : target;
}

const profileImageHost = () => new URL(platform().config.gameSite).hostname.replace(/^www\./, "profileimages.");
