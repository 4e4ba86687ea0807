import {
  BarsChain,
  Cooldowns,
  Job,
  LastAction,
  Married,
  OwnFaction,
  PersonalBars,
  profileCounts,
  States,
  StrictStatus,
  Travel,
} from "../profile/shared_blocks.ts";
import { int, lenient, maybe, needed, orList, type RecordOf, record, text, tolerant } from "../record.ts";

/** The icons that the watcher looks at; 17 and 18 tell of races. */
export const Basicicons = record({
  icon6: maybe(text),
  icon4: maybe(text),
  icon10: maybe(text),
  icon8: maybe(text),
  icon27: maybe(text),
  icon9: maybe(text),
  icon35: maybe(text),
  icon17: maybe(text),
  icon18: maybe(text),
});

const fields = record({
  server_time: maybe(int),
  rank: maybe(text),
  level: maybe(int),
  honor: maybe(int),
  gender: maybe(text),
  property: maybe(text),
  ...profileCounts,
  revivable: maybe(int),
  profile_image: maybe(text),
  happy: maybe(PersonalBars),
  life: maybe(PersonalBars),
  energy: maybe(PersonalBars),
  nerve: maybe(PersonalBars),
  chain: maybe(BarsChain),
  status: maybe(StrictStatus),
  job: maybe(Job),
  faction: maybe(OwnFaction),
  married: maybe(Married),
  icons: maybe(orList(Basicicons, Basicicons.empty)),
  states: maybe(States),
  last_action: maybe(LastAction),
  // Each one has a form of its own, and the player's bars must not depend on it.
  competition: tolerant(record(lenient({ name: maybe(text), status: maybe(text) }))),
  travel: maybe(Travel),
  cooldowns: needed(Cooldowns),
  money_onhand: maybe(int),
  vault_amount: maybe(int),
});

/** The player's bars, status, travel and cooldowns as the chain watcher follows them. */
export type BarsStatusCooldownsModel = RecordOf<typeof fields>;

export const BarsStatusCooldownsModel = {
  ...fields,
  /** Writes the icons under the key that other profiles have them under. */
  toJson: (value: BarsStatusCooldownsModel) =>
    new Map([...fields.toJson(value)].map(([key, member]) => [key === "icons" ? "basicicons" : key, member])),
};
