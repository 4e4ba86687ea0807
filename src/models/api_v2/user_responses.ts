/**
 * Responses about calendars, viruses, player lists and organized crimes. One value of the wrong type makes the whole
 * response invalid.
 */
import {
  anyJsonOrNull,
  bool,
  listOf,
  nullable,
  type RecordOf,
  record,
  required,
  text,
  truncatedInt,
  withDefault,
} from "../record.ts";
import { RequestMetadataWithLinks } from "./market_responses.ts";

/** The time of day at which the game's events start for this user, such as "15:00 ZCT". It contains no events. */
export const UserCalendar = record({ start_time: required(text) });
export const UserCalendarResponse = record({ calendar: required(UserCalendar) });
export type UserCalendarResponse = RecordOf<typeof UserCalendarResponse>;

export const ZendraCalendarActivity = record({
  title: required(text),
  description: required(text),
  start: required(truncatedInt),
  end: required(truncatedInt),
  fixed_start_time: nullable(bool),
});
export type ZendraCalendarActivity = RecordOf<typeof ZendraCalendarActivity>;

export const ZendraCalendarResponse$Calendar = record({
  competitions: withDefault(listOf(ZendraCalendarActivity), () => []),
  events: withDefault(listOf(ZendraCalendarActivity), () => []),
});

/** The game's calendar of competitions and other events. `GameCalendar` also stores it in this form. */
export const ZendraCalendarResponse = record({ calendar: required(ZendraCalendarResponse$Calendar) });
export type ZendraCalendarResponse = RecordOf<typeof ZendraCalendarResponse>;

export const UserVirusResponse = record({ virus: anyJsonOrNull });
export type UserVirusResponse = RecordOf<typeof UserVirusResponse>;

export const UserVirus$Item = record({ id: required(truncatedInt), name: required(text) });

/** The computer virus that the user is programming. `until` is when it is finished. */
export const UserVirus = record({ item: required(UserVirus$Item), until: required(truncatedInt) });
export type UserVirus = RecordOf<typeof UserVirus>;

export const UserLastAction = record({
  status: required(text),
  timestamp: required(truncatedInt),
  relative: required(text),
});
export const UserStatus = record({
  description: required(text),
  details: anyJsonOrNull,
  state: required(text),
  until: anyJsonOrNull,
});

/** One player on a list that the user keeps in the game. */
export const UserList = record({
  id: required(truncatedInt),
  name: required(text),
  level: required(truncatedInt),
  faction_id: anyJsonOrNull,
  last_action: required(UserLastAction),
  status: required(UserStatus),
});
export type UserList = RecordOf<typeof UserList>;

/** One page of a player list that the user keeps in the game, such as friends or enemies. */
export const UserListResponse = record({
  list: withDefault(listOf(UserList), () => []),
  _metadata: required(RequestMetadataWithLinks),
});
export type UserListResponse = RecordOf<typeof UserListResponse>;

/** The organized crime stays in its original JSON form. */
export const UserOrganizedCrimeResponse = record({ organizedCrime: anyJsonOrNull });
export type UserOrganizedCrimeResponse = RecordOf<typeof UserOrganizedCrimeResponse>;
