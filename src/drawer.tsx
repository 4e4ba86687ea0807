import Drawer from "@mui/material/Drawer";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { find, the } from "./config/registry.ts";
import type { DrawerSection } from "./models/drawer_section.ts";
import { ConnectivityHandler } from "./providers/connectivity_handler.ts";
import type { DrawerPageState } from "./providers/drawer_page_state.ts";
import { unawaited } from "./utils/unawaited.ts";
import { AuthRecoveryWidget } from "./widgets/auth/auth_recovery_widget.tsx";
import { ErrorBoundary } from "./widgets/common/error_boundary.tsx";
import { ViewErrorDialog, ViewErrorMessage, ViewErrorPage } from "./widgets/common/error_views.tsx";
import { focusPageContent } from "./widgets/common/focus_page.ts";
import { lazyView } from "./widgets/common/lazy_view.tsx";
import { findLazyPageComponent } from "./widgets/common/opened_pages.tsx";
import { LoadingPage } from "./widgets/common/status_messages.tsx";
import { SectionInFrontProvider } from "./widgets/common/use_is_page_visible.ts";
import { DrawerContent } from "./widgets/drawer/drawer_menu.tsx";

const NotificationSheet = lazyView(async () => {
  const { NotificationSheet } = await import("./widgets/notifications/notification_sheet.tsx");
  return { default: NotificationSheet };
});

const drawerWidth = 300;
/** From this window width on, the drawer is shown beside the page instead of over it. */
const dockedMediaQuery = "(min-width: 1200px)";

/** The app's main view: the drawer and the selected section. */
export const DrawerPage = observer(() => {
  const drawerState = the("DrawerPageState");
  const settings = the("SettingsProvider");
  const browser = find("WebViewProvider");
  const isSplit = browser?.webViewSplitActive ?? false;
  const isDocked = useMediaQuery(dockedMediaQuery) && !isSplit;
  const anchor = isSplit && browser?.splitScreenPosition === "left" ? "right" : "left";

  useEffect(() => startAppAndAddListeners(drawerState), [drawerState]);
  // Whether the docked drawer is open. Separate from `isDrawerOpen` of the drawer that covers the page, so that
  // resizing the window neither opens nor closes one of them.
  const [isDockedDrawerOpen, setDockedDrawerOpen] = useState(true);
  useEffect(() => {
    if (isDocked) drawerState.setDrawerOpen(false);
    return settings.openDrawerRequests.listen((by) => {
      if (!isDocked) drawerState.setDrawerOpen(!drawerState.isDrawerOpen);
      // Toggles the docked drawer by its menu button only. "Back" toggles only a drawer that covers the page.
      else if (by === "menu") setDockedDrawerOpen((open) => !open);
    });
  }, [settings, drawerState, isDocked]);

  const frontSection = useRef<HTMLDivElement>(null);
  // Moves the focus to the new section. The closing menu would otherwise return it to the previous section, which is
  // hidden now.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it follows the section
  useEffect(() => {
    if (!isDocked) focusPageContent(frontSection.current);
  }, [drawerState.currentSection]);

  if (!drawerState.isAppLoaded) return <LoadingPage />;
  const menu = (
    <ErrorBoundary nameInLog="menu" renderFallback={(fault) => <ViewErrorMessage viewError={fault} />}>
      <DrawerContent />
    </ErrorBoundary>
  );
  return (
    <>
      <div
        style={{ height: "100%", display: "flex", isolation: "isolate" }}
        inert={the("AuthRecovery").recoveryScreen !== null}
      >
        {isDocked && isDockedDrawerOpen && (
          <aside
            style={{
              width: drawerWidth,
              flex: "none",
              borderRight: "1px solid var(--line)",
              background: "var(--canvas)",
            }}
          >
            {menu}
          </aside>
        )}
        {!isDocked && (
          <Drawer
            anchor={anchor}
            open={drawerState.isDrawerOpen}
            onClose={() => drawerState.setDrawerOpen(false)}
            slotProps={{
              // Widens the drawer by the phone's notch, which is on this side in landscape format.
              paper: {
                sx: { width: `calc(${drawerWidth}px + var(--inset-left))`, maxWidth: "86vw" },
                "aria-label": "Menu",
              },
            }}
          >
            {menu}
          </Drawer>
        )}
        <div
          className="k-shell"
          style={{ flex: 1, minWidth: 0, position: "relative", display: "flex", flexDirection: "column" }}
        >
          <GameUnreachableBanner />
          <div style={{ flex: 1, minHeight: 0, position: "relative" }}>
            {drawerState.mountedSections.map((section) => (
              <div
                key={section}
                ref={section === drawerState.currentSection ? frontSection : undefined}
                tabIndex={-1}
                style={{
                  height: "100%",
                  display: section === drawerState.currentSection ? "block" : "none",
                  outline: "none",
                }}
              >
                <SectionInFrontProvider section={section}>
                  <SectionPage section={section} sectionProps={drawerState.propsBySection[section]} />
                </SectionInFrontProvider>
              </div>
            ))}
          </div>
          <NotificationListOrError />
        </div>
      </div>
      <AuthRecoveryWidget />
    </>
  );
});

/**
 * Starts the app, and tells `drawerState` when the client is hidden or visible again and when the system's dark mode
 * changes. Returns a function that removes the listeners.
 */
function startAppAndAddListeners(drawerState: DrawerPageState) {
  unawaited(drawerState.startApp(), "shell");
  const onVisibilityChange = () =>
    unawaited(document.hidden ? drawerState.onAppPaused() : drawerState.onAppResumed(), "shell");
  document.addEventListener("visibilitychange", onVisibilityChange);
  // Desktop systems may switch to dark mode while the app stays visible.
  const darkModeQuery = matchMedia("(prefers-color-scheme: dark)");
  darkModeQuery.addEventListener("change", drawerState.syncThemeWithDevice);
  return () => {
    document.removeEventListener("visibilitychange", onVisibilityChange);
    darkModeQuery.removeEventListener("change", drawerState.syncThemeWithDevice);
  };
}

function SectionPage({ section, sectionProps }: { section: DrawerSection; sectionProps?: object }) {
  const View = findLazyPageComponent(`section:${section}`);
  return (
    View && (
      <ErrorBoundary nameInLog={`section ${section}`} renderFallback={(fault) => <ViewErrorPage viewError={fault} />}>
        <View {...sectionProps} />
      </ErrorBoundary>
    )
  );
}

/** The sheet with received notifications. Shows an error dialog instead if the sheet can't be drawn. */
const NotificationListOrError = observer(() => {
  const { isTrayOpen, closeTray } = the("NotificationTray");
  return (
    <ErrorBoundary
      nameInLog="notifications"
      renderFallback={(fault) => isTrayOpen && <ViewErrorDialog viewError={fault} onClose={closeTray} />}
    >
      <NotificationSheet />
    </ErrorBoundary>
  );
});

const GameUnreachableBanner = observer(() => {
  const { isEnabled, hasInternet } = ConnectivityHandler.instance;
  if (!isEnabled || hasInternet) return null;
  return (
    <p
      role="status"
      style={{ background: "#F57C00", color: "#000", textAlign: "center", padding: "4px 12px", fontWeight: 600 }}
    >
      The game can't be reached
    </p>
  );
});
