/*
 * Builds the menus of the tab bar as plain lists of items and holds the actions behind them. The
 * lists are made from the state at that moment: conditions that don't apply leave false in a list,
 * and these entries are filtered out at the end. Most actions close the menu first and then call
 * the provider, which they look up again on each tap. Some actions are exported as well, because
 * buttons in the bar run them without a menu item.
 */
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
import { showDialog } from "../../../providers/navigation.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { chainingAidPopupChoices } from "../../../services/healing_pages.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { prefs } from "../../../services/prefs.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { showUnseenTourSteps } from "../../common/guided_tour.ts";
import type { MenuItem } from "./tab_bar_menu.tsx";
import { lockPositionOrUnlockTab, toggleFullOrPositionLock } from "./tab_lock.ts";
import { stepShownOnFirstNewTab } from "./tours.ts";

const dangerColor = "#d32f2f";
const highlightColor = "#ffa726";
const customNameIconColor = "#dce775";

const getWebViewProvider = () => the("WebViewProvider");

/**
 * Creates a function that closes the menu before it runs the action. A dialog opened by the action can then return the
 * focus to the menu's button.
 */
const createMenuClosingAction = (action: () => unknown) => () => {
  // The menu gives the focus back in the cleanup of a layout effect, which runs when React removes
  // it. flushSync makes that happen before the action starts; otherwise React could delay the
  // removal until after the action, and the dialog would open with the focus still in the menu.
  flushSync(() => getWebViewProvider().verticalMenuClose());
  action();
};

/**
 * Removes exactly false, so a condition in front of && must be a real boolean: a 0 or undefined
 * would stay in the list. That is why the quick menu tests tabList.length > 1.
 */
const removeFalseItems = (items: (MenuItem | false)[]) => items.filter((item) => item !== false);

/**
 * Shared by the main tab and the other tabs. These actions work on the current tab, so callers add
 * the items only to the menu of that tab.
 */
const createHomeBackForwardItems = (): MenuItem[] => [
  {
    icon: mdiHome,
    label: "Home",
    onTap: createMenuClosingAction(() => getWebViewProvider().loadCurrentTabUrl(getGameUrl(""))),
  },
  { icon: mdiArrowLeft, label: "Back", onTap: createMenuClosingAction(() => getWebViewProvider().tryGoBack()) },
  { icon: mdiArrowRight, label: "Forward", onTap: createMenuClosingAction(() => getWebViewProvider().tryGoForward()) },
];

/** Returns the items in a tab's menu, from top to bottom. */
export function createTabMenuItems(tab: TabDetails, index: number): MenuItem[] {
  const isCurrent = getWebViewProvider().currentTab === index;
  const hasCustomName = tab.customName !== "";
  // The lock has three states: none, isLocked alone (highlighted icon), and isLocked with
  // isLockFull (red button). The current tab has seven items when unlocked. With a position lock
  // it loses "Close tab", which leaves six; with a full lock it also loses Home, Back and Forward,
  // which leaves three.
  return removeFalseItems([
    {
      icon: tab.isLocked ? mdiLock : mdiLockOpenVariant,
      label: tab.isLocked ? "Unlock" : "Lock",
      // Not wrapped in createMenuClosingAction, so the tap itself doesn't close the menu.
      onTap: () => lockPositionOrUnlockTab(tab),
      onLongPress: () => toggleFullOrPositionLock(tab),
      backgroundColor: tab.isLockFull ? dangerColor : undefined,
      iconColor: tab.isLocked && !tab.isLockFull ? highlightColor : undefined,
      glowColor: tab.isLocked && !tab.isLockFull ? highlightColor : undefined,
    },
    {
      icon: mdiText,
      label: "Rename",
      onTap: createMenuClosingAction(() => showDialog("EditTabDialog", { tab })),
      iconColor: hasCustomName ? customNameIconColor : undefined,
      glowColor: hasCustomName ? customNameIconColor : undefined,
    },
    ...(isCurrent && !tab.isLockFull ? createHomeBackForwardItems() : []),
    {
      icon: mdiContentCopy,
      label: "Duplicate",
      onTap: createMenuClosingAction(() => getWebViewProvider().duplicateTab(index)),
    },
    !tab.isLocked && {
      icon: mdiDeleteForever,
      label: "Close tab",
      onTap: createMenuClosingAction(() => getWebViewProvider().removeTab({ position: index })),
      backgroundColor: dangerColor,
    },
  ]);
}

