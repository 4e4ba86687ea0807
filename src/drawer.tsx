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
import { FaultDialog, FaultNote, FaultPage } from "./widgets/common/faults.tsx";
import { Guard } from "./widgets/common/guard.tsx";
import { loadedView } from "./widgets/common/loaded_view.tsx";
import { pageComponent } from "./widgets/common/open_pages.tsx";
import { PageComes } from "./widgets/common/states.tsx";
import { takeKeyboard } from "./widgets/common/take_keyboard.ts";
import { DrawerMenu } from "./widgets/drawer/drawer_menu.tsx";

const NotificationSheet = loadedView(async () => {
  const { NotificationSheet } = await import("./widgets/notifications/notification_sheet.tsx");
  return { default: NotificationSheet };
});

const width = 300;
/** From here on the drawer stands beside the page instead of over it. */
const docksFrom = "(min-width: 1200px)";

/** The app's shell: the drawer and the section that was chosen in it. */
export const DrawerPage = observer(() => {
  const shell = the("DrawerPageState");
  const settings = the("SettingsProvider");
  const browser = find("WebViewProvider");
  const split = browser?.webViewSplitActive ?? false;
  const docked = useMediaQuery(docksFrom) && !split;
  const anchor = split && browser?.splitScreenPosition === "left" ? "right" : "left";

  useEffect(() => startShell(shell), [shell]);
  // Each has its own say: a narrower window neither opens what stood closed beside the page nor the other way round.
  const [dockOpen, setDockOpen] = useState(true);
  useEffect(() => {
    if (docked) shell.setDrawerOpen(false);
    return settings.openDrawerRequests.listen((by) => {
      if (!docked) shell.setDrawerOpen(!shell.drawerOpen);
      // "Back" would put away what it has no need to bring.
      else if (by === "menu") setDockOpen((open) => !open);
    });
  }, [settings, shell, docked]);

  const front = useRef<HTMLDivElement>(null);
  // The menu that closes would bring the keyboard back to a section that is away by now.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it follows the section
  useEffect(() => {
    if (!docked) takeKeyboard(front.current);
  }, [shell.section]);

  if (!shell.isLoaded) return <PageComes />;
  const menu = (
    <Guard name="menu" fallback={(fault) => <FaultNote fault={fault} />}>
      <DrawerMenu />
    </Guard>
  );
  return (
    <>
      <div style={{ height: "100%", display: "flex", isolation: "isolate" }} inert={the("AuthRecovery").view !== null}>
        {docked && dockOpen && (
          <aside style={{ width, flex: "none", borderRight: "1px solid var(--line)", background: "var(--canvas)" }}>
            {menu}
          </aside>
        )}
        {!docked && (
          <Drawer
            anchor={anchor}
            open={shell.drawerOpen}
            onClose={() => shell.setDrawerOpen(false)}
            slotProps={{
              // A phone that lies on its side has its notch there.
              paper: { sx: { width: `calc(${width}px + var(--inset-left))`, maxWidth: "86vw" }, "aria-label": "Menu" },
            }}
          >
            {menu}
          </Drawer>
        )}
        <div
          className="k-shell"
          style={{ flex: 1, minWidth: 0, position: "relative", display: "flex", flexDirection: "column" }}
        >
          <OfflineBanner />
          <div style={{ flex: 1, minHeight: 0, position: "relative" }}>
            {shell.opened.map((section) => (
              <div
                key={section}
                ref={section === shell.section ? front : undefined}
                tabIndex={-1}
                style={{ height: "100%", display: section === shell.section ? "block" : "none", outline: "none" }}
              >
                <Section section={section} given={shell.given[section]} />
              </div>
            ))}
          </div>
          <Notifications />
        </div>
      </div>
      <AuthRecoveryWidget />
    </>
  );
});

/** Loads the shell once and follows the page's comings and goings. */
function startShell(shell: DrawerPageState) {
  unawaited(shell.start(), "shell");
  const follow = () => unawaited(document.hidden ? shell.paused() : shell.resumed(), "shell");
  document.addEventListener("visibilitychange", follow);
  // At the desk the device gets dark in the evening while the app stays in sight.
  const dark = matchMedia("(prefers-color-scheme: dark)");
  dark.addEventListener("change", shell.syncThemeWithDevice);
  return () => {
    document.removeEventListener("visibilitychange", follow);
    dark.removeEventListener("change", shell.syncThemeWithDevice);
  };
}

function Section({ section, given }: { section: DrawerSection; given?: object }) {
  const View = pageComponent(`section:${section}`);
  return (
    View && (
      <Guard name={`section ${section}`} fallback={(fault) => <FaultPage fault={fault} />}>
        <View {...given} />
      </Guard>
    )
  );
}

/** The tray answers its bell even when it can't be drawn. */
const Notifications = observer(() => {
  const { isOpen, close } = the("NotificationTray");
  return (
    <Guard name="notifications" fallback={(fault) => isOpen && <FaultDialog fault={fault} onClose={close} />}>
      <NotificationSheet />
    </Guard>
  );
});

const OfflineBanner = observer(() => {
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
