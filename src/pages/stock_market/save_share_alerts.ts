import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { showAlertSetToast, warnIfMainSwitchOff } from "../../providers/notifications/alert_toasts.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { type AlertPrices, formatAlertEntry } from "./alert_entry.ts";

/** Returns the main switch of all price alerts. */
export function getPriceAlertSwitch() {
  const alerts = the("FirestoreHelper");
  return {
    name: "Stock Market",
    needsCloud: true,
    isOn: () => alerts.user?.stockMarketNotification === true,
    change: alerts.subscribeToStockMarketNotification,
  };
}

/** Saves a stock's price alerts and shows the result, with a warning if the main switch for price alerts is off. */
export async function saveShareAlerts(acronym: string, prices: AlertPrices) {
  const alerts = the("FirestoreHelper");
  const entry = formatAlertEntry(acronym, prices);
  const subject = "alerts";
  const isSamePlayer = createSamePlayerCheck();
  const isSaved = await alerts.addStockMarketShare(acronym, entry);
  // Shows no message if another player has signed in meanwhile.
  if (!isSamePlayer()) return;
  if (!isSaved) {
    const text = `There was an error saving ${acronym}, please try again later!`;
    showToast({ text, color: toastColors.red, seconds: 3, subject });
  } else if (entry === null || alerts.user?.stockMarketNotification) {
    const toast = { text: `Saved ${acronym}!`, color: toastColors.green, seconds: 3, subject };
    // With the local game, the toast doesn't say where alerts arrive, since no server sends any.
    if (entry === null || platform().config.localCloud) showToast(toast);
    else showAlertSetToast("notification", toast);
  } else {
    warnIfMainSwitchOff(getPriceAlertSwitch(), {
      text: `Saved ${acronym}!\nYour stock market notifications are OFF`,
      subject,
    });
  }
}
