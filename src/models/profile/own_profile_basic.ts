import { type JsonObject, readJsonObject, asText as textOf, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { asIs, asText, bool, type Field, int, maybe, or, type RecordOf, record, text, tolerant } from "../record.ts";
import { PersonalBars, Status } from "./shared_blocks.ts";

const Job = record({
  job: tolerant(text),
  position: tolerant(text),
  company_id: tolerant(int),
  company_name: maybe(asText),
  company_type: tolerant(int),
});
const Faction = record({
  position: tolerant(text),
  faction_id: tolerant(int),
  days_in_faction: tolerant(int),
  faction_name: tolerant(text),
  faction_tag: maybe(asText),
});
const Married = record({ spouse_id: tolerant(int), spouse_name: tolerant(text), duration: tolerant(int) });
const States = record({ hospital_timestamp: tolerant(int), jail_timestamp: tolerant(int) });
const LastAction = record({ status: tolerant(text), timestamp: tolerant(int), relative: tolerant(text) });
const BasicIcons = record({
  icon6: tolerant(text),
  icon4: tolerant(text),
  icon8: tolerant(text),
  icon27: tolerant(text),
  icon81: tolerant(text),
});

/** A player without icons has a list in their place. */
const basicIcons: Field<RecordOf<typeof BasicIcons> | null> = {
  ...maybe(BasicIcons),
  read: (json, key) => (Array.isArray(json.get(key)) ? BasicIcons.empty() : maybe(BasicIcons).read(json, key)),
};

/** The texts of a list; anything else in it is dropped. */
const infoTexts: Field<string[] | null> = {
  read(json, key) {
    const list = json.get(key);
    return Array.isArray(list) ? list.flatMap((one) => textOf(one) ?? []) : null;
  },
  write: (value) => value,
  empty: () => null,
};

const fields = record({
  userApiKey: or(text, ""),
  userApiKeyValid: or(bool, false),
  rank: tolerant(text),
  level: tolerant(int),
  gender: tolerant(text),
  property: tolerant(text),
  signup: tolerant(text),
  awards: tolerant(int),
  friends: tolerant(int),
  enemies: tolerant(int),
  forum_posts: tolerant(int),
  karma: tolerant(int),
  age: tolerant(int),
  role: tolerant(text),
  donator: tolerant(int),
  player_id: tolerant(int),
  name: tolerant(text),
  property_id: tolerant(int),
  competition: asIs,
  strength: tolerant(int),
  speed: tolerant(int),
  dexterity: tolerant(int),
  defense: tolerant(int),
  total: tolerant(int),
  strength_modifier: tolerant(int),
  defense_modifier: tolerant(int),
  speed_modifier: tolerant(int),
  dexterity_modifier: tolerant(int),
  status: maybe(Status),
  job: maybe(Job),
  faction: maybe(Faction),
  married: maybe(Married),
  basicicons: basicIcons,
  states: maybe(States),
  last_action: maybe(LastAction),
  strength_info: infoTexts,
  defense_info: infoTexts,
  speed_info: infoTexts,
  dexterity_info: infoTexts,
  happy: maybe(PersonalBars),
  life: maybe(PersonalBars),
  energy: maybe(PersonalBars),
  nerve: maybe(PersonalBars),
});

/** The player's own identity: the key, whether the game took it, profile, battle stats and bars. */
export type OwnProfileBasic = RecordOf<typeof fields>;

export const OwnProfileBasic = {
  ...fields,
  /** Never fails: any fault gives the blank profile, which has no `playerId`. */
  fromJson(json: JsonObject): OwnProfileBasic {
    try {
      return fields.fromJson(json);
    } catch (error) {
      log(`The own profile can't be read: ${errorText(error)}`);
      return fields.empty();
    }
  },
};

/** Fails when the text is no JSON object. */
export const ownProfileBasicFromJson = (json: string) => OwnProfileBasic.fromJson(readJsonObject(json));
export const ownProfileBasicToJson = (profile: OwnProfileBasic) => writeJson(OwnProfileBasic.toJson(profile));
