import { observer } from "mobx-react-lite";
import { useEffect, useState, useSyncExternalStore } from "react";
import { the } from "../../config/registry.ts";
import type { BrowserScreen } from "../../providers/web_view/web_view_provider.ts";
import { logErrorToCrashlytics } from "../../utils/crash_reports.ts";
import { errorText, log } from "../../utils/log.ts";
import { cssColor } from "../../utils/stored_color.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { AnimatedIndexedStack } from "../common/animated_indexed_stack.tsx";
import { Loading } from "../common/states.tsx";
import { WebviewFab } from "./fab/webview_fab.tsx";
import { WebViewFullView } from "./page/web_view_full.tsx";
import "./screen/browser.css";
import { lowBarHeight } from "./screen/sizes.ts";
import { TabBar } from "./screen/tab_bar.tsx";
import { useBrowserTours } from "./screen/tours.ts";

const secondaryAfterMs = 1000;

/** The browser's whole screen: its pages, one of them seen, and the tabs under them. */
const WebViewStackView = observer((screen: BrowserScreen) => {
  const browser = the("WebViewProvider");
  const [ready, setReady] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the screen is built once and then keeps its own state
  useEffect(() => {
    let timer = 0;
    const { restoreSessionCookie, useTabsFullBrowser } = the("SettingsProvider");
    const restoreOthers = async () => {
      await browser.initialiseSecondary({ recallLastSession: screen.recallLastSession, useTabsFullBrowser });
      browser.assessPeriodidTabRemovalOnLaunch();
    };
    browser
      .initialiseMain({ ...screen, restoreSessionCookie })
      .catch((error) => log(`Main tab: ${errorText(error)}`))
      .finally(() => {
        setReady(true);
        timer = window.setTimeout(() => {
          restoreOthers().catch((error) => {
            log(`KUVO Crash at StackView load: ${errorText(error)}`);
            logErrorToCrashlytics("KUVO Crash at StackView load", error);
          });
        }, secondaryAfterMs);
      });
    return () => {
      window.clearTimeout(timer);
      browser.verticalMenuClose();
      browser.clearOnDispose();
    };
  }, []);

  return (
    <Frame>
      {ready ? (
        <Content />
      ) : (
        <div className="k-web" data-theme="extraDark">
          <Loading text="" />
        </div>
      )}
    </Frame>
  );
});
export default WebViewStackView;

function closeWithError() {
  showToast({ text: "Something went wrong, please try again.", color: toastColors.orange, seconds: 6 });
  the("WebViewProvider").browserShowInForeground = false;
}

/** In the dialog style the browser floats over the app. */
const Frame = observer(({ children }: { children: React.ReactNode }) => {
  const { bottomBarStyleEnabled, bottomBarStyleType, currentUiMode, webViewSplitActive } = the("WebViewProvider");
  const floats = bottomBarStyleEnabled && bottomBarStyleType === 2;
  const margin = floats && currentUiMode === "window" ? "45px 8px" : 0;
  return (
    <div
      style={{
        position: "relative",
        height: "100%",
        background: floats && webViewSplitActive ? "var(--card)" : undefined,
      }}
    >
      <div
        style={{
          position: "absolute",
          inset: margin,
          overflow: "hidden",
          borderRadius: floats ? 5 : undefined,
          boxShadow: floats ? "var(--mui-lift-dialog)" : undefined,
        }}
      >
        {children}
      </div>
    </div>
  );
});

function listenToVisibility(changed: () => void) {
  document.addEventListener("visibilitychange", changed);
  return () => document.removeEventListener("visibilitychange", changed);
}

const Content = observer(() => {
  const browser = the("WebViewProvider");
  const { useTabsFullBrowser, tabsHideBarColor } = the("SettingsProvider");
  const { tabList, currentTab, browserShowInForeground, webViewSplitActive, currentUiMode } = browser;
  const seen = browserShowInForeground || webViewSplitActive;
  const appIsSeen = useSyncExternalStore(listenToVisibility, () => !document.hidden);
  useBrowserTours(seen);

  // Pages that nobody sees cost nothing, whatever they are up to.
  useEffect(() => {
    if (!seen || appIsSeen) return;
    browser.pauseAllWebviews();
    return () => {
      if (browser.browserShowInForeground || browser.webViewSplitActive) browser.resumeAllWebviews();
    };
  }, [browser, seen, appIsSeen]);

  const empty = tabList.length === 0;
  useEffect(() => {
    if (empty) closeWithError();
  }, [empty]);

  const shown = useTabsFullBrowser ? currentTab : 0;
  const pages = tabList.map(({ tabUid, webView }, place) => ({
    key: webView?.widget.key ?? tabUid,
    view: webView && <WebViewFullView page={webView} shown={seen && appIsSeen && place === shown} />,
  }));
  const lifted =
    browser.bottomBarStyleEnabled && currentUiMode === "window" && !browser.browserBottomBarStylePlaceTabsAtBottom;
  const bottom = lifted ? lowBarHeight : 0;
  return (
    <>
      <AnimatedIndexedStack index={shown} onError={closeWithError}>
        {pages}
      </AnimatedIndexedStack>
      <WebviewFab />
      {!useTabsFullBrowser ? null : browser.hideTabs && currentUiMode === "window" ? (
        <span
          style={{
            position: "absolute",
            left: 0,
            right: 0,
            bottom,
            height: 4,
            background: cssColor(tabsHideBarColor),
          }}
        />
      ) : (
        <TabBar bottom={bottom} />
      )}
    </>
  );
});
