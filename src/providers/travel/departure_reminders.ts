import { the } from "../../config/registry.ts";
import { getChannel } from "../../services/notification_channels.ts";
import {
  decodeDepartureReminderId,
  getDepartureReminderId,
  type PlannedDeparture,
} from "../../services/travel/delayed_departures.ts";
import { ApiError } from "../api/api_error.ts";
import { type ReminderContent, RemindersForEventKind } from "../notifications/reminders.ts";

const notificationColor = 0xff9e9e9e;

/** Reminders to leave for a country in time to arrive there when an item is restocked. */
export class DepartureReminders {
  readonly reminders = new RemindersForEventKind({
    purpose: "departure",
    getContent: (reminderId) => this._getReminderContent(reminderId),
    // Returns the departure time only while the departure's dialog is open. Reminders that are set keep their time
    // afterwards.
    getEventTime: (reminderId) => this._dialogDeparturesByReminderId.get(reminderId)?.at,
    canHaveSeveralReminders: () => true,
    hasExactTimes: true,
  });
  /**
   * The departures chosen in open dialogs, by reminder id. Several entries are possible: the next dialog may open while
   * a tap in the last one is still being handled.
   */
  private readonly _dialogDeparturesByReminderId = new Map<number, { at: number; itemName: string }>();

  /** Stores the departure that the user has chosen in the dialog: the suggested one, moved by `delayMinutes`. */
  setDepartureChosenInDialog(departure: PlannedDeparture, delayMinutes: number) {
    const at = departure.departureTime + delayMinutes * 60_000;
    this._dialogDeparturesByReminderId.set(getDepartureReminderId(departure), { at, itemName: departure.itemName });
  }

  /** Forgets the departure of a dialog that has been closed. */
  async clearDepartureChosenInDialog(reminderId: number) {
    const closedDeparture = this._dialogDeparturesByReminderId.get(reminderId);
    // Waits until a reminder is set that the user requested right before closing the dialog.
    await this.reminders.waitUntilIdle();
    if (this._dialogDeparturesByReminderId.get(reminderId) === closedDeparture)
      this._dialogDeparturesByReminderId.delete(reminderId);
  }

  private async _getReminderContent(reminderId: number): Promise<ReminderContent> {
    const { countryName = "", itemId = "" } = decodeDepartureReminderId(reminderId) ?? {};
    const itemName = this._dialogDeparturesByReminderId.get(reminderId)?.itemName ?? (await getItemName(itemId));
    return {
      eventName: "Boarding call",
      title: `Your flight to ${countryName} is ready for boarding!`,
      body: `Remember to bring your ${itemName} import papers!`,
      alarmText: `Flight Boarding - ${itemName}`,
      discreetName: "Fl",
      discreetTexts: { title: "Scheduled", body: "Departure" },
      payload: "211",
      checkedEvent: null,
      createChannel: (vibration) => getChannel("Manual flight departure", vibration),
      icon: "notification_travel",
      color: notificationColor,
    };
  }
}

async function getItemName(itemId: string): Promise<string> {
  const items = await the("ItemCatalogue").getItems();
  return (items instanceof ApiError ? null : items.get(itemId)?.name) ?? "item";
}
