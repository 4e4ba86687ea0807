/** Parts that the game's responses about players have in common. */
import {
  anyAsText,
  int,
  missingIfInvalid,
  nullable,
  type RecordOf,
  real,
  record,
  text,
  withDefault,
} from "../record.ts";

/** A status in which a value of the wrong type makes the whole response invalid. */
export const StrictStatus = record({
  description: nullable(text),
  details: nullable(text),
  state: nullable(text),
  color: nullable(text),
  /** Epoch seconds. */
  until: nullable(int),
});
/** A status in which values of the wrong type count as missing. */
export const Status = record(missingIfInvalid(StrictStatus.fields));
export type Status = RecordOf<typeof Status>;

/** When the player was last active. `relative` is the same as text, such as "5 minutes ago". */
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
/** The bar of life points. */
export const Life = PersonalBars;
export type Life = PersonalBars;

/** The player's job, either in a company of another player or with the game itself. */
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
/** The faction of a saved player, without its tag. */
export const SavedFaction = record(factionFields);
export type SavedFaction = RecordOf<typeof SavedFaction>;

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

/** The chain in the response for the user's bars. */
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
  /** Times of landing and departure in epoch seconds. */
  timestamp: nullable(int),
  departed: nullable(int),
  time_left: nullable(int),
});
export type Travel = RecordOf<typeof Travel>;

/**
 * The first fields of every profile response. `signup` follows, whose type differs between responses, and then
 * `laterProfileFields`.
 */
export const firstProfileFields = {
  rank: nullable(text),
  level: nullable(int),
  gender: nullable(text),
  property: nullable(text),
};
export const laterProfileFields = {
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
