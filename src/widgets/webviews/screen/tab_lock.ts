import { the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { prefs } from "../../../services/prefs.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";

/** Explains locked tabs when the user locks a tab for the first time. */
async function explainFirstLock() {
  if (await prefs.getFirstTabLockAlerted()) return;
  await prefs.setFirstTabLockAlerted();
  await the("Navigation").openDialog("TabsLockDialog", {});
}

let closeLastLockToast: (() => void) | undefined;

function showLockToast(text: string, color: number) {
  if (!the("SettingsProvider").showTabLockWarnings) return;
  closeLastLockToast?.();
  closeLastLockToast = showBrowserToast({ text, color, seconds: 1.5 });
}

/** Locks the tab's position, or unlocks the tab. */
export function lockPositionOrUnlockTab(tab: TabDetails) {
  unawaited(explainFirstLock(), "first lock");
  if (!tab.isLocked) showLockToast("Positional Lock", toastPalette.orange);
  the("WebViewProvider").toggleTabLock(tab);
  the("WebViewProvider").verticalMenuClose();
}

/** Switches between a full lock, which also keeps the tab on its page, and a lock of the position only. */
export function toggleFullOrPositionLock(tab: TabDetails) {
  unawaited(explainFirstLock(), "first lock");
  if (tab.isLockFull) showLockToast("Positional Lock", toastPalette.orange);
  else showLockToast("Full Lock", toastPalette.red);
  the("WebViewProvider").toggleTabLock(tab, { forceLock: true, isLockFull: !tab.isLockFull });
  the("WebViewProvider").verticalMenuClose();
}

/** Shows that a locked tab can't be closed. */
export function showLockedTabWarning(tab: TabDetails) {
  if (!the("SettingsProvider").showTabLockWarnings) return;
  showBrowserToast({
    text: "This tab is locked",
    color: tab.isLockFull ? toastPalette.red : toastPalette.orange,
    seconds: 2,
  });
}
