import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

const reportsForum = /[&/]f=19(?!\d)/;

/** Who begins a thread in the game's forum for faults is told once where the app's own are read. */
export function bugReportWarningModule(page: ToolPage): PageModule {
  const stop = reaction(
    () => page.isSeen && page.game?.name === "newThread" && reportsForum.test(page.currentUrl),
    (isReport) => {
      if (!isReport) return;
      stop();
      unawaited(the("Navigation").ask("BugReportWarningDialog", { page }), "bug report");
    },
  );
  return { dispose: stop };
}
