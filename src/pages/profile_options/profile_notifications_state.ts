/*
 * Keeps the alert types and trigger levels of an options page in a MobX store and passes changes
 * on to the stored preferences. Construction starts loading in the background, and `restored`
 * turns true once the stored values are in place. Later changes update the observable state first
 * and are written without waiting. The events table supplies the functions for reading and writing
 * each type, and `triggerFault` checks typed levels separately from the store.
 */
import { makeAutoObservable, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import type { ProfileNotification } from "../profile/profile_notification.ts";

/** In the page's order: label, then how the type is read and written ("0" notification, "1" alarm, "2" timer). */
export const events: Record<
  ProfileNotification,
  readonly [label: string, read: () => Promise<string>, write: (type: string) => Promise<void>]
> = {
  travel: ["Travel", prefs.getTravelNotificationType, prefs.setTravelNotificationType],
  energy: ["Energy", prefs.getEnergyNotificationType, prefs.setEnergyNotificationType],
  nerve: ["Nerve", prefs.getNerveNotificationType, prefs.setNerveNotificationType],
  life: ["Life", prefs.getLifeNotificationType, prefs.setLifeNotificationType],
  hospital: ["Hospital", prefs.getHospitalNotificationType, prefs.setHospitalNotificationType],
  jail: ["Jail", prefs.getJailNotificationType, prefs.setJailNotificationType],
  drugs: ["Drugs", prefs.getDrugNotificationType, prefs.setDrugNotificationType],
  medical: ["Medical", prefs.getMedicalNotificationType, prefs.setMedicalNotificationType],
  education: ["Education", prefs.getEducationNotificationType, prefs.setEducationNotificationType],
  virus: ["Virus", prefs.getVirusNotificationType, prefs.setVirusNotificationType],
  booster: ["Booster", prefs.getBoosterNotificationType, prefs.setBoosterNotificationType],
  rankedWar: ["Ranked War", prefs.getRankedWarNotificationType, prefs.setRankedWarNotificationType],
  raceStart: ["Race Start", prefs.getRaceStartNotificationType, prefs.setRaceStartNotificationType],
};
/**
 * Object.keys keeps the order in which the table lists its names, so reordering the table reorders
 * this list too.
 */
export const eventNames = Object.keys(events) as ProfileNotification[];

export type Bar = "energy" | "nerve";

/** The lowest level that an alert can wait for. */
export const lowest: Record<Bar, number> = { energy: 10, nerve: 2 };

export class ProfileNotificationsState {
  /**
   * Stays false if one of the reads fails, because the action that sets it is then not reached.
   */
  restored = false;
  /**
   * Empty until the preferences are restored, so a lookup before that gives undefined in spite of
   * the declared type.
   */
  types = {} as Record<ProfileNotification, string>;
  /** The levels that the sliders show. */
  triggers: Record<Bar, number>;
  readonly max: Record<Bar, number>;

  constructor(max: Record<Bar, number>) {
    this.max = max;
    // A copy, so that moving a trigger doesn't change the maximum. Until loading ends, the sliders
    // stand at the maximum.
    this.triggers = { ...max };
    // Has to follow the assignments above, since MobX makes observable what exists at this point.
    // `autoBind` allows the methods to be passed as bare callbacks.
    makeAutoObservable(this, { max: false }, { autoBind: true });
    unawaited(this._restorePreferences(), "alert options");
  }

  private async _restorePreferences() {
    // The types are read in parallel, and each result is paired with its event so that the pairs
    // can be turned back into a record.
    const types = await Promise.all(eventNames.map(async (event) => [event, await events[event][1]()] as const));
    const stored = {
      energy: await prefs.getEnergyNotificationValue(),
      nerve: await prefs.getNerveNotificationValue(),
    };
    // Code after an `await` no longer belongs to the action that started it, so the changes need
    // an action of their own. Observers then see types, triggers and `restored` change together.
    runInAction(() => {
      this.types = Object.fromEntries(types) as typeof this.types;
      for (const bar of ["energy", "nerve"] as const) {
        // Both limits are allowed. With a maximum of 150, a stored energy level of 9 or 160 is
        // skipped and the trigger keeps its starting value of 150.
        if (stored[bar] >= lowest[bar] && stored[bar] <= this.max[bar]) this.triggers[bar] = stored[bar];
      }
      this.restored = true;
    });
  }

  /**
   * The new type shows at once, before it has been stored.
   */
  changeType(event: ProfileNotification, type: string) {
    this.types[event] = type;
    unawaited(events[event][2](type), `${event} alert`);
  }

  /** While the slider moves nothing is stored. */
  moveTrigger(bar: Bar, level: number) {
    // Steps that are no whole number may end a hair below one.
    this.triggers[bar] = Math.floor(level + 1e-6);
  }

  setTrigger(bar: Bar, level: number) {
    // Rounds first, so that the level written below is the whole number on display: 14.9999999 is
    // stored as 15.
    this.moveTrigger(bar, level);
    const write = bar === "energy" ? prefs.setEnergyNotificationValue : prefs.setNerveNotificationValue;
    unawaited(write(this.triggers[bar]), `${bar} trigger`);
  }
}

/** What is wrong with a level that the player typed; empty: nothing. */
export function triggerFault(text: string, min: number, max: number): string {
  // Comes before the digit check, which empty text would fail too, with a less helpful message.
  if (text.trim() === "") return "Cannot be empty!";
  // Digits alone are accepted, so "-5" and "12.5" are refused. Spaces around the number are fine,
  // because Number ignores them.
  if (!/^\s*\d+\s*$/.test(text)) return "Invalid value!";
  if (Number(text) < min) return `Min is ${min}!`;
  return Number(text) > max ? `Max is ${max}!` : "";
}
