import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { drainFcmInbox } from "../../services/background_push.ts";
import { prefs } from "../../services/prefs.ts";

/**
 * Shows a dialog with stock market alerts that arrived while no client was open or awake. Alerts stay stored until the
 * user closes the dialog.
 */
export class StockAlerts {
  private _isShowing = false;

  async show() {
    if (this._isShowing || !hasPage("StockAlertsDialog")) return;
    this._isShowing = true;
    try {
      await this._showNew();
    } finally {
      this._isShowing = false;
    }
  }

  private async _showNew() {
    await drainFcmInbox();
    const alerts = await prefs.getDataStockMarket();
    if (alerts === "") return;
    await the("Navigation").openDialog("StockAlertsDialog", { text: alerts });
    const stored = await prefs.getDataStockMarket();
    if (stored.startsWith(alerts)) await prefs.setDataStockMarket(stored.slice(alerts.length).trimStart());
  }
}
