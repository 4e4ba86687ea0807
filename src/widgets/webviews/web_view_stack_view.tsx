import { when } from "mobx";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { isSeriesOver, loadSavedSeries } from "../../providers/chain/saved_series.ts";
import type { InitialBrowserViewOptions } from "../../providers/web_view/web_view_provider.ts";
import { prefs } from "../../services/prefs.ts";
import { errorText, log } from "../../utils/log.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { showBrowserToast, toastPalette } from "../../utils/toasts.ts";
import { AnimatedIndexedStack } from "../common/animated_indexed_stack.tsx";
import { ErrorBoundary } from "../common/error_boundary.tsx";
import { LoadingMessage } from "../common/status_messages.tsx";
import { useIsAppHidden } from "../common/use_is_page_visible.ts";
import { WebviewFab } from "./fab/webview_fab.tsx";
import { WebViewFullView } from "./page/web_view_full.tsx";
import "./screen/browser.css";
import { bottomBarHeight } from "./screen/bar_heights.ts";
import { startHandlingBrowserShortcuts } from "./screen/browser_shortcuts.ts";
import { BrowserErrorView, BrowserPlaceholder } from "./screen/empty_browser.tsx";
import { TabBar } from "./screen/tab_bar.tsx";
import { useBrowserTours } from "./screen/tours.ts";

const maxOtherTabsRestoreDelayMs = 1000;

/** The browser: one visible web page and the tab bar below. */
const WebViewStackView = observer((options: InitialBrowserViewOptions) => {
  const browser = the("WebViewProvider");
  const [isReady, setIsReady] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the options apply only to the first start of the browser
  useEffect(() => {
    let isUnmounted = false;
    const { restoreSessionCookie, useTabsFullBrowser } = the("SettingsProvider");
    const restoreTabs = async () => {
      const savedSeries = await loadSavedSeries();
      // Continues the user's last series of attacks, whatever has opened the browser.
      const chainingPayload = savedSeries && isSeriesOver(savedSeries) ? null : savedSeries;
      await browser.initialiseMain({ ...options, chainingPayload, restoreSessionCookie });
      const isOtherTabActive =
        options.initUrl === null && useTabsFullBrowser && (await prefs.getWebViewLastActiveTab()) > 0;
      // Shows the main tab now, unless the last session ended in another tab. That one is restored first, so that the
      // main tab doesn't flash up.
      if (!isOtherTabActive) {
        setIsReady(true);
        // Waits a moment, so that the main tab gets a head start. Ends the wait if the user opens a new tab, which can
        // only be saved together with the other tabs.
        await when(() => browser.tabList.length > 1, { timeout: maxOtherTabsRestoreDelayMs }).catch(() => undefined);
      }
      if (isUnmounted) return;
      await browser.initialiseSecondary({ useTabsFullBrowser });
      browser.assessPeriodidTabRemovalOnLaunch();
    };
    restoreTabs()
      .catch((error) => {
        log(`KUVO Crash at StackView load: ${errorText(error)}`);
        logErrorToCrashlytics("KUVO Crash at StackView load", error);
      })
      .finally(() => setIsReady(true));
    return () => {
      isUnmounted = true;
      browser.verticalMenuClose();
      browser.clearOnDispose();
    };
  }, []);

  return (
    <BrowserSafeArea>
      <ErrorBoundary
        nameInLog="StackView load"
        renderFallback={(viewError) => <BrowserErrorView viewError={viewError} />}
      >
        {isReady ? (
          <WebPagesAndTabBar />
        ) : (
          <BrowserPlaceholder>
            <LoadingMessage text="" />
          </BrowserPlaceholder>
        )}
      </ErrorBoundary>
    </BrowserSafeArea>
  );
});
export default WebViewStackView;

function closeBrowserWithError() {
  showBrowserToast({ text: "Something went wrong, please try again.", color: toastPalette.orange, seconds: 6 });
  the("WebViewProvider").browserShowInForeground = false;
}

/**
 * The browser's area on the screen. It stays clear of the phone's notch, rounded corners and bars, depending on the
 * settings.
 */
