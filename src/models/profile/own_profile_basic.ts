import { type JsonObject, readJsonObject, textOrUndefined, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import {
  anyJsonOrNull,
  bool,
  type Field,
  int,
  makeFieldsIgnoreInvalidValues,
  nullable,
  type RecordOf,
  record,
  recordOrEmptyIfList,
  text,
  withDefault,
} from "../record.ts";
import {
  Faction,
  firstProfileFields,
  Job,
  LastAction,
  Married,
  middleProfileFields,
  PersonalBars,
  States,
  Status,
} from "./shared_blocks.ts";

/** The texts of some of the user's status icons; null for icons that the user doesn't have. */
const BasicIcons = record(
  makeFieldsIgnoreInvalidValues({
    icon6: nullable(text),
    icon4: nullable(text),
    icon8: nullable(text),
    icon27: nullable(text),
    icon81: nullable(text),
  }),
);

/** A list of texts, or null. Elements that aren't texts are left out. */
const nullableTextListField: Field<string[] | null> = {
  readField(json, key) {
    const list = json.get(key);
    return Array.isArray(list) ? list.flatMap((one) => textOrUndefined(one) ?? []) : null;
  },
  convertFieldToJson: (value) => value,
  createValueForEmptyRecord: () => null,
};

const profileRecord = record({
  userApiKey: withDefault(text, ""),
  userApiKeyValid: withDefault(bool, false),
  ...makeFieldsIgnoreInvalidValues({
    ...firstProfileFields,
    signup: nullable(text),
    ...middleProfileFields,
    competition: anyJsonOrNull,
    strength: nullable(int),
    speed: nullable(int),
    dexterity: nullable(int),
    defense: nullable(int),
    total: nullable(int),
    strength_modifier: nullable(int),
    defense_modifier: nullable(int),
    speed_modifier: nullable(int),
    dexterity_modifier: nullable(int),
  }),
  status: nullable(Status),
  job: nullable(record(makeFieldsIgnoreInvalidValues(Job.fields))),
  faction: nullable(record(makeFieldsIgnoreInvalidValues(Faction.fields))),
  married: nullable(record(makeFieldsIgnoreInvalidValues(Married.fields))),
  basicicons: nullable(recordOrEmptyIfList(BasicIcons, BasicIcons.createEmptyRecord)),
  states: nullable(record(makeFieldsIgnoreInvalidValues(States.fields))),
  last_action: nullable(record(makeFieldsIgnoreInvalidValues(LastAction.fields))),
  strength_info: nullableTextListField,
  defense_info: nullableTextListField,
  speed_info: nullableTextListField,
  dexterity_info: nullableTextListField,
  happy: nullable(PersonalBars),
  life: nullable(PersonalBars),
  energy: nullable(PersonalBars),
  nerve: nullable(PersonalBars),
});

/** The user's API key and whether the game accepts it, with their profile, battle stats and bars. */
export type OwnProfileBasic = RecordOf<typeof profileRecord>;

export const OwnProfileBasic = {
  ...profileRecord,
  /** Reads the profile. Invalid data gives an empty profile without a `playerId` instead of an error. */
  fromJson(json: JsonObject): OwnProfileBasic {
    try {
      return profileRecord.fromJson(json);
    } catch (error) {
      log(`The own profile can't be read: ${errorText(error)}`);
      return profileRecord.createEmptyRecord();
    }
  },
};

/** Reads a stored profile. Throws if the text isn't a JSON object. */
export const ownProfileBasicFromJson = (json: string) => OwnProfileBasic.fromJson(readJsonObject(json));
export const ownProfileBasicToJson = (profile: OwnProfileBasic) => writeJson(OwnProfileBasic.toJson(profile));
