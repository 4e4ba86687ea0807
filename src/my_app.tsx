import CssBaseline from "@mui/material/CssBaseline";
import { ThemeProvider as MuiThemeProvider, useColorScheme } from "@mui/material/styles";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useLayoutEffect, useState } from "react";
import { find, the } from "./config/registry.ts";
import { DrawerPage } from "./drawer.tsx";
import { toCssColor } from "./utils/stored_color.ts";
import { unawaited } from "./utils/unawaited.ts";
import { type CaughtErrorWithRetry, ErrorBoundary } from "./widgets/common/error_boundary.tsx";
import { ErrorBarWithReloadButton, ViewErrorPage } from "./widgets/common/error_views.tsx";
import { lazyView } from "./widgets/common/lazy_view.tsx";
import { findLazyPageComponent, OpenedDialogs, OpenedPages } from "./widgets/common/opened_pages.tsx";
import { PageHandleContext } from "./widgets/common/page_handle.ts";
import { useCanSplitScreen } from "./widgets/common/split_screen_button.tsx";
import { UnsavedOrDamagedDataNotice } from "./widgets/common/storage_notice.tsx";
import { theme } from "./widgets/common/theme.ts";
import { useRestoreFocus } from "./widgets/common/use_restore_focus.ts";
import { EnginePrewarm } from "./widgets/webviews/engine_prewarm.tsx";

const Toasts = lazyView(() => import("./widgets/common/toasts.tsx"));

/** An id that no page has. `ViewErrorPage` shows a back button only for pages with an id. */
const inAppBrowserFailedPageId = -1;

/**
 * The root view with the app and the browser, side by side or one over the other. Renders nothing until the stored
 * theme is loaded.
 */
export const MyApp = observer(() => {
  if (!the("ThemeProvider").isThemeLoaded) return null;
  return (
    <MuiThemeProvider theme={theme} defaultMode="system" noSsr>
      <CssBaseline enableColorScheme />
      <UserTheme>
        <div style={{ height: "100%", display: "flex", flexDirection: "column" }}>
          <div style={{ flex: 1, minHeight: 0 }}>
            <AppAndBrowserLayout />
          </div>
          <UnsavedOrDamagedDataNotice />
        </div>
        <OpenedDialogs />
        <AppBorder />
        <ErrorBoundary
          nameInLog="toasts"
          renderFallback={(fault) => (
            <ErrorBarWithReloadButton text="The app's messages can't be shown." viewError={fault} />
          )}
        >
          <Toasts />
        </ErrorBoundary>
        <EnginePrewarm />
      </UserTheme>
    </MuiThemeProvider>
  );
});

const UserTheme = observer(({ children }: { children: ReactNode }) => {
  const { currentTheme, accesibilityNoTextColors, useMaterial3, statusBarColor } = the("ThemeProvider");
  const { setMode, setColorScheme } = useColorScheme();

  // Applies the user's theme before the first paint. The MUI library starts with the theme last used on this device,
  // which may be another one.
  useLayoutEffect(() => {
    if (currentTheme === "light") {
      setMode("light");
      return;
    }
    const hasPlainColors = currentTheme === "extraDark" && accesibilityNoTextColors;
    setColorScheme({ dark: hasPlainColors ? "extraDarkPlain" : currentTheme });
    setMode("dark");
  }, [currentTheme, accesibilityNoTextColors, setMode, setColorScheme]);

  useEffect(() => {
    document.querySelector<HTMLMetaElement>("meta[name=theme-color]")!.content = toCssColor(statusBarColor);
  }, [statusBarColor]);

  useEffect(() => {
    document.documentElement.toggleAttribute("data-plain-texts", accesibilityNoTextColors);
  }, [accesibilityNoTextColors]);

  useEffect(() => {
    document.documentElement.style.setProperty("--mui-shape-borderRadius", useMaterial3 ? "16px" : "4px");
  }, [useMaterial3]);

  return children;
});

