import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { showAlertSetToast, warnIfMainSwitchOff } from "../../providers/notifications/alert_toasts.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { type AlertPrices, formatAlertEntry } from "./alert_entry.ts";

/** The main switch of all price alerts. */
export function getPriceAlertSwitch() {
  const alerts = the("FirestoreHelper");
  return {
    name: "Stock Market",
    needsCloud: true,
    isOn: () => alerts.user?.stockMarketNotification === true,
    change: alerts.subscribeToStockMarketNotification,
  };
}

/** Says what became of it, also that no alert will come while the page's main switch is off. */
export async function saveShareAlerts(acronym: string, prices: AlertPrices) {
  const alerts = the("FirestoreHelper");
  const entry = formatAlertEntry(acronym, prices);
  const about = "alerts";
  const isSame = createSamePlayerCheck();
  const isSaved = await alerts.addStockMarketShare(acronym, entry);
  // The next player has chosen nothing that could have failed.
  if (!isSame()) return;
  if (!isSaved) {
    const text = `There was an error saving ${acronym}, please try again later!`;
    showToast({ text, color: toastColors.red, seconds: 3, subject: about });
  } else if (entry === null || alerts.user?.stockMarketNotification) {
    const toast = { text: `Saved ${acronym}!`, color: toastColors.green, seconds: 3, about };
    // The local game has nobody who sends it.
    if (entry === null || platform().config.localCloud) showToast(toast);
    else showAlertSetToast("notification", toast);
  } else {
    warnIfMainSwitchOff(getPriceAlertSwitch(), {
      text: `Saved ${acronym}!\nYour stock market notifications are OFF`,
      subject: about,
    });
  }
}
