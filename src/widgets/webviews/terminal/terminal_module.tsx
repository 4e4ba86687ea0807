/*
 * Connects a tab's page to its terminal. Console messages go to TerminalProvider under the tab's
 * id, and the panel below the page reads them from there. The panel also opens the large dialog
 * for the same page.
 */
import { mdiArrowCollapse, mdiArrowExpand, mdiClose, mdiDelete, mdiFullscreen, mdiShareVariant } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import { showDialog } from "../../../providers/navigation.ts";
import { shareText } from "../../../services/copy_text.ts";
import { toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../common/icon_button.tsx";
import type { PageModule, TabPage } from "../page/page_module.ts";
import { TerminalLines } from "./terminal_lines.tsx";

/** Records the console of a tab's web pages, and shows the terminal below the page if the user has switched it on. */
export function terminalModule(page: TabPage): PageModule {
  const { tabUid } = page.properties;
  // Created once for each module, so that View stays the same component. A new observer on each
  // access would make React mount the panel again and lose its chosen size.
  const panel = { position: "bottom" as const, View: observer(() => <QuickTerminal page={page} />) };
  return {
    // A getter, so that the setting is read on each access and the panel can come and go without a
    // new module.
    get panel() {
      return the("SettingsProvider").terminalEnabled ? panel : undefined;
    },
    // Doesn't depend on the setting, so messages from before the panel was switched on are
    // recorded too. As they are stored by tab and not by page, they can outlast a change of page.
    onConsoleMessage: (text, isError) => the("TerminalProvider").addInstruction(tabUid, text, { isError }),
    dispose() {
      // Keeps the terminal if the tab gets a new page.
      if (!the("WebViewProvider").getTabByUid(tabUid)) the("TerminalProvider").removeTerminal(tabUid);
    },
  };
}

const shareTerminalText = (text: string) =>
  shareText(text, { text: "Terminal copied to the clipboard!", color: toastPalette.green, isAboutBrowser: true });

const QuickTerminal = observer(({ page }: { page: TabPage }) => {
  // Kept only in this component, so the panel is back at 140 pixels whenever it is mounted again.
  const [isLarge, setIsLarge] = useState(false);
  const terminal = the("TerminalProvider");
  const { tabUid } = page.properties;
  // An empty terminal disables sharing and clearing, while closing, resizing and opening the
  // dialog stay possible.
  const isTerminalEmpty = terminal.getLinesNewestFirst(tabUid).length === 0;
  return (
    <section className="k-quick-term" aria-label="Terminal" style={{ height: isLarge ? 280 : 140 }}>
      <header>
        <IconButton
          icon={mdiClose}
          iconSize="s"
          color="var(--red)"
          label="Close the terminal"
          onTap={() => the("SettingsProvider").changeTerminalEnabled(false)}
        />
        <IconButton
          icon={isLarge ? mdiArrowCollapse : mdiArrowExpand}
          iconSize="s"
          color="var(--amber)"
          label={isLarge ? "Smaller" : "Larger"}
          onTap={() => setIsLarge(!isLarge)}
        />
        <IconButton
          icon={mdiFullscreen}
          color="var(--blue)"
          label="Open the terminal"
          onTap={() => showDialog("TerminalDialog", { page })}
        />
        <IconButton
          icon={mdiShareVariant}
          iconSize="s"
          color="var(--green)"
          label="Share"
          disabled={isTerminalEmpty}
          onTap={() => unawaited(shareTerminalText(terminal.getTerminal(tabUid)), "share terminal")}
        />
        <IconButton
          icon={mdiDelete}
          iconSize="s"
          color="var(--orange)"
          label="Clear"
          disabled={isTerminalEmpty}
          onTap={() => terminal.clearTerminal(tabUid)}
        />
      </header>
      <div>
        <TerminalLines tabUid={tabUid} />
      </div>
    </section>
  );
});
