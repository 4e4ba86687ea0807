import "./dev_tools.css";
import { mdiCodeTags, mdiDatabase, mdiLanguageJavascript, mdiNetworkOutline, mdiTimerOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { pause } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { BounceTabBar } from "../../widgets/common/bounce_tab_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import { PageDialog } from "../../widgets/common/page_dialog.tsx";
import type { ToolPage } from "../../widgets/webviews/page/page_module.ts";
import { NetworkTab } from "./network_tab.tsx";
import { ScriptsTab } from "./scripts_tab.tsx";
import { StorageTab } from "./storage_tab.tsx";
import { TerminalTab } from "./terminal_tab.tsx";

const tabs = [
  { label: "Terminal", icon: mdiCodeTags, View: TerminalTab },
  { label: "Network", icon: mdiNetworkOutline, View: NetworkTab },
  { label: "Storage", icon: mdiDatabase, View: StorageTab },
  { label: "Scripts", icon: mdiLanguageJavascript, View: ScriptsTab },
];

/** A tab's page from the inside. */
const DevToolsMainPage = observer(({ tabUid, initialTab }: Pages["DevToolsMainPage"]) => {
  const { close } = useOpenPage<"DevToolsMainPage">();
  const [tab, setTab] = useState(initialTab);
  const [isAway, setIsAway] = useState(false);
  const isGone = useRef(false);
  useEffect(
    () => () => {
      isGone.current = true;
    },
    [],
  );
  const browser = the("WebViewProvider");
  // One that broke down has another in its place.
  const current = browser.getTabByUid(tabUid)?.webView;
  const page = current && "controller" in current ? (current as ToolPage) : null;
  const isLeft = !page || (!isAway && !browser.isOnScreen);
  useEffect(() => {
    // The tab closed itself, or a notification has led the player out of the browser.
    if (isLeft) close();
  }, [isLeft, close]);

  const showPage = async (seconds: number) => {
    // The menu closes first.
    await pause(0.3);
    if (isGone.current) return;
    unawaited(browser.startDevToolsCooldown(seconds), "developer tools");
    close({ seconds, tab });
  };
  const { View } = tabs[tab]!;
  return (
    <PageDialog
      title="Dev Tools"
      scrolls={false}
      isAway={isAway}
      actions={
        <MenuButton
          path={mdiTimerOutline}
          label="Interact with WebView"
          actions={[5, 15, 30, 60].map((seconds) => ({
            label: `Show browser for ${seconds} seconds`,
            run: () => unawaited(showPage(seconds), "developer tools"),
          }))}
        />
      }
      fixed={
        <BounceTabBar
          atTop
          items={tabs.map(({ label, icon }) => ({ label, view: <Icon path={icon} /> }))}
          index={tab}
          onTabChanged={(index) => {
            platform().hand.closeKeyboard();
            setTab(index);
          }}
        />
      }
    >
      {page && <View key={page.controller?.id} page={page} leaveFor={setIsAway} />}
    </PageDialog>
  );
});
export default DevToolsMainPage;
