import {
  BarsChain,
  Cooldowns,
  Job,
  LastAction,
  Married,
  middleProfileFields,
  OwnFaction,
  PersonalBars,
  States,
  StatusThrowingIfInvalid,
  Travel,
} from "../profile/shared_blocks.ts";
import {
  int,
  makeFieldsIgnoreInvalidValues,
  nullable,
  nullIfInvalid,
  type RecordOf,
  record,
  recordOrEmptyIfList,
  required,
  text,
} from "../record.ts";

/** The texts of some of the user's status icons. Icons 17 and 18 are about races. */
export const Basicicons = record({
  icon6: nullable(text),
  icon4: nullable(text),
  icon10: nullable(text),
  icon8: nullable(text),
  icon27: nullable(text),
  icon9: nullable(text),
  icon35: nullable(text),
  icon17: nullable(text),
  icon18: nullable(text),
});

const barsStatusRecord = record({
  server_time: nullable(int),
  rank: nullable(text),
  level: nullable(int),
  honor: nullable(int),
  gender: nullable(text),
  property: nullable(text),
  ...middleProfileFields,
  revivable: nullable(int),
  profile_image: nullable(text),
  happy: nullable(PersonalBars),
  life: nullable(PersonalBars),
  energy: nullable(PersonalBars),
  nerve: nullable(PersonalBars),
  chain: nullable(BarsChain),
  status: nullable(StatusThrowingIfInvalid),
  job: nullable(Job),
  faction: nullable(OwnFaction),
  married: nullable(Married),
  icons: nullable(recordOrEmptyIfList(Basicicons, Basicicons.createEmptyRecord)),
  states: nullable(States),
  last_action: nullable(LastAction),
  // The competition in which the user takes part; null if unreadable. The format differs between competitions, and an
  // unknown one must not make the user's bars unreadable.
  competition: nullIfInvalid(record(makeFieldsIgnoreInvalidValues({ name: nullable(text), status: nullable(text) }))),
  travel: nullable(Travel),
  cooldowns: required(Cooldowns),
  money_onhand: nullable(int),
  vault_amount: nullable(int),
});

/** The game's response with the user's bars, status, travel and cooldowns. */
export type BarsStatusCooldownsModel = RecordOf<typeof barsStatusRecord>;

export const BarsStatusCooldownsModel = {
  ...barsStatusRecord,
  /** Writes the icons under the key "basicicons", although they are read from "icons". */
  toJson: (value: BarsStatusCooldownsModel) =>
    new Map([...barsStatusRecord.toJson(value)].map(([key, member]) => [key === "icons" ? "basicicons" : key, member])),
};
