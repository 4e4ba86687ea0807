import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { prefs } from "../../services/prefs.ts";

/** Shows the alerts that came while no page was open. They are kept until the player has closed them. */
export class StockAlerts {
  private _isShowing = false;

  async show() {
    if (this._isShowing || !hasPage("StockAlertsDialog")) return;
    const alerts = await prefs.getDataStockMarket();
    if (alerts === "" || this._isShowing) return;
    this._isShowing = true;
    await the("Navigation").ask("StockAlertsDialog", { text: alerts });
    this._isShowing = false;
    const stored = await prefs.getDataStockMarket();
    if (stored.startsWith(alerts)) await prefs.setDataStockMarket(stored.slice(alerts.length).trimStart());
  }
}
