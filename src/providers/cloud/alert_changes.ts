import type { FirebaseUserModel } from "../../models/profile/firebase_user_model.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { clock } from "../../utils/clock.ts";

/**
 * Returns the fields that a change writes, based on the document's current content. The document may already contain the
 * change, so the result must be the same after a second call.
 */
export type GetChangedFields = (user: FirebaseUserModel) => CloudFields;

/** Returns the list with this entry last, or without the entry. */
const setEntry = <Entry>(list: readonly Entry[], entry: Entry, isIncluded: boolean): Entry[] => [
  ...list.filter((one) => one !== entry),
  ...(isIncluded ? [entry] : []),
];

const setEntryOfField =
  (field: "eventsFilter" | "lootAlerts" | "refillsRequested", entry: string, isIncluded: boolean): GetChangedFields =>
  (user) => ({ [field]: setEntry(user[field], entry, isIncluded) });

export const mapNamesToCurrentTime = (names: Iterable<string>) =>
  Object.fromEntries([...names].map((name) => [name, clock.now()]));

/**
 * The changes that the user can make to their alerts. `FirestoreHelper` has a method for each, with the same name and
 * arguments. Each returns the fields to write or, for values that depend on the cloud's document, such as lists, a function
 * for them. Some also reset fields in which the alert server remembers which alerts it has already sent.
 */
export const alertChanges = {
  toggleDiscreet: (on: boolean) => ({ discrete: on }),
  subscribeToTravelNotification: (on: boolean) => ({ travelNotification: on }),
  changeForeignRestockNotificationOnlyCurrentCountry: (on: boolean) => ({
    foreignRestockNotificationOnlyCurrentCountry: on,
  }),
  subscribeToAbroadStayNotification: (on: boolean) => ({
    abroadStayNotification: on,
    ...(!on && { abroadLandingTs: 0, abroadIntervalsSent: [] }),
  }),
  /** Switches the reminder after this many minutes abroad on or off. */
  setAbroadStayIntervals: (on: boolean, minutes: number) => (user: FirebaseUserModel) => ({
    abroadStayIntervals: setEntry(user.abroadStayIntervals, minutes, on).sort((one, other) => one - other),
    abroadIntervalsSent: [],
  }),
  setAbroadStayIncludeHospital: (on: boolean) => ({ abroadStayIncludeHospital: on }),
  subscribeToEnergyNotification: (on: boolean) => ({ energyNotification: on }),
  subscribeToNerveNotification: (on: boolean) => ({ nerveNotification: on, nerveLastCheckFull: true }),
  subscribeToLifeNotification: (on: boolean) => ({ lifeNotification: on, lifeLastCheckFull: true }),
  subscribeToHospitalNotification: (on: boolean) => ({ hospitalNotification: on }),
  subscribeToDrugsNotification: (on: boolean) => ({ drugsNotification: on, drugsInfluence: false }),
  subscribeToMedicalNotification: (on: boolean) => ({ medicalNotification: on, medicalInfluence: false }),
  subscribeToBoosterNotification: (on: boolean) => ({ boosterNotification: on, boosterInfluence: false }),
  subscribeToRacingNotification: (on: boolean) => ({ racingNotification: on, racingSent: true }),
  subscribeToMessagesNotification: (on: boolean) => ({ messagesNotification: on }),
  subscribeToEventsNotification: (on: boolean) => ({ eventsNotification: on }),
  /** Adds a kind of event to those that the user gets no alerts about. */
  addToEventsFilter: (kind: string) => setEntryOfField("eventsFilter", kind, true),
  removeFromEventsFilter: (kind: string) => setEntryOfField("eventsFilter", kind, false),
  subscribeToRefillsNotification: (on: boolean) => (user: FirebaseUserModel) => ({
    refillsNotification: on,
    refillsTime: user.refillsTime,
  }),
  setRefillTime: (hour: number) => ({ refillsTime: hour }),
  addToRefillsRequested: (kind: string) => setEntryOfField("refillsRequested", kind, true),
  removeFromRefillsRequested: (kind: string) => setEntryOfField("refillsRequested", kind, false),
  subscribeToStockMarketNotification: (on: boolean) => ({ stockMarketNotification: on }),
  /** Sets the alert for a stock. Each stock has at most one entry, and the newest is last; null removes it. */
  addStockMarketShare: (acronym: string, entry: string | null) => (user: FirebaseUserModel) => {
    const others = user.stockMarketShares.filter((one) => !one.startsWith(`${acronym}-`));
    return { stockMarketShares: entry === null ? others : [...others, entry] };
  },
  toggleFactionAssistMessage: (on: boolean) => ({ factionAssistMessage: on }),
  /** `host`: whether the user's API key may read the faction's attacks. */
  toggleRetaliationNotification: (on: boolean, { host = true }: { host?: boolean } = {}) => ({
    retalsNotification: on,
    retalsNotificationHost: on && host,
  }),
  /** `on`: the user's API key still serves the faction, but the user gets no alerts. */
  toggleRetaliationDonor: (on: boolean) => ({ retalsNotificationDonor: on }),
  subscribeToForumsSubcriptionsNotification: (on: boolean) => ({
    forumsSubscriptionsNotification: on,
    forumsSubscriptionsNotified: [],
  }),
  toggleNpcAlert: (on: boolean, id: string, level: number) => setEntryOfField("lootAlerts", `${id}:${level}`, on),
  subscribeToLootRangersNotification: (on: boolean) => ({ lootRangersNotification: on }),
  setLootAlertAheadSeconds: (seconds: number) => ({ lootAlertAheadSeconds: seconds }),
  setLootRangersAheadSeconds: (seconds: number) => ({ lootRangersAheadSeconds: seconds }),
  /**
   * Switches restock alerts on or off. Also sets the start time of all watched stocks to now, so that the user isn't
   * told about earlier restocks.
   */
  subscribeToForeignRestockNotification: (on: boolean) => (user: FirebaseUserModel) => {
    const watchedStocks = Object.keys(user.restockActiveAlerts);
    return {
      foreignRestockNotification: on,
      ...(watchedStocks.length > 0 && { restockActiveAlerts: mapNamesToCurrentTime(watchedStocks) }),
    };
  },
  /**
   * Starts or stops to watch foreign stocks, with keys such as "jap-Tea". A value is the start time in epoch
   * milliseconds; null stops the watch. All other stocks stay unchanged.
   */
  updateActiveRestockAlerts: (entries: Record<string, number | null>) => ({ restockActiveAlerts: entries }),
} satisfies Record<string, (...args: never[]) => CloudFields | GetChangedFields>;

export type AlertChangeName = keyof typeof alertChanges;

/** The methods for the changes. They resolve to false if the cloud refuses: the change is then undone. */
export type AlertChangeMethods = {
  [Name in keyof typeof alertChanges]: (...args: Parameters<(typeof alertChanges)[Name]>) => Promise<boolean>;
};
