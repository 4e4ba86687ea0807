/** Records and fields that several of the game's responses about players have in common. */
import {
  anyAsText,
  int,
  makeFieldsIgnoreInvalidValues,
  nullable,
  type RecordOf,
  real,
  record,
  text,
  withDefault,
} from "../record.ts";

/** A player's status, such as "In hospital". A value of the wrong type makes the whole response invalid. */
export const StatusThrowingIfInvalid = record({
  description: nullable(text),
  details: nullable(text),
  state: nullable(text),
  color: nullable(text),
  /** When the status ends, in epoch seconds; 0 if it has no end. */
  until: nullable(int),
});
/** Like `StatusThrowingIfInvalid`, but values of the wrong type count as missing. */
export const Status = record(makeFieldsIgnoreInvalidValues(StatusThrowingIfInvalid.fields));
export type Status = RecordOf<typeof Status>;

/** When the player was last active: `timestamp` in epoch seconds, and `relative` as text, such as "5 minutes ago". */
export const LastAction = record({ status: nullable(text), timestamp: nullable(int), relative: nullable(text) });
export type LastAction = RecordOf<typeof LastAction>;

/** A bar such as energy. `fulltime` is the number of seconds until the bar is full. */
export const PersonalBars = record({
  current: nullable(int),
  maximum: nullable(int),
  increment: nullable(int),
  interval: nullable(int),
  ticktime: nullable(int),
  fulltime: nullable(int),
});
export type PersonalBars = RecordOf<typeof PersonalBars>;
/** A player's life points and their maximum. */
export const Life = PersonalBars;
export type Life = PersonalBars;

/** The player's job, either in a player's company or one that the game offers, e.g. in the army. */
export const Job = record({
  job: nullable(text),
  position: nullable(text),
  company_id: nullable(int),
  company_name: nullable(anyAsText),
  company_type: nullable(int),
});
export type Job = RecordOf<typeof Job>;

const factionFields = {
  position: nullable(anyAsText),
  faction_id: nullable(int),
  days_in_faction: nullable(int),
  faction_name: nullable(anyAsText),
};
/** The faction of a player in one of the user's lists. Unlike in other profiles, it has no tag. */
export const SavedPlayerFaction = record(factionFields);
export type SavedPlayerFaction = RecordOf<typeof SavedPlayerFaction>;

export const Faction = record({ ...factionFields, faction_tag: nullable(anyAsText) });
export type Faction = RecordOf<typeof Faction>;
/** The user's own faction. A missing tag is read as "". */
export const OwnFaction = record({ ...factionFields, faction_tag: withDefault(anyAsText, "") });

export const Married = record({ spouse_id: nullable(int), spouse_name: nullable(anyAsText), duration: nullable(int) });
export type Married = RecordOf<typeof Married>;

/** When the player leaves hospital and jail, in epoch seconds. */
export const States = record({ hospital_timestamp: nullable(int), jail_timestamp: nullable(int) });
export type States = RecordOf<typeof States>;

/** Remaining seconds of each cooldown. */
export const Cooldowns = record({ drug: nullable(int), medical: nullable(int), booster: nullable(int) });
export type Cooldowns = RecordOf<typeof Cooldowns>;

/** The chain of the user's faction, as the response with the user's bars contains it. */
export const BarsChain = record({
  current: nullable(int),
  maximum: nullable(int),
  timeout: nullable(int),
  modifier: nullable(real),
  cooldown: nullable(int),
});
export type BarsChain = RecordOf<typeof BarsChain>;

export const Travel = record({
  destination: nullable(text),
  /** When the player lands, and when they departed, in epoch seconds. */
  timestamp: nullable(int),
  departed: nullable(int),
  time_left: nullable(int),
});
export type Travel = RecordOf<typeof Travel>;

/**
 * The first fields of all records with a player's profile. They are followed by `signup`, whose type differs between
 * the records, and then by `middleProfileFields`.
 */
export const firstProfileFields = {
  rank: nullable(text),
  level: nullable(int),
  gender: nullable(text),
  property: nullable(text),
};
export const middleProfileFields = {
  awards: nullable(int),
  friends: nullable(int),
  enemies: nullable(int),
  forum_posts: nullable(int),
  karma: nullable(int),
  age: nullable(int),
  role: nullable(text),
  donator: nullable(int),
  player_id: nullable(int),
  name: nullable(anyAsText),
  property_id: nullable(int),
};
