import { the } from "../../../config/registry.ts";
import type { WebViewFull, WebViewPages } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { isInUse } from "../../../providers/web_view/web_view_controller.ts";
import { clock } from "../../../utils/clock.ts";
import { log } from "../../../utils/log.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { pageModules } from "./page_modules.ts";
import { WebViewFullState } from "./web_view_full_state.ts";

/** From one look for views without a tab to the next. */
const lookMs = 60_000;
/** A tab that nobody has used for so long loses its page. */
const restMs = 86_400_000;

/**
 * Makes the pages of tabs. When the player's browser loaded the app anew, the host still has the views of before: a tab
 * takes its own up again, with everything that was typed into it, even if the player opens it much later. What belongs to
 * no tab is closed.
 */
export class TabPages implements WebViewPages {
  private readonly _left: Promise<Set<string>>;

  constructor() {
    // The page before may have ended with its browser out of sight, and all views at rest.
    unawaited(platform().webViews.resumeAll(), "resume");
    this._left = platform()
      .webViews.list()
      .then(
        (views) => new Set(views),
        () => new Set<string>(),
      );
    setTimeout(() => void this._closeLeft(), lookMs);
  }

  create(widget: WebViewFull) {
    return new WebViewFullState(widget, pageModules, this._take(widget.tabUid));
  }

  private async _take(tabUid: string): Promise<string | undefined> {
    const left = await this._left;
    const own = [...left].find((view) => view.startsWith(tabUid));
    if (own !== undefined) left.delete(own);
    return own;
  }

  private async _closeLeft() {
    const left = await this._left;
    const { webViews } = platform();
    for (const view of left) {
      if (isWaitedFor(view)) {
        // It may have been the one on screen.
        if (!the("WebViewProvider").browserDoNotPauseWebview) unawaited(webViews.pause(view), "pause");
        continue;
      }
      // A tab that is opened later gets a new one.
      left.delete(view);
      if (!isInUse(view)) await webViews.dispose(view).catch((error) => log(`Old view ${view}: ${error}`));
    }
    if (left.size > 0) setTimeout(() => void this._closeLeft(), lookMs);
  }
}

/** Its tab sleeps since the app was loaded anew. */
const isWaitedFor = (view: string) =>
  the("WebViewProvider").tabList.some(
    ({ tabUid, webView, lastUsedTime }) => view.startsWith(tabUid) && !webView && clock.since(lastUsedTime) < restMs,
  );
