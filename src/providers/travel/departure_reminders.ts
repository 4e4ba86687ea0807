import { compareStructural, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import { getChannel } from "../../services/notification_channels.ts";
import {
  type DelayedDeparture,
  getDepartureReminderId,
  parseDepartureReminderId,
} from "../../services/travel/delayed_departures.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import { getReminderSettings, type ReminderContent, Reminders } from "../notifications/reminders.ts";

const notificationColor = 0xff9e9e9e;

/** Reminders to leave for a country in time to arrive there when an item is restocked. */
export class DepartureReminders {
  readonly reminders = new Reminders({
    purpose: "departure",
    getContent: (subject) => this._getReminderContent(subject),
    // Returns the departure time only while its planning dialog is open. Reminders that are already set keep their
    // time.
    getEventTime: (subject) => this._plannedDepartures.get(subject)?.at,
    canHaveSeveralReminders: () => true,
    hasExactTimes: true,
  });
  /**
   * Departures being planned, by subject number. Several entries are possible: the next dialog may open while a tap in
   * the last one is still being handled.
   */
  private readonly _plannedDepartures = new Map<number, { at: number; itemName: string }>();

  /** Sets the departure time that the user is choosing in the dialog, shifted by `delayMinutes` minutes. */
  setPlannedDeparture(departure: DelayedDeparture, delayMinutes: number) {
    const at = departure.departureTime + delayMinutes * 60_000;
    this._plannedDepartures.set(getDepartureReminderId(departure), { at, itemName: departure.itemName });
  }

  async clearPlannedDeparture(subject: number) {
    const closedDeparture = this._plannedDepartures.get(subject);
    // Waits for a tap on the reminder button right before the dialog was closed.
    await this.reminders.waitUntilIdle();
    if (this._plannedDepartures.get(subject) === closedDeparture) this._plannedDepartures.delete(subject);
  }

  /**
   * Reschedules the set reminders whenever the user changes the settings for reminders. Returns a function that ends
   * this.
   */
  rescheduleOnSettingsChange(): () => void {
    const reschedule = () => unawaited(this.reminders.rescheduleAll, "departures");
    return reaction(getReminderSettings, reschedule, { equals: compareStructural });
  }

  private async _getReminderContent(subject: number): Promise<ReminderContent> {
    const { countryName = "", itemId = "" } = parseDepartureReminderId(subject) ?? {};
    const itemName = this._plannedDepartures.get(subject)?.itemName ?? (await getItemName(itemId));
    return {
      name: "Boarding call",
      title: `Your flight to ${countryName} is ready for boarding!`,
      body: `Remember to bring your ${itemName} import papers!`,
      alarmText: `Flight Boarding - ${itemName}`,
      shortName: "Fl",
      discreetTexts: { title: "Scheduled", body: "Departure" },
      payload: "211",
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
