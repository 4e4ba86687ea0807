import { asIs, dateTime, int, maybe, needed, orList, type RecordOf, record, text } from "../record.ts";
import {
  Faction,
  Job,
  LastAction,
  Life,
  Married,
  profileCounts,
  profileStart,
  States,
  StrictStatus,
} from "./shared_blocks.ts";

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
  ...profileStart,
  signup: needed(dateTime),
  ...profileCounts,
  competition: asIs,
  revivable: maybe(int),
  life: needed(Life),
  status: needed(StrictStatus),
  job: needed(Job),
  faction: needed(Faction),
  married: needed(Married),
  basicicons: needed(orList(Basicicons, Basicicons.empty)),
  states: needed(States),
  last_action: needed(LastAction),
});
export type BasicProfileModel = RecordOf<typeof BasicProfileModel>;
