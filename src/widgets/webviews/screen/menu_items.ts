import {
  mdiAirplane,
  mdiArrowLeft,
  mdiArrowRight,
  mdiClose,
  mdiCog,
  mdiContentCopy,
  mdiDeleteForever,
  mdiFullscreen,
  mdiFullscreenExit,
  mdiHandcuffs,
  mdiHeartOutline,
  mdiHeartPlusOutline,
  mdiHome,
  mdiHospitalBox,
  mdiLinkVariant,
  mdiLock,
  mdiLockOpenVariant,
  mdiMedicalBag,
  mdiPlayPause,
  mdiTab,
  mdiText,
} from "@mdi/js";
import { flushSync } from "react-dom";
import { find, the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { chainingAidPopupChoices } from "../../../services/healing_pages.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { prefs } from "../../../services/prefs.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { startGuidedTour } from "../../common/guided_tour.ts";
import type { MenuItem } from "./quick_menu.tsx";
import { holdLock, tapLock } from "./tab_lock.ts";
import { firstNewTab } from "./tours.ts";

const red = "#d32f2f";
const orange = "#ffa726";
const lime = "#dce775";

const browser = () => the("WebViewProvider");

/**
 * Creates a function that closes the menu before it runs the action. A dialog opened by the action can then return the
 * focus to the menu's button.
 */
const closing = (run: () => unknown) => () => {
  flushSync(() => browser().verticalMenuClose());
  run();
};

const ask = (...args: Parameters<ReturnType<typeof dialogs>["openDialog"]>) =>
  unawaited(dialogs().openDialog(...args), "dialog");
const dialogs = () => the("Navigation");

const only = (items: (MenuItem | false)[]) => items.filter((item) => item !== false);

const moves = (): MenuItem[] => [
  { icon: mdiHome, label: "Home", run: closing(() => browser().loadCurrentTabUrl(gameUrl(""))) },
  { icon: mdiArrowLeft, label: "Back", run: closing(() => browser().tryGoBack()) },
  { icon: mdiArrowRight, label: "Forward", run: closing(() => browser().tryGoForward()) },
];

/** Returns the items in a tab's menu, from top to bottom. */
export function tabItems(tab: TabDetails, place: number): MenuItem[] {
  const current = browser().currentTab === place;
  const named = tab.customName !== "";
  return only([
    {
      icon: tab.isLocked ? mdiLock : mdiLockOpenVariant,
      label: tab.isLocked ? "Unlock" : "Lock",
      run: () => tapLock(tab),
      hold: () => holdLock(tab),
      disc: tab.isLockFull ? red : undefined,
      glyph: tab.isLocked && !tab.isLockFull ? orange : undefined,
      glow: tab.isLocked && !tab.isLockFull ? orange : undefined,
    },
    {
      icon: mdiText,
      label: "Rename",
      run: closing(() => ask("EditTabDialog", { tab })),
      glyph: named ? lime : undefined,
      glow: named ? lime : undefined,
    },
    ...(current && !tab.isLockFull ? moves() : []),
    { icon: mdiContentCopy, label: "Duplicate", run: closing(() => browser().duplicateTab(place)) },
    !tab.isLocked && {
      icon: mdiDeleteForever,
      label: "Close tab",
      run: closing(() => browser().removeTab({ position: place })),
      disc: red,
    },
  ]);
}

/** Returns the items in the menu of the main tab, which can't be closed, moved or locked. */
export function mainTabItems(tab: TabDetails): MenuItem[] {
  const current = browser().currentTab === 0;
  const chaining = tab.isChainingBrowser;
  return only([
    ...(current ? moves() : []),
    ...(chaining ? chainItems() : []),
    !chaining && { icon: mdiContentCopy, label: "Duplicate", run: () => browser().duplicateTab(0) },
  ]);
}

function chainItems(): MenuItem[] {
  const healing = chainingAidPopupChoices.map((choice) => ({
    icon: mdiMedicalBag,
    label: `Healing: ${choice.description}`,
    run: closing(() => browser().passHealingChoiceFromOutside(choice)),
  }));
  const end = closing(() => browser().cancelChainingBrowser());
  return [
    {
      icon: mdiLinkVariant,
      label: "Chain panel",
      run: closing(() => browser().passOpenCloseChainWidgetFromOutside()),
    },
    { icon: mdiClose, label: "End the series", run: end, disc: red },
    ...healing,
    {
      icon: mdiPlayPause,
      label: "Next attack",
      run: () => browser().passNextChainAttackFromOutside(),
      hold: end,
    },
  ];
}

export const openShortcuts = closing(() => ask("WebviewShortcutsDialog", {}));

/** Returns the items in the browser's quick menu, from top to bottom. */
export function quickItems(): MenuItem[] {
  const { currentUiMode, fabEnabled, fabShownNow, tabList } = browser();
  const full = currentUiMode === "fullScreen";
  return only([
    tabList.length > 1 && {
      icon: mdiDeleteForever,
      label: "Wipe tabs",
      run: closing(() => ask("TabsWipeDialog", {})),
      disc: red,
    },
    full && { icon: mdiCog, label: "Options", run: closing(() => browser().openUrlDialog()) },
    full &&
      !the("SettingsProvider").fullScreenExtraCloseButton && {
        icon: mdiClose,
        label: "Close browser",
        run: closing(() => browser().closeWebViewFromOutside()),
        glyph: "#ff8a65",
      },
    {
      icon: full ? mdiFullscreenExit : mdiFullscreen,
      label: full ? "Window" : "Full screen",
      run: closing(toggleFullScreen),
      glyph: full ? orange : undefined,
    },
    fabEnabled && {
      icon: mdiTab,
      label: fabShownNow ? "Hide the floating button" : "Show the floating button",
      run: closing(() => {
        browser().fabShownNow = !fabShownNow;
      }),
      glyph: fabShownNow ? "#ffca28" : "#90caf9",
    },
    {
      icon: mdiHeartPlusOutline,
      label: "Add shortcut",
      run: closing(() =>
        ask("CustomShortcutDialog", {
          name: browser().currentTabTitle() ?? "",
          url: browser().currentTabUrl() ?? "",
        }),
      ),
    },
    { icon: mdiHeartOutline, label: "Shortcuts", run: openShortcuts },
    statusItem(),
  ]);
}

const statusItems = {
  ok: null,
  hospital: { icon: mdiHospitalBox, label: "Hospital", disc: red, path: "hospitalview.php" },
  jail: { icon: mdiHandcuffs, label: "Jail", disc: "#795548", path: "jailview.php" },
  travel: { icon: mdiAirplane, label: "Travel", disc: "#1565c0", path: "" },
};

/** Returns an item that opens the hospital, jail or travel page while the user is there. */
function statusItem(): MenuItem | false {
  const item = statusItems[find("OwnStatusController")?.statusColor ?? "ok"];
  if (!item) return false;
  const { path, ...look } = item;
  return { ...look, run: closing(() => browser().loadCurrentTabUrl(gameUrl(path))) };
}

export function leaveFullScreen() {
  browser().verticalMenuClose();
  browser().setCurrentUiMode("window");
}

function toggleFullScreen() {
  if (browser().currentUiMode === "fullScreen") {
    leaveFullScreen();
    return;
  }
  browser().enterFullScreen();
  unawaited(async () => {
    if (await prefs.getFullScreenExplanationShown()) return;
    await prefs.setFullScreenExplanationShown();
    await dialogs().openDialog("FullScreenExplanationDialog", {});
  }, "full screen");
}

/** Opens a new tab with the game's home page. Explains how to close tabs when there are many for the first time. */
export function openNewTab() {
  browser().addTab({ inFront: true });
  startGuidedTour([firstNewTab]);
  unawaited(async () => {
    if (browser().tabList.length <= 4 || (await prefs.getExcessTabsAlerted())) {
      browser().verticalMenuClose();
      return;
    }
    await prefs.setExcessTabsAlerted();
    await dialogs().openDialog("TabsExcessDialog", {});
  }, "new tab");
}
