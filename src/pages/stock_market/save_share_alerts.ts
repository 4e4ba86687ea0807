import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { showMainSwitchOffWarning } from "../../providers/notifications/alert_switch.ts";
import { showAlertWasSetToast } from "../../providers/notifications/alert_toasts.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { type AlertPrices, formatStockAlertEntry } from "./price_alerts.ts";

/** Defines the main switch of all price alerts, for `switchAlertWithActivationToast` and `showMainSwitchOffWarning`. */
export function getMainPriceAlertsSwitch() {
  const firestoreHelper = the("FirestoreHelper");
  return {
    name: "Stock Market",
    needsRealCloud: true,
    isAlertOn: () => firestoreHelper.user?.stockMarketNotification === true,
    setAlertOn: firestoreHelper.subscribeToStockMarketNotification,
  };
}

/** Saves a stock's price alerts and shows the result, with a warning if the main switch for price alerts is off. */
export async function saveAlertsAndShowResult(acronym: string, prices: AlertPrices) {
  const firestoreHelper = the("FirestoreHelper");
  const alertEntry = formatStockAlertEntry(acronym, prices);
  const toastSubject = "alerts";
  const isSamePlayer = createSamePlayerCheck();
  const isSaved = await firestoreHelper.addStockMarketShare(acronym, alertEntry);
  // Shows no message if another player has signed in meanwhile.
  if (!isSamePlayer()) return;
  if (!isSaved) {
    const text = `There was an error saving ${acronym}, please try again later!`;
    showToast({ text, color: toastPalette.red, seconds: 3, subject: toastSubject });
  } else if (alertEntry === null) {
    showToast({ text: `${acronym} has no price alerts`, seconds: 3, subject: toastSubject });
  } else if (firestoreHelper.user?.stockMarketNotification) {
    const successToast = { text: `Saved ${acronym}!`, color: toastPalette.green, seconds: 3, subject: toastSubject };
    // Doesn't say where the alert will arrive with the local game, which sends none.
    if (platform().config.usesLocalCloud) showToast(successToast);
    else showAlertWasSetToast("notification", successToast);
  } else {
    showMainSwitchOffWarning(getMainPriceAlertsSwitch(), {
      text: `Saved ${acronym}!\nYour stock market notifications are OFF`,
      subject: toastSubject,
    });
  }
}
