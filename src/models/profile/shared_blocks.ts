/**
 * The blocks that many records of players share. A status or last-action block is written by these writers alone; how
 * strictly it is read differs from record to record.
 */
import { asText, int, maybe, or, type RecordOf, real, record, text, tolerant } from "../record.ts";

/** Takes each value only when it is of its kind. */
export const Status = record({
  description: tolerant(text),
  details: tolerant(text),
  state: tolerant(text),
  color: tolerant(text),
  until: tolerant(int),
});
export type Status = RecordOf<typeof Status>;

export const StrictStatus = record({
  description: maybe(text),
  details: maybe(text),
  state: maybe(text),
  color: maybe(text),
  until: maybe(int),
});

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

/** The company's name may come as a number. */
export const Job = record({
  job: maybe(text),
  position: maybe(text),
  company_id: maybe(int),
  company_name: maybe(asText),
  company_type: maybe(int),
});
export type Job = RecordOf<typeof Job>;

export const Faction = record({
  position: maybe(text),
  faction_id: maybe(int),
  days_in_faction: maybe(int),
  faction_name: maybe(text),
  faction_tag: or(text, ""),
});
export type Faction = RecordOf<typeof Faction>;

/** The faction as saved players hold it, without its tag. */
export const SavedFaction = record({
  position: maybe(text),
  faction_id: maybe(int),
  days_in_faction: maybe(int),
  faction_name: maybe(text),
});
export type SavedFaction = RecordOf<typeof SavedFaction>;

export const Married = record({ spouse_id: maybe(int), spouse_name: maybe(text), duration: maybe(int) });
export type Married = RecordOf<typeof Married>;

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
  timestamp: maybe(int),
  departed: maybe(int),
  time_left: maybe(int),
});
export type Travel = RecordOf<typeof Travel>;

export const Discord = record({ userID: maybe(int), discordID: maybe(text) });
