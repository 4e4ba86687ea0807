import type { WebViewFull, WebViewPages } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { isInUse } from "../../../providers/web_view/web_view_controller.ts";
import { log } from "../../../utils/log.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { pageModules } from "./page_modules.ts";
import { WebViewFullState } from "./web_view_full_state.ts";

/** By then every tab that wants its old view has it. */
const takeOverMs = 60_000;

/**
 * Makes the pages of tabs. When the player's browser loaded the app anew, the host still has the views of before: a tab
 * takes its own up again, with everything that was typed into it. What nobody takes is closed.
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
    setTimeout(() => void this._closeLeft(), takeOverMs);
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
    for (const view of left) {
      // A tab that is opened later gets a new one.
      left.delete(view);
      if (isInUse(view)) continue;
      await platform()
        .webViews.dispose(view)
        .catch((error) => log(`Old view ${view}: ${error}`));
    }
  }
}
