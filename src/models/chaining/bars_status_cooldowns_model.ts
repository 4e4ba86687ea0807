import { JsonObject, type Writable } from "../../utils/exact_json.ts";
import {
  BarsChain,
  Cooldowns,
  Faction,
  Job,
  LastAction,
  Married,
  PersonalBars,
  States,
  StrictStatus,
  Travel,
} from "../profile/shared_blocks.ts";
import { int, maybe, needed, type RecordOf, record, text } from "../record.ts";

const Basicicons = record({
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
  revivable: maybe(int),
  profile_image: maybe(text),
  happy: maybe(PersonalBars),
  life: maybe(PersonalBars),
  energy: maybe(PersonalBars),
  nerve: maybe(PersonalBars),
  chain: maybe(BarsChain),
  status: maybe(StrictStatus),
  job: maybe(Job),
  faction: maybe(Faction),
  married: maybe(Married),
  basicicons: maybe(Basicicons),
  states: maybe(States),
  last_action: maybe(LastAction),
  competition: maybe(record({ name: maybe(text), status: maybe(text) })),
  travel: maybe(Travel),
  cooldowns: needed(Cooldowns),
  money_onhand: maybe(int),
  vault_amount: maybe(int),
});

/** The player's bars, status, travel and cooldowns as the chain watcher follows them. */
export type BarsStatusCooldownsModel = RecordOf<typeof fields>;

export const BarsStatusCooldownsModel = {
  ...fields,
  fromJson(json: JsonObject): BarsStatusCooldownsModel {
    // The reply calls them icons, and sends a list when there are none.
    const icons = json.get("icons") ?? null;
    const entries = new Map(json.entries).set("basicicons", Array.isArray(icons) ? new JsonObject() : icons);
    return fields.fromJson(new JsonObject(entries));
  },
  toJson: (value: BarsStatusCooldownsModel): Map<string, Writable> => fields.toJson(value),
};
