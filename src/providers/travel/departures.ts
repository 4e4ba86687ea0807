import { compareStructural, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import { channelOf } from "../../services/notification_channels.ts";
import { boardingCall, type Departure, readBoardingCall } from "../../services/travel/boarding.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import { type ReminderLook, Reminders, reminderChoices } from "../notifications/reminders.ts";

const grey = 0xff9e9e9e;

/** Remind the player to leave for a country in time for a restock there. */
export class Departures {
  readonly reminders = new Reminders({
    purpose: "departure",
    look: (subject) => this._look(subject),
    // Only its planner knows when; what is set already keeps its time.
    due: (subject) => this._planned.get(subject)?.at,
    sideBySide: () => true,
    isExact: true,
  });
  /** By subject: the next planner may open while a tap in the last one is still on its way. */
  private readonly _planned = new Map<number, { at: number; itemName: string }>();

  /** What the player now has in mind, so many minutes earlier or later than it was worked out. */
  plan(departure: Departure, delay: number) {
    const at = departure.departureTime + delay * 60_000;
    this._planned.set(boardingCall(departure), { at, itemName: departure.itemName });
  }

  async endPlan(subject: number) {
    const ended = this._planned.get(subject);
    // The player may close the planner right after a tap.
    await this.reminders.settled();
    if (this._planned.get(subject) === ended) this._planned.delete(subject);
  }

  /** What is set follows the player's choices from now on. Returns how to end that. */
  follow(): () => void {
    const apply = () => unawaited(this.reminders.planAnew, "departures");
    return reaction(reminderChoices, apply, { equals: compareStructural });
  }

  private async _look(subject: number): Promise<ReminderLook> {
    const { countryName = "", itemId = "" } = readBoardingCall(subject) ?? {};
    const itemName = this._planned.get(subject)?.itemName ?? (await nameOf(itemId));
    return {
      name: "Boarding call",
      title: `Your flight to ${countryName} is ready for boarding!`,
      body: `Remember to bring your ${itemName} import papers!`,
      message: `Flight Boarding - ${itemName}`,
      short: "Fl",
      discreet: { title: "Scheduled", body: "Departure" },
      payload: "211",
      channel: (vibration) => channelOf("Manual flight departure", vibration),
      icon: "notification_travel",
      color: grey,
    };
  }
}

async function nameOf(itemId: string): Promise<string> {
  const items = await the("ItemCatalogue").get();
  return (items instanceof ApiError ? null : items.get(itemId)?.name) ?? "item";
}
