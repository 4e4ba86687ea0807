/** What saved targets and friends have in common: the game's profile of another player, and how their dates are kept. */
import { clock } from "../../utils/clock.ts";
import { Discord, Job, LastAction, Life, Married, SavedFaction, States, Status } from "../profile/shared_blocks.ts";
import { asIs, asText, dateTime, type Field, int, maybe, or, real, record, text } from "../record.ts";

/** Null when it can't be read. */
export const lenientDate: Field<Date | null> = {
  read: (json, key) => dateTime.read(json.get(key) ?? null) ?? null,
  write: (value) => value && dateTime.write(value),
  empty: () => null,
};

/** Now when it can't be read. */
export const dateOrNow: Field<Date> = {
  read: (json, key) => dateTime.read(json.get(key) ?? null) ?? clock.date(),
  write: (value) => dateTime.write(value),
  empty: () => clock.date(),
};

export const Competition = record({
  attacks: maybe(int),
  image: maybe(text),
  name: maybe(text),
  score: maybe(real),
  team: asIs,
  text: maybe(text),
  total: maybe(int),
  treats_collected_total: maybe(int),
  votes: maybe(int),
  position: maybe(asText),
});

export const profileFields = {
  rank: maybe(text),
  level: maybe(int),
  gender: maybe(text),
  property: maybe(text),
  signup: lenientDate,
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
  life: maybe(Life),
  status: maybe(Status),
  job: maybe(Job),
  faction: maybe(SavedFaction),
  married: maybe(Married),
  states: maybe(States),
  last_action: maybe(LastAction),
  discord: maybe(Discord),
  competition: maybe(Competition),
};

/** Notes from before notes had a store of their own, and what they were at the last export. */
export const oldNoteFields = {
  noteBackup: maybe(text),
  colorBackup: maybe(text),
};

export const emptyText = or(text, "");
