import type { CloudFields } from "../../platform/cloud.ts";
import { type JsonValue, type JsonWritable, readJsonObject, toPlainValue, writeJson } from "../../utils/exact_json.ts";
import {
  bool,
  type Field,
  int,
  listOf,
  mapOf,
  nullable,
  type RecordOf,
  record,
  text,
  type ValueType,
  withDefault,
} from "../record.ts";
import { Life } from "./shared_blocks.ts";

const falseByDefault = withDefault(bool, false);
const textListField = withDefault(listOf(text), () => []);

/**
 * Whether the alert server has already handled the user's present state, e.g. full energy. True in a new document, so
 * that a state that began earlier triggers no alert.
 */
const trueInNewDocument: Field<boolean> = { ...falseByDefault, createValueForEmptyRecord: () => true };

/** The user's life points. The document stores only the current number, not the maximum. */
const currentLifeField: Field<Life> = {
  readField: (json, key) => ({ ...Life.createEmptyRecord(), current: nullable(int).readField(json, key) }),
  convertFieldToJson: ({ current }) => current,
  createValueForEmptyRecord: Life.createEmptyRecord,
};

const restockAlertStartTimesType: ValueType<Record<string, number>> = {
  typeName: "an object of times",
  readValueOrUndefined(value: JsonValue) {
    const map = mapOf(int).readValueOrUndefined(value);
    return map && Object.fromEntries(map);
  },
  writeValue: (value) => value,
};

/** The user's document in the cloud, which the alert server reads too. The names are those in the document. */
const userDocumentRecord = record({
  name: nullable(text),
  life: currentLifeField,
  level: nullable(int),
  discrete: falseByDefault,
  travelNotification: falseByDefault,
  foreignRestockNotification: falseByDefault,
  foreignRestockNotificationOnlyCurrentCountry: falseByDefault,
  abroadStayNotification: falseByDefault,
  /** After how many minutes abroad the user gets an alert, in ascending order. */
  abroadStayIntervals: withDefault(listOf(int), () => []),
  abroadStayIncludeHospital: falseByDefault,
  energyNotification: falseByDefault,
  energyLastCheckFull: trueInNewDocument,
  nerveNotification: falseByDefault,
  nerveLastCheckFull: trueInNewDocument,
  lifeNotification: falseByDefault,
  lifeLastCheckFull: trueInNewDocument,
  /** The bosses (NPCs) and loot levels for which the user gets alerts. "4:5" means level 5 of the boss with id 4. */
  lootAlerts: textListField,
  lootRangersNotification: falseByDefault,
  lootAlertAheadSeconds: nullable(int),
  lootRangersAheadSeconds: nullable(int),
  hospitalNotification: falseByDefault,
  drugsNotification: falseByDefault,
  drugsInfluence: falseByDefault,
  medicalNotification: falseByDefault,
  medicalInfluence: falseByDefault,
  boosterNotification: falseByDefault,
  boosterInfluence: falseByDefault,
  racingNotification: falseByDefault,
  messagesNotification: falseByDefault,
  eventsNotification: falseByDefault,
  /** Kinds of events for which no alert is sent. */
  eventsFilter: textListField,
  refillsNotification: falseByDefault,
  /** Hour of the day, in game time, at which the user is reminded of unused refills. */
  refillsTime: withDefault(int, 22),
  refillsRequested: textListField,
  racingSent: trueInNewDocument,
  stockMarketNotification: falseByDefault,
  stockMarketShares: textListField,
  factionAssistMessage: withDefault(bool, true),
  retalsNotification: falseByDefault,
  retalsNotificationDonor: falseByDefault,
  forumsSubscriptionsNotification: falseByDefault,
  // The app doesn't use this field, but has to keep it when it restores a lost document.
  retalsNotificationHost: falseByDefault,
  vibration: { ...nullable(text), convertFieldToJson: (name) => name ?? undefined } as Field<string | null>,
  /**
   * The foreign stocks for which the user gets restock alerts, with keys such as "jap-Tea". The value is the time in
   * epoch milliseconds from which restocks count.
   */
  restockActiveAlerts: withDefault(restockAlertStartTimesType, () => ({})),
});

/** The user's document for the alert server: which alerts are on, and what the server needs for them. */
export type FirebaseUserModel = RecordOf<typeof userDocumentRecord> & { playerId: number | null };

export const FirebaseUserModel = {
  /** Names of the document's fields, without the player id. */
  fieldNames: Object.keys(userDocumentRecord.fields),

  createEmptyRecord: (): FirebaseUserModel => ({ ...userDocumentRecord.createEmptyRecord(), playerId: null }),

  /** Reads the document. Throws if a value has the wrong type. */
  fromMap(data: CloudFields): FirebaseUserModel {
    const entries = [...FirebaseUserModel.fieldNames, "playerId"].map((key) => [key, data[key] ?? null]);
    const json = readJsonObject(writeJson(Object.fromEntries(entries) as JsonWritable));
    return { ...userDocumentRecord.fromJson(json), playerId: nullable(int).readField(json, "playerId") };
  },

  /** Writes the document without the player id. */
  toMap: (user: FirebaseUserModel) =>
    toPlainValue(readJsonObject(writeJson(userDocumentRecord.toJson(user)))) as CloudFields,
};
