/**
 * What the game's replies about players have in common. A status or last-action block is written by these writers
 * alone; how strictly it is read differs from record to record.
 */
import { asText, int, lenient, maybe, or, type RecordOf, real, record, text } from "../record.ts";

export const StrictStatus = record({
  description: maybe(text),
  details: maybe(text),
  state: maybe(text),
  color: maybe(text),
  /** Unix seconds. */
  until: maybe(int),
});
/** Takes each value only when it is of its kind. */
export const Status = record(lenient(StrictStatus.fields));
export type Status = RecordOf<typeof Status>;

export const LastAction = record({ status: maybe(text), timestamp: maybe(int), relative: maybe(text) });
export type LastAction = RecordOf<typeof LastAction>;

/** A bar: `fulltime` is the number of seconds until it is full. */
export const PersonalBars = record({
  current: maybe(int),
  maximum: maybe(int),
  increment: maybe(int),
  interval: maybe(int),
  ticktime: maybe(int),
  fulltime: maybe(int),
});
export type PersonalBars = RecordOf<typeof PersonalBars>;
export const Life = PersonalBars;
export type Life = PersonalBars;

export const Job = record({
  job: maybe(text),
  position: maybe(text),
  company_id: maybe(int),
  company_name: maybe(asText),
  company_type: maybe(int),
});
export type Job = RecordOf<typeof Job>;

const factionFields = {
  position: maybe(asText),
  faction_id: maybe(int),
  days_in_faction: maybe(int),
  faction_name: maybe(asText),
};
/** The faction as saved players hold it, without its tag. */
export const SavedFaction = record(factionFields);
export type SavedFaction = RecordOf<typeof SavedFaction>;

export const Faction = record({ ...factionFields, faction_tag: maybe(asText) });
export type Faction = RecordOf<typeof Faction>;
/** For the player's own state: no tag is an empty one. */
export const OwnFaction = record({ ...factionFields, faction_tag: or(asText, "") });

export const Married = record({ spouse_id: maybe(int), spouse_name: maybe(asText), duration: maybe(int) });
export type Married = RecordOf<typeof Married>;

/** Unix seconds. */
export const States = record({ hospital_timestamp: maybe(int), jail_timestamp: maybe(int) });
export type States = RecordOf<typeof States>;

/** Seconds left. */
export const Cooldowns = record({ drug: maybe(int), medical: maybe(int), booster: maybe(int) });
export type Cooldowns = RecordOf<typeof Cooldowns>;

/** The chain as the bars selection gives it. */
export const BarsChain = record({
  current: maybe(int),
  maximum: maybe(int),
  timeout: maybe(int),
  modifier: maybe(real),
  cooldown: maybe(int),
});
export type BarsChain = RecordOf<typeof BarsChain>;

export const Travel = record({
  destination: maybe(text),
  /** Landing and departure in Unix seconds. */
  timestamp: maybe(int),
  departed: maybe(int),
  time_left: maybe(int),
});
export type Travel = RecordOf<typeof Travel>;

/** Every profile reply begins with these, with `signup` between the two groups. */
export const profileStart = { rank: maybe(text), level: maybe(int), gender: maybe(text), property: maybe(text) };
export const profileCounts = {
  awards: maybe(int),
  friends: maybe(int),
  enemies: maybe(int),
  forum_posts: maybe(int),
  karma: maybe(int),
  age: maybe(int),
  role: maybe(text),
  donator: maybe(int),
  player_id: maybe(int),
  name: maybe(asText),
  property_id: maybe(int),
};
