/*
 * Shows a dialog with the developer tools for one browser tab, and a tab bar to switch between
 * them. Each render looks up the tab's web view by `tabUid`, and the dialog closes itself when
 * there is none. The selected tool gets the page, and a setter with which it can hide the dialog
 * without closing it. The timer menu does close the dialog, and hands the chosen seconds and the
 * open tool's index back as the result.
 */
import "./dev_tools.css";
import { mdiCodeTags, mdiDatabase, mdiLanguageJavascript, mdiNetworkOutline, mdiTimerOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { BounceTabBar } from "../../widgets/common/bounce_tab_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageDialog } from "../../widgets/common/page_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import type { TabPage } from "../../widgets/webviews/page/page_module.ts";
import { NetworkTab } from "./network_tab.tsx";
import { ActiveUserScriptsTab } from "./scripts_tab.tsx";
import { StorageTab } from "./storage_tab.tsx";
import { TerminalTab } from "./terminal_tab.tsx";

/**
 * The position in this list is the tool's index. `initialTabIndex`, the tab bar and
 * `selectedTabIndex` in the result all use it, so a new order changes which tool they mean.
 */
const toolTabs = [
  { label: "Terminal", icon: mdiCodeTags, View: TerminalTab },
  { label: "Network", icon: mdiNetworkOutline, View: NetworkTab },
  { label: "Storage", icon: mdiDatabase, View: StorageTab },
  { label: "Scripts", icon: mdiLanguageJavascript, View: ActiveUserScriptsTab },
];

/** Developer tools for the web page in a browser tab. */
const DevToolsMainPage = observer(({ tabUid, initialTabIndex }: Pages["DevToolsMainPage"]) => {
  const { close } = usePageHandle<"DevToolsMainPage">();
  const [tab, setTab] = useState(initialTabIndex);
  const [isHidden, setIsHidden] = useState(false);
  // A ref instead of state, because `showWebPageForSeconds` has to read the current value after
  // its pause, not the value from the render that started it.
  const isUnmounted = useRef(false);
  useEffect(
    () => () => {
      isUnmounted.current = true;
    },
    [],
  );
  const browser = the("WebViewProvider");
  // Looks up the tab's web view at each render, because a new one replaces it after a crash.
  const webView = browser.getTabByUid(tabUid)?.webView;
  // A web view without a `controller` property counts as no page, which closes the tools as well.
  const page = webView && "controller" in webView ? (webView as TabPage) : null;
  // While a tool has hidden the dialog, a browser that is off screen doesn't close it. A missing
  // page closes it in either case.
  const shouldClose = !page || (!isHidden && !browser.isBrowserOnScreen);
  useEffect(() => {
    // Closes the tools when the tab has closed, or when a notification has led the user out of the browser.
    if (shouldClose) close();
  }, [shouldClose, close]);

  const showWebPageForSeconds = async (seconds: number) => {
    // Waits for the menu's closing animation.
    await pauseForSeconds(0.3);
    // The dialog may have gone during the pause, for example because its tab was closed. Going on
    // would start a cooldown and close the dialog a second time.
    if (isUnmounted.current) return;
    unawaited(browser.startDevToolsCooldown(seconds), "developer tools");
    close({ hideDurationSeconds: seconds, selectedTabIndex: tab });
  };
  // The index must be from 0 to 3, because any other value finds no tool and the destructuring
  // throws.
  const { View } = toolTabs[tab]!;
  return (
    <PageDialog
      title="Dev Tools"
      isScrolledByDialog={false}
      isHidden={isHidden}
      appBarButtons={
        <MenuButton
          icon={mdiTimerOutline}
          label="Interact with WebView"
          actions={[5, 15, 30, 60].map((seconds) => ({
            label: `Show browser for ${seconds} seconds`,
            run: () => unawaited(showWebPageForSeconds(seconds), "developer tools"),
          }))}
        />
      }
      fixedContent={
        <BounceTabBar
          isAtTop
          tabs={toolTabs.map(({ label, icon }) => ({ label, icon: <Icon path={icon} /> }))}
          selectedIndex={tab}
          onTabChanged={(index) => {
            platform().clientDevice.closeKeyboard();
            setTab(index);
          }}
        />
      }
    >
      {page && <View key={page.controller?.id} page={page} setDevToolsHidden={setIsHidden} />}
    </PageDialog>
  );
});
export default DevToolsMainPage;