/** Returns the items in the menu of the main tab, which can't be closed, moved or locked. */
export function createMainTabMenuItems(tab: TabDetails): MenuItem[] {
  const isCurrent = getWebViewProvider().currentTab === 0;
  const isChaining = tab.isChainingBrowser;
  // During a chain the series items take the place of "Duplicate"; the two never appear together.
  return removeFalseItems([
    ...(isCurrent ? createHomeBackForwardItems() : []),
    ...(isChaining ? createAttackSeriesItems() : []),
    !isChaining && { icon: mdiContentCopy, label: "Duplicate", onTap: () => getWebViewProvider().duplicateTab(0) },
  ]);
}

/**
 * The order matters: the menu opens scrolled to its lowest item, so "Next attack" comes last to be
 * in view even when the healing choices make the list long.
 */
function createAttackSeriesItems(): MenuItem[] {
  // The menu uses labels as React keys, so the descriptions of the choices must differ from one
  // another.
  const healingItems = chainingAidPopupChoices.map((choice) => ({
    icon: mdiMedicalBag,
    label: `Healing: ${choice.description}`,
    onTap: createMenuClosingAction(() => getWebViewProvider().passHealingChoiceFromOutside(choice)),
  }));
  // Shared by the "End the series" item and a long press on "Next attack".
  const endSeries = createMenuClosingAction(() => getWebViewProvider().cancelChainingBrowser());
  return [
    {
      icon: mdiLinkVariant,
      label: "Chain panel",
      onTap: createMenuClosingAction(() => getWebViewProvider().passOpenCloseChainWidgetFromOutside()),
    },
    { icon: mdiClose, label: "End the series", onTap: endSeries, backgroundColor: dangerColor },
    ...healingItems,
    {
      icon: mdiPlayPause,
      label: "Next attack",
      // Unlike the items above, this one doesn't close the menu itself, so the next attack can
      // follow with another tap in the same place.
      onTap: () => getWebViewProvider().passNextChainAttackFromOutside(),
      onLongPress: endSeries,
    },
  ];
}

/**
 * Also run by a double tap on the quick menu's button, when the menu may already be closed.
 */
export const openShortcuts = createMenuClosingAction(() => showDialog("WebviewShortcutsDialog", {}));

/** Returns the items in the browser's quick menu, from top to bottom. */
export function createQuickMenuItems(): MenuItem[] {
  // These values are a snapshot for labels, colors and conditions.
  const { currentUiMode, fabEnabled, fabShownNow, tabList } = getWebViewProvider();
  const isFullScreen = currentUiMode === "fullScreen";
  // In window mode, with one tab, no floating button enabled and the status "ok", three items
  // remain: "Full screen", "Add shortcut" and "Shortcuts". Full screen adds "Options", and also
  // "Close browser" unless the tab bar already has its extra close button.
  return removeFalseItems([
    tabList.length > 1 && {
      icon: mdiDeleteForever,
      label: "Wipe tabs",
      onTap: createMenuClosingAction(() => showDialog("TabsWipeDialog", {})),
      backgroundColor: dangerColor,
    },
    isFullScreen && {
      icon: mdiCog,
      label: "Options",
      onTap: createMenuClosingAction(() => getWebViewProvider().openUrlDialog()),
    },
    isFullScreen &&
      !the("SettingsProvider").fullScreenExtraCloseButton && {
        icon: mdiClose,
        label: "Close browser",
        onTap: createMenuClosingAction(() => getWebViewProvider().closeWebViewFromOutside()),
        iconColor: "#ff8a65",
      },
    {
      icon: isFullScreen ? mdiFullscreenExit : mdiFullscreen,
      label: isFullScreen ? "Window" : "Full screen",
      onTap: createMenuClosingAction(toggleFullScreen),
      iconColor: isFullScreen ? highlightColor : undefined,
    },
    fabEnabled && {
      icon: mdiTab,
      label: fabShownNow ? "Hide the floating button" : "Show the floating button",
      onTap: createMenuClosingAction(() => {
        // Negates the value the label was made from, so the tap does what the label says.
        getWebViewProvider().fabShownNow = !fabShownNow;
      }),
      iconColor: fabShownNow ? "#ffca28" : "#90caf9",
    },
    {
      icon: mdiHeartPlusOutline,
      label: "Add shortcut",
      onTap: createMenuClosingAction(() =>
        showDialog("CustomShortcutDialog", {
          initialName: getWebViewProvider().currentTabTitle() ?? "",
          url: getWebViewProvider().currentTabUrl() ?? "",
        }),
      ),
    },
    { icon: mdiHeartOutline, label: "Shortcuts", onTap: openShortcuts },
    createHospitalJailOrTravelLink(),
  ]);
}

