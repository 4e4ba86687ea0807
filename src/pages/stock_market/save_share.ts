import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { tellAlertSet, warnOfMainSwitch } from "../../providers/notifications/alert_places.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { type AlertPrices, alertEntry } from "./alert_entry.ts";

/** The main switch of all price alerts. */
export function priceAlerts() {
  const alerts = the("FirestoreHelper");
  return {
    name: "Stock Market",
    needsCloud: true,
    isOn: () => alerts.user?.stockMarketNotification === true,
    change: alerts.subscribeToStockMarketNotification,
  };
}

/** Says what became of it, also that no alert will come while the page's main switch is off. */
export async function saveShare(acronym: string, prices: AlertPrices) {
  const alerts = the("FirestoreHelper");
  const entry = alertEntry(acronym, prices);
  const about = "alerts";
  const isSame = samePlayer();
  const isSaved = await alerts.addStockMarketShare(acronym, entry);
  // The next player has chosen nothing that could have failed.
  if (!isSame()) return;
  if (!isSaved) {
    const text = `There was an error saving ${acronym}, please try again later!`;
    showToast({ text, color: toastColors.red, seconds: 3, about });
  } else if (entry === null || alerts.user?.stockMarketNotification) {
    const toast = { text: `Saved ${acronym}!`, color: toastColors.green, seconds: 3, about };
    // The local game has nobody who sends it.
    if (entry === null || platform().config.localCloud) showToast(toast);
    else tellAlertSet("notification", toast);
  } else {
    warnOfMainSwitch(priceAlerts(), { text: `Saved ${acronym}!\nYour stock market notifications are OFF`, about });
  }
}
