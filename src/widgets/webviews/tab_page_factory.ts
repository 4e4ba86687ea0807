import { the } from "../../config/registry.ts";
import type { WebViewFull, WebViewPageFactory } from "../../models/browser/web_view_page.ts";
import { platform } from "../../platform/platform.ts";
import { viewHandlersById } from "../../providers/web_view/view_handlers.ts";
import { clock } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { WebViewFullState } from "./page/web_view_full_state.ts";
import { pageModuleCreators } from "./tools/page_modules.ts";

/** Time between two searches for views that no tab uses. */
const viewCleanupIntervalMs = 60_000;
/** A sleeping tab's view is closed after the tab has been unused for this long. */
const sleepingTabViewCloseDelayMs = 86_400_000;

/**
 * Creates the pages of tabs. After a reload of the app, the host still has the views from before. A tab continues with
 * its own view, with everything typed into it, even if it is opened much later. Views without a tab are closed.
 */
export class TabPageFactory implements WebViewPageFactory {
  private readonly _leftoverViewIdsPromise: Promise<Set<string>>;

  constructor() {
    // Resumes all views, as they may have been paused while the app was in the background before the reload.
    unawaited(platform().webViews.resumeAllTabs(), "resume");
    this._leftoverViewIdsPromise = platform()
      .webViews.getViewIds()
      .then(
        (views) => new Set(views),
        () => new Set<string>(),
      );
    setTimeout(() => void this._cleanUpLeftoverViews(), viewCleanupIntervalMs);
  }

  create(properties: WebViewFull) {
    return new WebViewFullState(properties, pageModuleCreators, this._takeLeftoverViewId(properties.tabUid));
  }

  async confirmClosingLeftoverPage(tabUid: string) {
    const viewId = findViewIdOfTab(await this._leftoverViewIdsPromise, tabUid);
    if (viewId === undefined) return true;
    // An error means that the web page is already gone.
    const hasClosed = await platform()
      .webViews.tryToClosePage(viewId)
      .catch(() => true);
    if (hasClosed) return true;
    // Loads the tab, which takes over the view with the open page.
    const browser = the("WebViewProvider");
    browser.activateTab(browser.tabList.findIndex((tab) => tab.tabUid === tabUid));
    return (await browser.getTabByUid(tabUid)?.webView?.askBeforeClosing?.()) ?? true;
  }

  private async _takeLeftoverViewId(tabUid: string): Promise<string | undefined> {
    const leftoverViewIds = await this._leftoverViewIdsPromise;
    const tabViewId = findViewIdOfTab(leftoverViewIds, tabUid);
    if (tabViewId !== undefined) leftoverViewIds.delete(tabViewId);
    return tabViewId;
  }

  private async _cleanUpLeftoverViews() {
    const leftoverViewIds = await this._leftoverViewIdsPromise;
    const { webViews } = platform();
    for (const viewId of leftoverViewIds) {
      if (isViewOfRecentlyUsedSleepingTab(viewId)) {
        // Pauses the view, which may have been the visible one before the reload and still be running.
        if (!the("WebViewProvider").browserDoNotPauseWebview) unawaited(webViews.pause(viewId), "pause");
        continue;
      }
      // Forgets the view, so that a tab that is opened later creates a new one.
      leftoverViewIds.delete(viewId);
      if (!viewHandlersById.has(viewId))
        await webViews.dispose(viewId).catch((error) => log(`Old view ${viewId}: ${error}`));
    }
    if (leftoverViewIds.size > 0) setTimeout(() => void this._cleanUpLeftoverViews(), viewCleanupIntervalMs);
  }
}

const findViewIdOfTab = (viewIds: Set<string>, tabUid: string) =>
  [...viewIds].find((viewId) => viewId.startsWith(tabUid));

/** Whether the view belongs to a tab that was used in the last day, but not since the app was reloaded. */
const isViewOfRecentlyUsedSleepingTab = (viewId: string) =>
  the("WebViewProvider").tabList.some(
    ({ tabUid, webView, lastUsedTime }) =>
      viewId.startsWith(tabUid) && !webView && clock.getMsSince(lastUsedTime) < sleepingTabViewCloseDelayMs,
  );
