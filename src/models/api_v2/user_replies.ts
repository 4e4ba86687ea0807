/** Replies about calendars, the virus, the player's lists and their organized crime, read like those of the market. */
import { asIs, bool, listOf, maybe, needed, or, type RecordOf, record, text, wholeOf } from "../record.ts";
import { RequestMetadataWithLinks } from "./market_replies.ts";

export const UserCalendar = record({ start_time: needed(text) });
export const UserCalendarResponse = record({ calendar: needed(UserCalendar) });
export type UserCalendarResponse = RecordOf<typeof UserCalendarResponse>;

export const ZendraCalendarActivity = record({
  title: needed(text),
  description: needed(text),
  start: needed(wholeOf),
  end: needed(wholeOf),
  fixed_start_time: maybe(bool),
});
export type ZendraCalendarActivity = RecordOf<typeof ZendraCalendarActivity>;

export const ZendraCalendarResponse$Calendar = record({
  competitions: or(listOf(ZendraCalendarActivity), () => []),
  events: or(listOf(ZendraCalendarActivity), () => []),
});

/** The game's calendar. The game clock stores what this writes. */
export const ZendraCalendarResponse = record({ calendar: needed(ZendraCalendarResponse$Calendar) });
export type ZendraCalendarResponse = RecordOf<typeof ZendraCalendarResponse>;

export const UserVirusResponse = record({ virus: asIs });
export type UserVirusResponse = RecordOf<typeof UserVirusResponse>;

export const UserVirus$Item = record({ id: needed(wholeOf), name: needed(text) });

/** The virus that the player is coding, ready at `until`. */
export const UserVirus = record({ item: needed(UserVirus$Item), until: needed(wholeOf) });
export type UserVirus = RecordOf<typeof UserVirus>;

export const UserLastAction = record({ status: needed(text), timestamp: needed(wholeOf), relative: needed(text) });
export const UserStatus = record({ description: needed(text), details: asIs, state: needed(text), until: asIs });

export const UserList = record({
  id: needed(wholeOf),
  name: needed(text),
  level: needed(wholeOf),
  faction_id: asIs,
  last_action: needed(UserLastAction),
  status: needed(UserStatus),
});
export type UserList = RecordOf<typeof UserList>;

/** One page of a list that the player keeps in the game. */
export const UserListResponse = record({
  list: or(listOf(UserList), () => []),
  _metadata: needed(RequestMetadataWithLinks),
});
export type UserListResponse = RecordOf<typeof UserListResponse>;

/** The crime is held as it came; those who need it index it. */
export const UserOrganizedCrimeResponse = record({ organizedCrime: asIs });
export type UserOrganizedCrimeResponse = RecordOf<typeof UserOrganizedCrimeResponse>;
