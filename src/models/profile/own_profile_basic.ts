import { type JsonObject, readJsonObject, asText as textOf, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { asIs, bool, type Field, int, lenient, maybe, or, orList, type RecordOf, record, text } from "../record.ts";
import {
  Faction,
  Job,
  LastAction,
  Married,
  PersonalBars,
  profileCounts,
  profileStart,
  States,
  Status,
} from "./shared_blocks.ts";

const BasicIcons = record(
  lenient({ icon6: maybe(text), icon4: maybe(text), icon8: maybe(text), icon27: maybe(text), icon81: maybe(text) }),
);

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
  ...lenient({
    ...profileStart,
    signup: maybe(text),
    ...profileCounts,
    competition: asIs,
    strength: maybe(int),
    speed: maybe(int),
    dexterity: maybe(int),
    defense: maybe(int),
    total: maybe(int),
    strength_modifier: maybe(int),
    defense_modifier: maybe(int),
    speed_modifier: maybe(int),
    dexterity_modifier: maybe(int),
  }),
  status: maybe(Status),
  job: maybe(record(lenient(Job.fields))),
  faction: maybe(record(lenient(Faction.fields))),
  married: maybe(record(lenient(Married.fields))),
  basicicons: maybe(orList(BasicIcons, BasicIcons.empty)),
  states: maybe(record(lenient(States.fields))),
  last_action: maybe(record(lenient(LastAction.fields))),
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
