/*
 * Shows the user's shortcuts as tiles and loads the chosen one: in the page given to the dialog,
 * in the browser's current tab if no page is given, or in a new tab after a long press. If there
 * are no shortcuts, it offers a button that leads to the page for adding them. That detour closes
 * the dialog, hides the browser while the page is open and then opens a new dialog with the same
 * target page.
 */
import { mdiHeartPlusOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import type { Pages } from "../../../config/pages.ts";
import { the } from "../../../config/registry.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { Icon } from "../../common/icon.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { usePageHandle } from "../../common/page_handle.ts";
import { getShortcutReactKey } from "../../shortcuts/shortcut_react_key.ts";
import { ShortcutTile } from "../../shortcuts/shortcut_tile.tsx";

type WebviewShortcutsDialogProps = Pages["WebviewShortcutsDialog"];

/** Lists the user's shortcuts, to open one in the current tab or a new one. */
const WebviewShortcutsDialog = observer(({ pageToLoadIn }: WebviewShortcutsDialogProps) => {
  const { close } = usePageHandle();
  const { activeShortcuts } = the("ShortcutsProvider");
  // Without a given page the main browser is the target, so the setting alone decides. A given
  // page must also have tab actions. The result controls both the long press and the hint about
  // it.
  const canOpenTabs =
    the("SettingsProvider").useTabsFullBrowser && (!pageToLoadIn || pageToLoadIn.tabOnlyActions !== undefined);

  // A long press where tabs can't be opened falls through to the same loading as a short tap, so
  // it still has an effect.
  const openShortcut = ({ url, shortTap }: { url: string; shortTap: boolean }) => {
    const browser = the("WebViewProvider");
    close();
    if (!shortTap && canOpenTabs) browser.addTab({ url, shouldActivate: true });
    else if (pageToLoadIn) pageToLoadIn.loadUrl(url);
    else browser.loadCurrentTabUrl(url);
  };

  return (
    <KuvoDialog title="Shortcuts" onClose={() => close()} actions={<Button onClick={() => close()}>Close</Button>}>
      {activeShortcuts.length === 0 ? (
        <button
          type="button"
          className="k-tap k-none"
          style={{ width: "100%" }}
          onClick={() => {
            close();
            unawaited(openShortcutsPageThenReturn(pageToLoadIn), "shortcuts");
          }}
        >
          <Icon path={mdiHeartPlusOutline} size="xl" />
          <p>No shortcuts configured, add some!</p>
          <b>Tap the icon to configure</b>
        </button>
      ) : (
        <>
          <p className="k-t11 k-quiet" style={{ textAlign: "center", marginBottom: 12 }}>
            TAP: load in current tab
            {canOpenTabs && (
              <>
                <br />
                LONG PRESS: open a new tab
              </>
            )}
          </p>
          <div className="s-row-of wrap">
            {activeShortcuts.map((shortcut) => (
              <ShortcutTile
                key={getShortcutReactKey(shortcut)}
                shortcut={shortcut}
                tileType="both"
                onOpen={openShortcut}
              />
            ))}
          </div>
        </>
      )}
    </KuvoDialog>
  );
});
export default WebviewShortcutsDialog;

/** Opens the app's page for shortcuts, then returns to this dialog unless the user has gone to another section. */
async function openShortcutsPageThenReturn(page: WebviewShortcutsDialogProps["pageToLoadIn"]) {
  const browser = the("WebViewProvider");
  const drawerState = the("DrawerPageState");
  // Copies the section before the first wait. Reading it afterwards would compare the new value
  // with itself, and a change of section would go unnoticed.
  const { currentSection: section } = drawerState;
  // Remembers whether the main browser was in front. If the user came from the panic browser, it has to stay hidden.
  const wasBrowserInFront = browser.browserShowInForeground;
  if (wasBrowserInFront) browser.browserShowInForeground = false;
  await the("Navigation").openPage("ShortcutsPage", {});
  // Leaves the browser hidden too, as bringing it to the front would cover the section that the
  // user has chosen.
  if (drawerState.currentSection !== section) return;
  if (wasBrowserInFront) browser.browserShowInForeground = true;
  await the("Navigation").openDialog("WebviewShortcutsDialog", { pageToLoadIn: page });
}