const BrowserSafeArea = observer(({ children }: { children: ReactNode }) => {
  const browser = the("WebViewProvider");
  const { fullScreenOverNotch, fullScreenOverBottom, fullScreenOverSides } = the("SettingsProvider");
  const { currentUiMode, webViewSplitActive } = browser;
  const isDialogStyle = browser.bottomBarStyleEnabled && browser.bottomBarStyleType === 2;
  const getEdgeInset = (edge: string, isGivenUp: boolean) =>
    currentUiMode === "fullScreen" && isGivenUp ? "0px" : `var(--inset-${edge})`;
  // Adds no inset on the side next to the app in split screen, as that isn't an edge of the screen.
  const getSideInset = (edge: "left" | "right") =>
    webViewSplitActive && browser.splitScreenPosition !== edge ? "0px" : getEdgeInset(edge, fullScreenOverSides);
  const browserInsets = [
    getEdgeInset("top", fullScreenOverNotch),
    getSideInset("right"),
    getEdgeInset("bottom", fullScreenOverBottom),
    getSideInset("left"),
  ];
  return (
    <div className={`k-browser ${currentUiMode} ${isDialogStyle ? "floats" : ""} ${webViewSplitActive ? "split" : ""}`}>
      <div style={isDialogStyle ? undefined : { inset: browserInsets.join(" ") }}>{children}</div>
    </div>
  );
});

const WebPagesAndTabBar = observer(() => {
  const browser = the("WebViewProvider");
  const { useTabsFullBrowser, tabsHideBarColor, androidFastKeyboard } = the("SettingsProvider");
  const { tabList, currentTab, isBrowserOnScreen: isVisible, currentUiMode } = browser;
  const isAppVisible = !useIsAppHidden();
  useBrowserTours(isVisible);

  // Pauses all web pages while the app isn't visible, as they would use processor time.
  useEffect(() => {
    if (!isVisible || isAppVisible) return;
    browser.pauseAllWebviews();
    return () => {
      if (browser.isBrowserOnScreen) browser.resumeAllWebviews();
    };
  }, [browser, isVisible, isAppVisible]);

  useEffect(startHandlingBrowserShortcuts, []);

  // Activates the main tab if tabs are switched off, so that it runs and receives the user's actions.
  useEffect(() => {
    if (!useTabsFullBrowser) browser.activateTab(0);
  }, [browser, useTabsFullBrowser]);

  // Leaves full screen if the user ends it by the device's own gesture.
  useEffect(() => {
    const onFullScreenChange = () => {
      if (!document.fullscreenElement && browser.currentUiMode === "fullScreen") browser.setCurrentUiMode("window");
    };
    document.addEventListener("fullscreenchange", onFullScreenChange);
    return () => document.removeEventListener("fullscreenchange", onFullScreenChange);
  }, [browser]);

  // Lets the keyboard cover the web page, so that the page isn't drawn again in a smaller size.
  useEffect(() => {
    const { virtualKeyboard } = navigator as { virtualKeyboard?: { overlaysContent: boolean } };
    if (!virtualKeyboard || !isVisible || !androidFastKeyboard) return;
    virtualKeyboard.overlaysContent = true;
    return () => {
      virtualKeyboard.overlaysContent = false;
    };
  }, [isVisible, androidFastKeyboard]);

  const hasNoTabs = tabList.length === 0;
  useEffect(() => {
    if (hasNoTabs) closeBrowserWithError();
  }, [hasNoTabs]);

  const shownTabIndex = useTabsFullBrowser ? currentTab : 0;
  const tabPages = tabList.map(({ tabUid, webView }, index) => ({
    key: webView?.properties.key ?? tabUid,
    view: webView && (
      <ErrorBoundary nameInLog="tab" renderFallback={(viewError) => <BrowserErrorView viewError={viewError} />}>
        <WebViewFullView page={webView} isShown={isVisible && isAppVisible && index === shownTabIndex} />
      </ErrorBoundary>
    ),
  }));
  const isTabBarRaised =
    browser.bottomBarStyleEnabled && currentUiMode === "window" && !browser.browserBottomBarStylePlaceTabsAtBottom;
  const bottom = isTabBarRaised ? bottomBarHeight : 0;
  return (
    <>
      <AnimatedIndexedStack index={shownTabIndex}>{tabPages}</AnimatedIndexedStack>
      <WebviewFab />
      {!useTabsFullBrowser ? null : browser.hideTabs && currentUiMode === "window" ? (
        <span
          style={{
            position: "absolute",
            left: 0,
            right: 0,
            bottom,
            height: 4,
            background: toCssColor(tabsHideBarColor),
          }}
        />
      ) : (
        <TabBar bottom={bottom} />
      )}
    </>
  );
});
