import type { CloudFields } from "../../platform/cloud.ts";
import { type JsonValue, readJsonObject, toPlain, type Writable, writeJson } from "../../utils/exact_json.ts";
import { bool, type Field, int, type Kind, listOf, mapOf, maybe, or, type RecordOf, record, text } from "../record.ts";
import { Life } from "./shared_blocks.ts";

const off = or(bool, false);
const texts = or(listOf(text), () => []);

/** What the alert server looked at last. It has looked at nothing yet in a new record, which must not set an alert off. */
const seen: Field<boolean> = { ...off, empty: () => true };

const life: Field<Life> = {
  read: (json, key) => ({ ...Life.empty(), current: maybe(int).read(json, key) }),
  write: ({ current }) => current,
  empty: Life.empty,
};

const times: Kind<Record<string, number>> = {
  kind: "an object of times",
  read(value: JsonValue) {
    const map = mapOf(int).read(value);
    return map && Object.fromEntries(map);
  },
  write: (value) => value,
};

/** Members are named as in the document. */
const fields = record({
  name: maybe(text),
  life,
  level: maybe(int),
  discrete: off,
  travelNotification: off,
  foreignRestockNotification: off,
  foreignRestockNotificationOnlyCurrentCountry: off,
  abroadStayNotification: off,
  /** In minutes, ascending. */
  abroadStayIntervals: or(listOf(int), () => []),
  abroadStayIncludeHospital: off,
  energyNotification: off,
  energyLastCheckFull: seen,
  nerveNotification: off,
  nerveLastCheckFull: seen,
  lifeNotification: off,
  lifeLastCheckFull: seen,
  /** "4:5": the NPC's id and the level. */
  lootAlerts: texts,
  lootRangersNotification: off,
  lootAlertAheadSeconds: maybe(int),
  lootRangersAheadSeconds: maybe(int),
  hospitalNotification: off,
  drugsNotification: off,
  drugsInfluence: off,
  medicalNotification: off,
  medicalInfluence: off,
  boosterNotification: off,
  boosterInfluence: off,
  racingNotification: off,
  messagesNotification: off,
  eventsNotification: off,
  /** The kinds that are left out. */
  eventsFilter: texts,
  refillsNotification: off,
  /** An hour of the game's day. */
  refillsTime: or(int, 22),
  refillsRequested: texts,
  racingSent: seen,
  stockMarketNotification: off,
  stockMarketShares: texts,
  factionAssistMessage: or(bool, true),
  retalsNotification: off,
  retalsNotificationDonor: off,
  forumsSubscriptionsNotification: off,
  // Without these a recovered player would lose them.
  retalsNotificationHost: off,
  vibration: { ...maybe(text), write: (name) => name ?? undefined } as Field<string | null>,
  /** The foreign stocks that the player watches, "jap-Tea", each with the time in ms since when. */
  restockActiveAlerts: or(times, () => ({})),
});

/** The player's alert document as the app holds it: which alerts they want, and what the server needs for them. */
export type FirebaseUserModel = RecordOf<typeof fields> & { playerId: number | null };

export const FirebaseUserModel = {
  empty: (): FirebaseUserModel => ({ ...fields.empty(), playerId: null }),

  /** Fails when a value is of another kind than its field. */
  fromMap(data: CloudFields): FirebaseUserModel {
    const known = [...Object.keys(fields.fields), "playerId"].map((key) => [key, data[key] ?? null]);
    const json = readJsonObject(writeJson(Object.fromEntries(known) as Writable));
    return { ...fields.fromJson(json), playerId: maybe(int).read(json, "playerId") };
  },

  /** Everything but whose it is. */
  toMap: (user: FirebaseUserModel) => toPlain(readJsonObject(writeJson(fields.toJson(user)))) as CloudFields,
};
