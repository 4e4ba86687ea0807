import { the } from "../../config/registry.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type AlertPrices, alertEntry } from "./alert_entry.ts";

/** Says what became of it, also that no alert will come while the page's main switch is off. */
export async function saveShare(acronym: string, prices: AlertPrices) {
  const alerts = the("FirestoreHelper");
  const entry = alertEntry(acronym, prices);
  const about = "alerts";
  if (!(await alerts.addStockMarketShare(acronym, entry))) {
    const text = `There was an error saving ${acronym}, please try again later!`;
    showToast({ text, color: toastColors.red, seconds: 3, about });
  } else if (entry === null || alerts.user?.stockMarketNotification) {
    showToast({ text: `Saved ${acronym}!`, color: toastColors.green, seconds: 3, about });
  } else {
    showToast({
      text: `Saved ${acronym}!\nYour stock market notifications are OFF`,
      color: toastColors.orange,
      seconds: 8,
      about,
      action: {
        text: "Activate",
        run: () => unawaited(alerts.subscribeToStockMarketNotification(true), "stock alerts"),
      },
    });
  }
}
