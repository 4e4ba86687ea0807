import {
  anyAsText,
  anyJsonOrNull,
  int,
  isoDateTime,
  listOf,
  mapOf,
  nullable,
  type RecordOf,
  real,
  record,
  recordOrEmptyIfList,
  required,
  text,
  withDefault,
} from "../record.ts";
import {
  BarsChain,
  Cooldowns,
  firstProfileFields,
  Job,
  LastAction,
  Married,
  middleProfileFields,
  OwnFaction,
  PersonalBars,
  States,
  Status,
  Travel,
} from "./shared_blocks.ts";
import { ZendraIcons } from "./zendra_icons.ts";

/** Something that happened to the user in the game, described in HTML, with the time in epoch seconds. */
export const Event = record({ timestamp: nullable(int), event: nullable(text) });
export type Event = RecordOf<typeof Event>;

/** A message that the user has received in the game. */
export const ZendraMessage = record({
  timestamp: required(int),
  ID: required(int),
  name: nullable(anyAsText),
  type: required(text),
  title: anyJsonOrNull,
  seen: required(int),
  read: required(int),
});
export type ZendraMessage = RecordOf<typeof ZendraMessage>;

/** How many messages, events and so on the user hasn't read yet. */
const Notifications = record({
  messages: nullable(int),
  events: nullable(int),
  awards: nullable(int),
  competition: nullable(int),
});

/**
 * The game's response with the dashboard's data about the user. A value of the wrong type makes the whole response
 * invalid, except in `status`.
 */
export const OwnProfileExtended = record({
  ...firstProfileFields,
  signup: nullable(isoDateTime),
  ...middleProfileFields,
  server_time: nullable(int),
  money_onhand: withDefault(int, 0),
  life: nullable(PersonalBars),
  status: nullable(Status),
  job: nullable(Job),
  faction: nullable(OwnFaction),
  married: nullable(Married),
  states: nullable(States),
  last_action: nullable(LastAction),
  happy: nullable(PersonalBars),
  energy: nullable(PersonalBars),
  nerve: nullable(PersonalBars),
  chain: nullable(BarsChain),
  networth: nullable(mapOf(real)),
  cooldowns: nullable(Cooldowns),
  events: nullable(listOf(Event)),
  messages: anyJsonOrNull,
  notifications: nullable(Notifications),
  travel: nullable(Travel),
  icons: nullable(recordOrEmptyIfList(ZendraIcons, ZendraIcons.createEmptyRecord)),
});
export type OwnProfileExtended = RecordOf<typeof OwnProfileExtended>;
