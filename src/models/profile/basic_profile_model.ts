import { asIs, dateTime, int, maybe, needed, type RecordOf, record, text } from "../record.ts";
import { LastAction, Life, Married, States, StrictStatus } from "./shared_blocks.ts";

const Job = record({
  job: maybe(text),
  position: maybe(text),
  company_id: maybe(int),
  company_name: maybe(text),
  company_type: maybe(int),
});
const Faction = record({
  position: maybe(text),
  faction_id: maybe(int),
  days_in_faction: maybe(int),
  faction_name: maybe(text),
  faction_tag: maybe(text),
});
const Basicicons = record({
  icon5: maybe(text),
  icon6: maybe(text),
  icon3: maybe(text),
  icon8: maybe(text),
  icon27: maybe(text),
  icon9: maybe(text),
  icon35: maybe(text),
});

/** Another player's basic profile. */
export const BasicProfileModel = record({
  rank: maybe(text),
  level: maybe(int),
  gender: maybe(text),
  property: maybe(text),
  signup: needed(dateTime),
  awards: maybe(int),
  friends: maybe(int),
  enemies: maybe(int),
  forum_posts: maybe(int),
  karma: maybe(int),
  age: maybe(int),
  role: maybe(text),
  donator: maybe(int),
  player_id: maybe(int),
  name: maybe(text),
  property_id: maybe(int),
  competition: asIs,
  revivable: maybe(int),
  life: needed(Life),
  status: needed(StrictStatus),
  job: needed(Job),
  faction: needed(Faction),
  married: needed(Married),
  basicicons: needed(Basicicons),
  states: needed(States),
  last_action: needed(LastAction),
});
export type BasicProfileModel = RecordOf<typeof BasicProfileModel>;
