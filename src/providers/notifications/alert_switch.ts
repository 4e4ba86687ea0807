import { when } from "mobx";
import { platform } from "../../platform/platform.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { requestNotificationPermissionOnce, showAlertWasSetToast } from "./alert_toasts.ts";

interface AlertSwitch {
  name: string;
  /** Whether only the real alert server sends this alert, not the one of the local game. */
  needsRealCloud?: boolean;
  isAlertOn(): boolean;
  /** Switches the alert. Resolves to false if that failed, or if another message is shown for it. */
  setAlertOn(shouldBeOn: boolean): Promise<unknown>;
}

let latestSwitchToast: { name: string; close(): void } | undefined;

/** Handles the user's tap on an alert's switch, and shows where the alert will arrive if it is on. */
export async function switchAlertWithActivationToast(
  { name, needsRealCloud, isAlertOn, setAlertOn }: AlertSwitch,
  shouldBeOn: boolean,
): Promise<boolean> {
  if (shouldBeOn) requestNotificationPermissionOnce();
  else if (latestSwitchToast?.name === name) latestSwitchToast.close();
  const hasChanged = (await setAlertOn(shouldBeOn)) !== false;
  const canBeSent = !needsRealCloud || !platform().config.usesLocalCloud;
  if (hasChanged && shouldBeOn && canBeSent) {
    const toast = { text: `Alert set: ${name}`, color: toastPalette.green, seconds: 5, subject: "alert set" };
    latestSwitchToast = { name, close: showAlertWasSetToast("notification", toast, async () => isAlertOn()) };
  }
  return hasChanged;
}

/**
 * Warns that an alert can't arrive because the main switch for such alerts is off. The warning closes when that is
 * switched on.
 */
export function showMainSwitchOffWarning(mainSwitch: AlertSwitch, toast: ToastRequest) {
  const activateMainSwitch = () =>
    unawaited(switchAlertWithActivationToast(mainSwitch, true), `alerts: ${mainSwitch.name}`);
  const action = { text: "Activate", run: activateMainSwitch };
  const closeToast = showToast({ ...toast, color: toastPalette.orange, seconds: 8, action });
  void when(mainSwitch.isAlertOn, closeToast);
}
