import { the } from "../../config/registry.ts";
import { drainFcmInbox } from "../../services/background_push.ts";
import { prefs } from "../../services/prefs.ts";

/**
 * Shows a dialog with stock market alerts that arrived while the app was closed or hidden. Alerts stay stored until the
 * user closes the dialog.
 */
export class MissedStockAlertsController {
  private _isDialogOpen = false;

  async showMissedAlerts() {
    if (this._isDialogOpen) return;
    this._isDialogOpen = true;
    try {
      // Continues with alerts that arrived while the dialog was open and the app hidden.
      while (await this._showAndRemoveStoredAlerts());
    } finally {
      this._isDialogOpen = false;
    }
  }

  /** Resolves once the user has closed the dialog. Resolves to false if there is nothing to show. */
  private async _showAndRemoveStoredAlerts(): Promise<boolean> {
    await drainFcmInbox();
    const shownAlerts = await prefs.getDataStockMarket();
    if (shownAlerts === "") return false;
    await the("Navigation").openDialog("MissedStockAlertsDialog", { text: shownAlerts });
    const storedAlerts = await prefs.getDataStockMarket();
    if (storedAlerts.startsWith(shownAlerts))
      await prefs.setDataStockMarket(storedAlerts.slice(shownAlerts.length).trimStart());
    return true;
  }
}
