import {
  anyJsonOrNull,
  int,
  isoDateTime,
  nullable,
  type RecordOf,
  record,
  recordOrEmptyIfList,
  required,
  text,
} from "../record.ts";
import {
  Faction,
  firstProfileFields,
  Job,
  LastAction,
  Life,
  Married,
  middleProfileFields,
  States,
  StatusThrowingIfInvalid,
} from "./shared_blocks.ts";

/** The texts of some of the player's status icons; null for icons that the player doesn't have. */
const Basicicons = record({
  icon5: nullable(text),
  icon6: nullable(text),
  icon3: nullable(text),
  icon8: nullable(text),
  icon27: nullable(text),
  icon9: nullable(text),
  icon35: nullable(text),
});

/** The game's response with another player's profile, without statistics. */
export const BasicProfileModel = record({
  ...firstProfileFields,
  signup: required(isoDateTime),
  ...middleProfileFields,
  competition: anyJsonOrNull,
  revivable: nullable(int),
  life: required(Life),
  status: required(StatusThrowingIfInvalid),
  job: required(Job),
  faction: required(Faction),
  married: required(Married),
  basicicons: required(recordOrEmptyIfList(Basicicons, Basicicons.createEmptyRecord)),
  states: required(States),
  last_action: required(LastAction),
});
export type BasicProfileModel = RecordOf<typeof BasicProfileModel>;
