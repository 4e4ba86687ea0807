import { reaction } from "mobx";
import { showDialog } from "../../../../providers/navigation.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";

const bugForumPattern = /[&/]f=19(?!\d)/;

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
      showDialog("BugForumWarningDialog", { pageForSupportThread: page });
    },
  );
  return { dispose: stopReaction };
}
