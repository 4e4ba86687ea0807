import { clock } from "../../utils/clock.ts";
import { LastAction, Status } from "../profile/shared_blocks.ts";
import {
  anyAsText,
  anyJsonOrNull,
  bool,
  epochMilliseconds,
  type Field,
  int,
  mapTypeAcceptingEmptyList,
  memoryOnly,
  nullable,
  type RecordOf,
  realWithRequiredFraction,
  record,
  required,
  text,
  withDefault,
} from "../record.ts";
import { spiesSourceField } from "../spies_source.ts";

/** A time that may be null, and is then left out of the stored JSON. */
const timeStoredIfSet: Field<Date | null> = {
  ...nullable(epochMilliseconds),
  convertFieldToJson: (at) => (at === null ? undefined : epochMilliseconds.writeValue(at)),
};

/** A faction member: the game's data, and what the war page adds and stores. */
export const Member = record({
  memberId: withDefault(int, 0),
  /** Unused. */
  isUpdating: withDefault(bool, false),
  factionName: withDefault(text, ""),
  factionLeader: withDefault(int, 0),
  factionColeader: withDefault(int, 0),
  lifeCurrent: withDefault(int, -1),
  lifeMaximum: withDefault(int, -1),
  lastUpdated: withDefault(epochMilliseconds, () => clock.date()),
  respectGain: withDefault(realWithRequiredFraction, -1),
  fairFight: withDefault(realWithRequiredFraction, -1),
  userWonOrDefended: withDefault(bool, false),
  personalNotes: withDefault(text, ""),
  personalNoteColor: withDefault(text, ""),
  hidden: withDefault(bool, false),
  pinned: withDefault(bool, false),
  statsEstimated: withDefault(text, ""),
  bounty: nullable(text),
  bountyAmount: nullable(int),
  spiesSource: spiesSourceField,
  /** Unused, like all fields up to `statsSort`: spied battle stats that the stored format contains. */
  statsExactTotal: withDefault(int, -1),
  statsExactTotalUpdated: nullable(int),
  statsExactTotalKnown: withDefault(int, -1),
  statsExactUpdated: withDefault(int, 0),
  statsStr: withDefault(int, -1),
  statsStrUpdated: nullable(int),
  statsSpd: withDefault(int, -1),
  statsSpdUpdated: nullable(int),
  statsDef: withDefault(int, -1),
  statsDefUpdated: nullable(int),
  statsDex: withDefault(int, -1),
  statsDexUpdated: nullable(int),
  statsSort: withDefault(int, 0),
  /** When the member leaves hospital, in epoch seconds; 0: not in hospital. */
  hospitalSort: withDefault(int, 0),
  /** Whether `lifeCurrent` and `lifeMaximum` are known. Only the response about the member's own profile has them. */
  overrideEasyLife: withDefault(bool, false),
  /** When life and bounty were fetched. Null: never, or by an older version of the app. */
  detailsUpdated: timeStoredIfSet,
  /**
   * Whether the following fields are known: how many of each item the member and the user have used in their lives.
   * Cans are energy drinks.
   */
  statsComparisonSuccess: withDefault(bool, false),
  memberXanax: withDefault(int, 0),
  myXanax: withDefault(int, 0),
  memberRefill: withDefault(int, 0),
  myRefill: withDefault(int, 0),
  memberEnhancement: withDefault(int, 0),
  myEnhancement: withDefault(int, 0),
  memberEcstasy: withDefault(int, 0),
  memberLsd: withDefault(int, 0),
  memberCans: withDefault(int, 0),
  myCans: withDefault(int, 0),
  name: nullable(anyAsText),
  level: nullable(int),
  days_in_faction: nullable(int),
  last_action: required(LastAction),
  status: required(Status),
  position: nullable(anyAsText),
  /** Unused, like the next field. */
  justUpdatedWithSuccess: { ...withDefault(bool, false), convertFieldToJson: () => undefined },
  justUpdatedWithError: memoryOnly(() => false),
});

export type Member = RecordOf<typeof Member>;

/** A faction with its members by player id, from the game's response or from the war page's stored list. */
export const FactionModel = record({
  hidden: withDefault(bool, false),
  ID: nullable(int),
  name: nullable(anyAsText),
  tag: anyJsonOrNull,
  leader: nullable(int),
  "co-leader": nullable(int),
  respect: nullable(int),
  age: nullable(int),
  best_chain: nullable(int),
  members: required(mapTypeAcceptingEmptyList(Member)),
});
export type FactionModel = RecordOf<typeof FactionModel>;
