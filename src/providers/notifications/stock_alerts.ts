import { the } from "../../config/registry.ts";
import { drainFcmInbox } from "../../services/background_push.ts";
import { prefs } from "../../services/prefs.ts";

/**
 * Shows a dialog with stock market alerts that arrived while no client was open or awake. Alerts stay stored until the
 * user closes the dialog.
 */
export class MissedStockAlertsController {
  private _isDialogOpen = false;

  async showMissedAlerts() {
    if (this._isDialogOpen) return;
    this._isDialogOpen = true;
    try {
      await this._showAndRemoveStoredAlerts();
    } finally {
      this._isDialogOpen = false;
    }
  }

  private async _showAndRemoveStoredAlerts() {
    await drainFcmInbox();
    const shownAlerts = await prefs.getDataStockMarket();
    if (shownAlerts === "") return;
    await the("Navigation").openDialog("MissedStockAlertsDialog", { text: shownAlerts });
    const storedAlerts = await prefs.getDataStockMarket();
    if (storedAlerts.startsWith(shownAlerts))
      await prefs.setDataStockMarket(storedAlerts.slice(shownAlerts.length).trimStart());
  }
}
