import { clock } from "../../utils/clock.ts";
import { LastAction, Status } from "../profile/shared_blocks.ts";
import {
  asIs,
  bool,
  int,
  type Kind,
  mapOf,
  maybe,
  needed,
  notStored,
  or,
  type RecordOf,
  record,
  strictReal,
  text,
} from "../record.ts";
import { spiesSourceField } from "../spies_source.ts";

const milliseconds: Kind<Date> = {
  kind: "an integer",
  read: (value) => (typeof value === "number" && Math.abs(value) <= 8.64e15 ? new Date(value) : undefined),
  write: (value) => Math.floor(value.getTime()),
};

/** A faction's member: what the game says of them, and what the war roster adds and stores. */
export const Member = record({
  memberId: or(int, 0),
  isUpdating: or(bool, false),
  factionName: or(text, ""),
  factionLeader: or(int, 0),
  factionColeader: or(int, 0),
  lifeCurrent: or(int, -1),
  lifeMaximum: or(int, -1),
  lastUpdated: or(milliseconds, () => clock.date()),
  respectGain: or(strictReal, -1),
  fairFight: or(strictReal, -1),
  userWonOrDefended: or(bool, false),
  personalNotes: or(text, ""),
  personalNoteColor: or(text, ""),
  hidden: or(bool, false),
  pinned: or(bool, false),
  statsEstimated: or(text, ""),
  bounty: maybe(text),
  bountyAmount: maybe(int),
  spiesSource: spiesSourceField,
  statsExactTotal: or(int, -1),
  statsExactTotalUpdated: maybe(int),
  statsExactTotalKnown: or(int, -1),
  statsExactUpdated: or(int, 0),
  statsStr: or(int, -1),
  statsStrUpdated: maybe(int),
  statsSpd: or(int, -1),
  statsSpdUpdated: maybe(int),
  statsDef: or(int, -1),
  statsDefUpdated: maybe(int),
  statsDex: or(int, -1),
  statsDexUpdated: maybe(int),
  statsSort: or(int, 0),
  hospitalSort: or(int, 0),
  overrideEasyLife: or(bool, false),
  statsComparisonSuccess: or(bool, false),
  memberXanax: or(int, 0),
  myXanax: or(int, 0),
  memberRefill: or(int, 0),
  myRefill: or(int, 0),
  memberEnhancement: or(int, 0),
  myEnhancement: or(int, 0),
  memberEcstasy: or(int, 0),
  memberLsd: or(int, 0),
  memberCans: or(int, 0),
  myCans: or(int, 0),
  name: maybe(text),
  level: maybe(int),
  days_in_faction: maybe(int),
  last_action: needed(LastAction),
  status: needed(Status),
  position: maybe(text),
  /** They colour the member's card for a while after a refresh. */
  justUpdatedWithSuccess: { ...or(bool, false), write: () => undefined },
  justUpdatedWithError: notStored(() => false),
});

export type Member = RecordOf<typeof Member>;

/** A faction as the game gives it and as the war roster stores it. Members are keyed by their player id. */
export const FactionModel = record({
  hidden: or(bool, false),
  ID: maybe(int),
  name: maybe(text),
  tag: asIs,
  leader: maybe(int),
  "co-leader": maybe(int),
  respect: maybe(int),
  age: maybe(int),
  best_chain: maybe(int),
  members: needed(mapOf(Member)),
});
export type FactionModel = RecordOf<typeof FactionModel>;
