import CssBaseline from "@mui/material/CssBaseline";
import { ThemeProvider as MuiThemeProvider, useColorScheme } from "@mui/material/styles";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useLayoutEffect, useState } from "react";
import { find, the } from "./config/registry.ts";
import { DrawerPage } from "./drawer.tsx";
import { cssColor } from "./utils/stored_color.ts";
import { unawaited } from "./utils/unawaited.ts";
import { FaultBar, FaultPage } from "./widgets/common/faults.tsx";
import { type Fault, Guard } from "./widgets/common/guard.tsx";
import { loadedView } from "./widgets/common/loaded_view.tsx";
import { OpenPageContext } from "./widgets/common/open_page.ts";
import { OpenDialogs, OpenPages, pageComponent } from "./widgets/common/open_pages.tsx";
import { useRoomForBoth } from "./widgets/common/split_screen_button.tsx";
import { StorageNotice } from "./widgets/common/storage_notice.tsx";
import { theme } from "./widgets/common/theme.ts";
import { useFocusBack } from "./widgets/common/use_focus_back.ts";
import { EnginePrewarm } from "./widgets/webviews/engine_prewarm.tsx";

const Toasts = loadedView(() => import("./widgets/common/toasts.tsx"));

/** No page of the navigation: the browser lies over them all. */
const overApp = -1;

/**
 * The root view: the app and the browser, side by side or one over the other. Until the stored theme is known, the page
 * keeps the background that the host gave it.
 */
export const MyApp = observer(() => {
  if (!the("ThemeProvider").restored) return null;
  return (
    <MuiThemeProvider theme={theme} defaultMode="system" noSsr>
      <CssBaseline enableColorScheme />
      <PlayersTheme>
        <div style={{ height: "100%", display: "flex", flexDirection: "column" }}>
          <div style={{ flex: 1, minHeight: 0 }}>
            <Layout />
          </div>
          <StorageNotice />
        </div>
        <OpenDialogs />
        <AppBorder />
        <Guard name="toasts" fallback={(fault) => <FaultBar text="The app's messages can't be shown." fault={fault} />}>
          <Toasts />
        </Guard>
        <EnginePrewarm />
      </PlayersTheme>
    </MuiThemeProvider>
  );
});

const PlayersTheme = observer(({ children }: { children: ReactNode }) => {
  const { currentTheme, accesibilityNoTextColors, useMaterial3, statusBarColor } = the("ThemeProvider");
  const { setMode, setColorScheme } = useColorScheme();

  // Before the browser paints: this device may have shown another theme last.
  useLayoutEffect(() => {
    if (currentTheme === "light") {
      setMode("light");
      return;
    }
    const plain = currentTheme === "extraDark" && accesibilityNoTextColors;
    setColorScheme({ dark: plain ? "extraDarkPlain" : currentTheme });
    setMode("dark");
  }, [currentTheme, accesibilityNoTextColors, setMode, setColorScheme]);

  useEffect(() => {
    find("WebViewProvider")?.followAppTheme(currentTheme === "light" ? "light" : "dark");
  }, [currentTheme]);

  useEffect(() => {
    document.querySelector<HTMLMetaElement>("meta[name=theme-color]")!.content = cssColor(statusBarColor);
  }, [statusBarColor]);

  useEffect(() => {
    document.documentElement.toggleAttribute("data-plain-texts", accesibilityNoTextColors);
  }, [accesibilityNoTextColors]);

  useEffect(() => {
    document.documentElement.style.setProperty("--mui-shape-borderRadius", useMaterial3 ? "16px" : "4px");
  }, [useMaterial3]);

  return children;
});

const Layout = observer(() => {
  const browser = find("WebViewProvider");
  const [loaded, setLoaded] = useState(false);
  const wide = useRoomForBoth();

  useEffect(() => {
    const load = async () => {
      // Before anything is drawn: start values would show, and act, for a moment.
      await Promise.all([the("SettingsProvider").loaded, browser?.restorePreferences()]);
    };
    unawaited(
      load().finally(() => setLoaded(true)),
      "browser settings",
    );
  }, [browser]);

  const position = browser?.splitScreenPosition ?? "off";
  useEffect(() => {
    if (!loaded || !browser) return;
    if (!browser.webViewSplitActive && position !== "off" && wide) {
      browser.webViewSplitActive = true;
      browser.browserForegroundWithSplitTransition();
    } else if (browser.webViewSplitActive && (position === "off" || !wide)) {
      browser.webViewSplitActive = false;
      browser.browserShowInForeground = !browser.splitScreenRevertsToApp;
    }
  }, [loaded, browser, position, wide]);

  const split = browser?.webViewSplitActive ?? false;
  const inFront = browser?.browserShowInForeground ?? false;
  // Whoever went to a page of the game from the midst of a list goes on there.
  useFocusBack(loaded && inFront && !split);

  if (!loaded) return <div style={{ height: "100%", background: "var(--second)" }} />;

  // In its dialog style the browser lies over the app, which stays in sight.
  const floats = inFront && !split && browser?.bottomBarStyleEnabled && browser.bottomBarStyleType === 2;
  // Both halves stay mounted under the same parents in every arrangement, so that neither loses its state.
  return (
    <div
      style={{
        height: "100%",
        position: "relative",
        display: "flex",
        flexDirection: position === "left" ? "row-reverse" : "row",
      }}
    >
      <div
        style={{ flex: "1 1 0", minWidth: 0, display: inFront && !split && !floats ? "none" : "block" }}
        inert={floats}
      >
        <div id="app-side" style={{ height: "100%", position: "relative", contain: "strict" }}>
          {/* What the section lifts above its own content stays below the pages over it. */}
          <div style={{ height: "100%", isolation: "isolate" }} inert={!the("Navigation").currentRouteHasDrawer}>
            <DrawerPage />
          </div>
          <OpenPages />
        </div>
      </div>
      {browser && (
        <div
          id="browser-side"
          style={{
            flex: "1 1 0",
            minWidth: 0,
            display: inFront || split ? "block" : "none",
            background: floats ? "rgb(0 0 0 / 0.5)" : "var(--canvas)",
            ...(floats ? { position: "absolute", inset: 0 } : {}),
          }}
        >
          <BrowserSide />
        </div>
      )}
    </div>
  );
});

/** The browser screen, built when it is first brought forward. */
const BrowserSide = observer(() => {
  const screen = the("WebViewProvider").stackView;
  const View = screen && pageComponent("WebViewStackView");
  return (
    View && (
      <Guard name="browser" fallback={(fault) => <BrokenBrowser fault={fault} />}>
        <View {...screen} />
      </Guard>
    )
  );
});

/** Without its files the browser still leads back to the app. */
function BrokenBrowser({ fault }: { fault: Fault }) {
  const close = () => {
    the("WebViewProvider").browserShowInForeground = false;
  };
  return (
    <OpenPageContext.Provider value={{ id: overApp, close }}>
      <FaultPage fault={fault} />
    </OpenPageContext.Provider>
  );
}

/** The chain watcher's alert colour around everything. */
const AppBorder = observer(() => {
  const chain = find("ChainStatusController");
  if (!chain?.watcherActive) return null;
  return (
    <div
      style={{
        position: "fixed",
        inset: 0,
        border: `3px solid ${chain.pulseColor}`,
        pointerEvents: "none",
        zIndex: 1400,
      }}
    />
  );
});
