/*
 * Adds a button to the bar of trade pages that opens a menu of three vault links. A tapped entry
 * turns its path into a full game address with `getGameUrl` and passes it to one of two callbacks:
 * the page's own `loadUrl`, or a function that adds a browser tab. The entries for new tabs appear
 * only while the setting for tabs in the full browser is on.
 */
import { mdiSafe } from "@mdi/js";
import Menu from "@mui/material/Menu";
import MenuItem from "@mui/material/MenuItem";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../../config/registry.ts";
import { getGameUrl } from "../../../../services/open_link.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import type { PageModule, TabPage } from "../../page/page_module.ts";

const vaultLinks = [
  ["Personal vault", "properties.php#/p=options&tab=vault"],
  ["Faction vault", "factions.php?step=your#/tab=armoury&start=0&sub=donate"],
  ["Company vault", "companies.php#/option=funds"],
] as const;

/** A menu that opens the user's vaults during a trade, in this tab or a new one. */
export function tradePageVaultsMenuModule(page: TabPage): PageModule {
  // Reads the browser's setting at the moment of the tap, so a change of it applies to the next
  // link without rebuilding the module.
  const openInNewTab = (url: string) => {
    const browser = the("WebViewProvider");
    browser.addTab({ url, shouldActivate: browser.automaticChangeToNewTabFromURL });
  };
  return {
    gamePagesWithPanelAndButton: ["trade"],
    BarButton: observer(() => <VaultsMenu onOpenInThisTab={page.loadUrl} onOpenInNewTab={openInNewTab} />),
  };
}

interface Props {
  onOpenInThisTab(url: string): void;
  onOpenInNewTab(url: string): void;
}

function VaultsMenu({ onOpenInThisTab, onOpenInNewTab }: Props) {
  // Doubles as the open state: null means closed, and an element is both the sign to open and the
  // place to attach the menu.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // The text also serves as the React key, so it must be unique in the menu. The " (new tab)"
  // suffix keeps the two groups apart.
  const createMenuItem = (text: string, open: (url: string) => void, path: string) => (
    <MenuItem
      key={text}
      onClick={() => {
        setAnchor(null);
        open(getGameUrl(path));
      }}
    >
      {text}
    </MenuItem>
  );
  return (
    <>
      <IconButton icon={mdiSafe} label="Vaults" onTap={(event) => setAnchor(event.currentTarget)} />
      <Menu
        open={anchor !== null}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        slotProps={{ list: { "aria-label": "Vaults" } }}
      >
        {vaultLinks.map(([name, path]) => createMenuItem(name, onOpenInThisTab, path))}
        {the("SettingsProvider").useTabsFullBrowser &&
          vaultLinks.map(([name, path]) => createMenuItem(`${name} (new tab)`, onOpenInNewTab, path))}
      </Menu>
    </>
  );
}
