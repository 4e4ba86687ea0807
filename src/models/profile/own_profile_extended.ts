import {
  asIs,
  asText,
  dateTime,
  int,
  listOf,
  mapOf,
  maybe,
  needed,
  or,
  orList,
  type RecordOf,
  real,
  record,
  text,
} from "../record.ts";
import {
  BarsChain,
  Cooldowns,
  Job,
  LastAction,
  Married,
  OwnFaction,
  PersonalBars,
  profileCounts,
  profileStart,
  States,
  Status,
  Travel,
} from "./shared_blocks.ts";
import { ZendraIcons } from "./zendra_icons.ts";

/** One line of the player's events: the game's HTML text and its time in Unix seconds. */
export const Event = record({ timestamp: maybe(int), event: maybe(text) });
export type Event = RecordOf<typeof Event>;

export const ZendraMessage = record({
  timestamp: needed(int),
  ID: needed(int),
  name: maybe(asText),
  type: needed(text),
  title: asIs,
  seen: needed(int),
  read: needed(int),
});
export type ZendraMessage = RecordOf<typeof ZendraMessage>;

/** Numbers of new items. */
const Notifications = record({
  messages: maybe(int),
  events: maybe(int),
  awards: maybe(int),
  competition: maybe(int),
});

/** The player's live state, read strictly: one value of the wrong kind fails the whole. */
export const OwnProfileExtended = record({
  ...profileStart,
  signup: maybe(dateTime),
  ...profileCounts,
  server_time: maybe(int),
  money_onhand: or(int, 0),
  life: maybe(PersonalBars),
  status: maybe(Status),
  job: maybe(Job),
  faction: maybe(OwnFaction),
  married: maybe(Married),
  states: maybe(States),
  last_action: maybe(LastAction),
  happy: maybe(PersonalBars),
  energy: maybe(PersonalBars),
  nerve: maybe(PersonalBars),
  chain: maybe(BarsChain),
  networth: maybe(mapOf(real)),
  cooldowns: maybe(Cooldowns),
  events: maybe(listOf(Event)),
  messages: asIs,
  notifications: maybe(Notifications),
  travel: maybe(Travel),
  icons: maybe(orList(ZendraIcons, ZendraIcons.empty)),
});
export type OwnProfileExtended = RecordOf<typeof OwnProfileExtended>;