const AppAndBrowserLayout = observer(() => {
  const browser = find("WebViewProvider");
  const [isLoaded, setLoaded] = useState(false);
  const hasRoomForBoth = useCanSplitScreen();

  useEffect(() => {
    const loadBrowser = async () => {
      // Loads the settings before the app is drawn. Otherwise, it would appear with the default settings for a moment.
      await Promise.all([the("SettingsProvider").whenLoaded, browser?.restorePreferences()]);
    };
    unawaited(
      loadBrowser().finally(() => setLoaded(true)),
      "browser settings",
    );
  }, [browser]);

  const splitPosition = browser?.splitScreenPosition ?? "off";
  useEffect(() => {
    if (!isLoaded || !browser) return;
    if (!browser.webViewSplitActive && splitPosition !== "off" && hasRoomForBoth) {
      browser.webViewSplitActive = true;
      browser.browserForegroundWithSplitTransition();
    } else if (browser.webViewSplitActive && (splitPosition === "off" || !hasRoomForBoth)) {
      browser.webViewSplitActive = false;
      browser.browserShowInForeground = !browser.splitScreenRevertsToApp;
    }
  }, [isLoaded, browser, splitPosition, hasRoomForBoth]);

  const isSplitScreenOpen = browser?.webViewSplitActive ?? false;
  const isBrowserInFront = browser?.browserShowInForeground ?? false;
  // Returns the focus to the app when the browser closes, e.g. to the list in which the user opened a page of the game.
  useRestoreFocus(isLoaded && isBrowserInFront && !isSplitScreenOpen);

  if (!isLoaded) return <div style={{ height: "100%", background: "var(--second)" }} />;

  // Whether the browser covers only part of the app, as in its dialog style.
  const isBrowserFloating =
    isBrowserInFront && !isSplitScreenOpen && browser?.bottomBarStyleEnabled && browser.bottomBarStyleType === 2;
  // Keeps both halves at the same place in the React tree in every layout, because moving them would reset their state.
  return (
    <div
      style={{
        height: "100%",
        position: "relative",
        display: "flex",
        flexDirection: splitPosition === "left" ? "row-reverse" : "row",
      }}
    >
      <div
        style={{
          flex: "1 1 0",
          minWidth: 0,
          display: isBrowserInFront && !isSplitScreenOpen && !isBrowserFloating ? "none" : "block",
        }}
        inert={isBrowserFloating}
      >
        <div id="app-side" style={{ height: "100%", position: "relative", contain: "strict" }}>
          {/* Keeps elements with a high z-index in the section below the pages that cover it. */}
          <div style={{ height: "100%", isolation: "isolate" }} inert={!the("Navigation").currentRouteHasDrawer}>
            <DrawerPage />
          </div>
          <OpenedPages />
        </div>
      </div>
      {browser && (
        <div
          id="browser-side"
          style={{
            flex: "1 1 0",
            minWidth: 0,
            display: isBrowserInFront || isSplitScreenOpen ? "block" : "none",
            background: isBrowserFloating ? "rgb(0 0 0 / 0.5)" : "var(--canvas)",
            ...(isBrowserFloating ? { position: "absolute", inset: 0 } : {}),
          }}
        >
          <InAppBrowser />
        </div>
      )}
    </div>
  );
});

/** The in-app browser's view, which is created when the browser is first opened. */
const InAppBrowser = observer(() => {
  const browserView = the("WebViewProvider").stackView;
  const View = browserView && findLazyPageComponent("WebViewStackView");
  return (
    View && (
      <ErrorBoundary nameInLog="browser" renderFallback={(fault) => <InAppBrowserFailedPage fault={fault} />}>
        <View {...browserView} />
      </ErrorBoundary>
    )
  );
});

/** Replaces the browser after an error, e.g. if its files can't be loaded. Its back button leads back to the app. */
function InAppBrowserFailedPage({ fault }: { fault: CaughtErrorWithRetry }) {
  const close = () => {
    the("WebViewProvider").browserShowInForeground = false;
  };
  return (
    <PageHandleContext.Provider value={{ id: inAppBrowserFailedPageId, close }}>
      <ViewErrorPage viewError={fault} />
    </PageHandleContext.Provider>
  );
}

/** Border around the whole app in the current alert color of the chain watcher, shown while the watcher is on. */
const AppBorder = observer(() => {
  const chainStatus = find("ChainStatusController");
  if (!chainStatus?.watcherActive) return null;
  return (
    <div
      style={{
        position: "fixed",
        inset: 0,
        border: `3px solid ${chainStatus.pulseColor}`,
        pointerEvents: "none",
        zIndex: 1400,
      }}
    />
  );
});
