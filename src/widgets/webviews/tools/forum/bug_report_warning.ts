import { reaction } from "mobx";
import { showDialog } from "../../../../providers/navigation.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";

const bugForumPattern = /[&/]f=19(?!\d)/;

/** Returns true only once in each document, also if the app is reloaded meanwhile. */
const returnTrueOnceScript = `(() => {
  const app = (window.__zendrakuvo ??= {});
  return !app.isBugWarningShown && (app.isBugWarningShown = true);
})()`;

/**
 * Shows a dialog, once for each tab, when the user starts a thread in the game's bug forum: bugs of this app belong
 * elsewhere.
 */
export function bugForumWarningModule(page: TabPage): PageModule {
  const stopReaction = reaction(
    () => page.isVisible && page.currentGamePage?.kind === "newThread" && bugForumPattern.test(page.currentUrl),
    (isReport) => {
      if (!isReport) return;
      stopReaction();
      unawaited(async () => {
        if ((await page.runScript(returnTrueOnceScript)) !== false)
          showDialog("BugForumWarningDialog", { pageForSupportThread: page });
      }, "bug report warning");
    },
  );
  return { dispose: stopReaction };
}
