import { the } from "../../../config/registry.ts";
import type { WebViewFull, WebViewPageFactory } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { hasControllerForView } from "../../../providers/web_view/web_view_controller.ts";
import { clock } from "../../../utils/clock.ts";
import { log } from "../../../utils/log.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { pageModules } from "./page_modules.ts";
import { WebViewFullState } from "./web_view_full_state.ts";

/** Time between two searches for views that no tab uses. */
const cleanupIntervalMs = 60_000;
/** A sleeping tab's view is closed after the tab has been unused for this long. */
const maxUnusedMs = 86_400_000;

/**
 * Creates the pages of tabs. After a reload of the app, the host still has the views from before. A tab continues with
 * its own view, with everything typed into it, even if it is opened much later. Views without a tab are closed.
 */
export class TabPageFactory implements WebViewPageFactory {
  private readonly _leftoverViews: Promise<Set<string>>;

  constructor() {
    // Resumes all views, as they may have been paused while the app was in the background before the reload.
    unawaited(platform().webViews.resumeAllTabs(), "resume");
    this._leftoverViews = platform()
      .webViews.getViewIds()
      .then(
        (views) => new Set(views),
        () => new Set<string>(),
      );
    setTimeout(() => void this._closeUnusedViews(), cleanupIntervalMs);
  }

  create(properties: WebViewFull) {
    return new WebViewFullState(properties, pageModules, this._takeLeftoverView(properties.tabUid));
  }

  private async _takeLeftoverView(tabUid: string): Promise<string | undefined> {
    const leftoverViews = await this._leftoverViews;
    const tabViewId = [...leftoverViews].find((view) => view.startsWith(tabUid));
    if (tabViewId !== undefined) leftoverViews.delete(tabViewId);
    return tabViewId;
  }

  private async _closeUnusedViews() {
    const leftoverViews = await this._leftoverViews;
    const { webViews } = platform();
    for (const view of leftoverViews) {
      if (belongsToSleepingTab(view)) {
        // Pauses the view, which may have been the visible one before the reload and still be running.
        if (!the("WebViewProvider").browserDoNotPauseWebview) unawaited(webViews.pause(view), "pause");
        continue;
      }
      // Forgets the view, so that a tab that is opened later creates a new one.
      leftoverViews.delete(view);
      if (!hasControllerForView(view)) await webViews.dispose(view).catch((error) => log(`Old view ${view}: ${error}`));
    }
    if (leftoverViews.size > 0) setTimeout(() => void this._closeUnusedViews(), cleanupIntervalMs);
  }
}

/** Whether the view belongs to a tab that hasn't been opened since the app was reloaded. */
const belongsToSleepingTab = (view: string) =>
  the("WebViewProvider").tabList.some(
    ({ tabUid, webView, lastUsedTime }) =>
      view.startsWith(tabUid) && !webView && clock.getMsSince(lastUsedTime) < maxUnusedMs,
  );