/**
 * The keys are the values of statusColor. Null means that the status has no page to link to.
 */
const menuItemsByUserStatus = {
  ok: null,
  hospital: { icon: mdiHospitalBox, label: "Hospital", backgroundColor: dangerColor, path: "hospitalview.php" },
  jail: { icon: mdiHandcuffs, label: "Jail", backgroundColor: "#795548", path: "jailview.php" },
  travel: { icon: mdiAirplane, label: "Travel", backgroundColor: "#1565c0", path: "" },
};

/** Returns an item that opens the hospital, jail or travel page while the user is there, or false at other times. */
function createHospitalJailOrTravelLink(): MenuItem | false {
  // Without a controller or a status color, the user counts as "ok" and gets no item.
  const item = menuItemsByUserStatus[find("OwnStatusController")?.statusColor ?? "ok"];
  if (!item) return false;
  // Takes out path, which isn't a field of MenuItem; the rest is passed on unchanged.
  const { path, ...appearance } = item;
  return {
    ...appearance,
    onTap: createMenuClosingAction(() => getWebViewProvider().loadCurrentTabUrl(getGameUrl(path))),
  };
}

/**
 * Closes the menu itself, because a long press on the quick menu's button calls this directly,
 * without createMenuClosingAction.
 */
export function exitFullScreen() {
  getWebViewProvider().verticalMenuClose();
  getWebViewProvider().setCurrentUiMode("window");
}

function toggleFullScreen() {
  if (getWebViewProvider().currentUiMode === "fullScreen") {
    exitFullScreen();
    return;
  }
  // Switches at once; the explanation follows separately, so reading the preference doesn't hold
  // up the change.
  getWebViewProvider().enterFullScreenWithChatSetting();
  unawaited(async () => {
    if (await prefs.getFullScreenExplanationShown()) return;
    // Saved before the dialog opens, so the explanation isn't repeated even if the app ends while
    // it is on screen.
    await prefs.setFullScreenExplanationShown();
    await the("Navigation").openDialog("FullScreenExplanationDialog", {});
  }, "full screen");
}

/**
 * Opens a new tab with the game's home page. When more than four tabs are open for the first time, a dialog explains
 * how to close them.
 */
export function openNewTab() {
  getWebViewProvider().addTab({ shouldActivate: true });
  showUnseenTourSteps([stepShownOnFirstNewTab]);
  unawaited(async () => {
    // Up to four tabs, the preference isn't even read. From the fifth on, it decides between
    // closing the menu and showing the one-time dialog.
    if (getWebViewProvider().tabList.length <= 4 || (await prefs.getExcessTabsAlerted())) {
      getWebViewProvider().verticalMenuClose();
      return;
    }
    await prefs.setExcessTabsAlerted();
    await the("Navigation").openDialog("TabsExcessDialog", {});
  }, "new tab");
}
