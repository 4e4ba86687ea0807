import {
  JsonError,
  JsonObject,
  type JsonValue,
  listOrUndefined,
  textOrUndefined,
  writeJson,
} from "../../utils/exact_json.ts";
import {
  anyJsonOrNull,
  anyList,
  bool,
  type Field,
  int,
  listOf,
  nullable,
  type RecordOf,
  type RecordType,
  real,
  record,
  required,
  text,
  type ValueType,
  withDefault,
} from "../record.ts";
import { readOrFallback, recordWithFallback } from "../with_fallback.ts";
import { BattleStats, getEffectiveStatsAndModifiers } from "./battle_stats.ts";
import { Metadata, PropertyV2 } from "./user_v2_selections/property_v2_model.ts";

/** An amount that is read as 0 if missing. It is null only if the whole record that contains it is unreadable. */
const amountFieldNullInEmptyRecord: Field<number | null> = {
  ...withDefault<number | null>(int, 0),
  createValueForEmptyRecord: () => null,
};

const cityBankRecord = record({ amount: withDefault(int, 0), until: withDefault(int, 0) });
export type CityBankV2 = RecordOf<typeof cityBankRecord>;

/** The user's investment in the city bank. `until` is when it ends, in epoch seconds. */
export const CityBankV2 = {
  ...recordWithFallback("CityBankV2", cityBankRecord),
  /** Reads the old format, which has no end time. `until` then holds the remaining seconds instead. */
  legacy: (bankValue: JsonObject): CityBankV2 => ({
    amount: bankValue.int("amount", 0),
    until: bankValue.int("time_left", 0),
  }),
};

const FactionMoney = recordWithFallback(
  "FactionMoney",
  record({ money: withDefault(int, 0), points: withDefault(int, 0) }),
);

const moneyRecord = record({
  points: amountFieldNullInEmptyRecord,
  wallet: amountFieldNullInEmptyRecord,
  company: amountFieldNullInEmptyRecord,
  vault: amountFieldNullInEmptyRecord,
  cayman_bank: amountFieldNullInEmptyRecord,
  city_bank: nullable(CityBankV2),
  faction: nullable(FactionMoney),
  daily_networth: amountFieldNullInEmptyRecord,
});
export type Money = RecordOf<typeof moneyRecord>;

export const Money = recordWithFallback("Money", {
  ...moneyRecord,
  fromJson(reply) {
    if (reply.hasValue("money")) {
      const money = moneyRecord.fromJson(reply.object("money"));
      return { ...money, cityBank: money.cityBank ?? cityBankRecord.createEmptyRecord() };
    }
    return {
      points: reply.int("points", 0),
      wallet: reply.int("money_onhand", 0),
      company: reply.int("company_funds", 0),
      vault: reply.int("vault_amount", 0),
      caymanBank: reply.int("cayman_bank", 0),
      cityBank: CityBankV2.legacy(reply.object("city_bank", new JsonObject())),
      faction: null,
      dailyNetworth: reply.int("daily_networth", 0),
    };
  },
});

/** The user's investment in the city bank, as in the old response format: with the remaining seconds. */
const CityBank = recordWithFallback("CityBank", record({ amount: nullable(int), time_left: nullable(int) }));

const workStatsRecord = record({
  manual_labor: amountFieldNullInEmptyRecord,
  intelligence: amountFieldNullInEmptyRecord,
  endurance: amountFieldNullInEmptyRecord,
});
export type WorkStats = RecordOf<typeof workStatsRecord>;

export const WorkStats = {
  ...recordWithFallback("WorkStats", {
    ...workStatsRecord,
    fromJson: (reply) => workStatsRecord.fromJson(reply.object("workstats", reply)),
  }),
  total: ({ manualLabor, intelligence, endurance }: WorkStats) =>
    (manualLabor ?? 0) + (intelligence ?? 0) + (endurance ?? 0),
};

/** The user's job points from the jobs that the game offers, not from companies of players. */
const Jobs = recordWithFallback(
  "Jobs",
  record({
    army: nullable(int),
    medical: nullable(int),
    casino: nullable(int),
    education: nullable(int),
    law: nullable(int),
    grocer: nullable(int),
  }),
);

const CompanyInfo = recordWithFallback("CompanyInfo", record({ id: required(int), name: required(text) }), () => ({
  id: 0,
  name: "",
}));

const companyJobpointsRecord = record({ company: required(CompanyInfo), points: withDefault(int, 0) });
export type CompanyJobpoints = RecordOf<typeof companyJobpointsRecord>;

const CompanyJobpoints = {
  ...recordWithFallback("CompanyJobpoints", companyJobpointsRecord, () => ({
    company: { id: 0, name: "" },
    points: 0,
  })),
  legacy: (id: number, name: string, points: number): CompanyJobpoints => ({ company: { id, name }, points }),
};

/** The user's job points by company. The new format has a list, the old format an object with company ids as keys. */
const nullableJobpointsPerCompanyField: Field<CompanyJobpoints[] | null> = {
  readField(json, key) {
    const value = json.get(key);
    if (listOrUndefined(value)) return withDefault(listOf(CompanyJobpoints), []).readField(json, key);
    if (!(value instanceof JsonObject)) return null;
    return [...value.entries.keys()].map((id) => {
      if (!/^[+-]?\d+$/.test(id)) throw new JsonError(`${value.getPathForErrors()}: a key is no company id`);
      const company = value.object(id);
      return CompanyJobpoints.legacy(Number(id), company.text("name", ""), company.int("jobpoints", 0));
    });
  },
  convertFieldToJson: (value) => (value ?? []).map(CompanyJobpoints.toJson),
  createValueForEmptyRecord: () => null,
};

const jobpointsRecord = record({ jobs: nullable(Jobs), companies: nullableJobpointsPerCompanyField });
export type Jobpoints = RecordOf<typeof jobpointsRecord>;

export const Jobpoints = recordWithFallback("jobpoints", {
  ...jobpointsRecord,
  fromJson: (reply) =>
    reply.hasValue("jobpoints")
      ? jobpointsRecord.fromJson(reply.object("jobpoints"))
      : jobpointsRecord.createEmptyRecord(),
});

const skillNamesBySlug = {
  forgery: "Forgery",
  search_for_cash: "Search for Cash",
  bootlegging: "Bootlegging",
  card_skimming: "Card Skimming",
  reviving: "Reviving",
  graffiti: "Graffiti",
  hunting: "Hunting",
  burglary: "Burglary",
  shoplifting: "Shoplifting",
  cracking: "Cracking",
  scamming: "Scamming",
  pickpocketing: "Pickpocketing",
  racing: "Racing",
  hustling: "Hustling",
  disposal: "Disposal",
  arson: "Arson",
};

const Skill = recordWithFallback(
  "Skill",
  record({ slug: withDefault(text, ""), name: withDefault(text, ""), level: withDefault(real, 0) }),
);
export type Skill = RecordOf<typeof Skill>;

/** Reads a skill's level in the old format, a text or number. Returns an empty list if the user lacks the skill. */
function readOldFormatSkillOrEmptyList(slug: string, name: string, value: JsonValue | undefined): Skill[] {
  if (value === undefined || value === null) return [];
  const level = Number(textOrUndefined(value) ?? writeJson(value));
  return [{ slug, name, level: Number.isFinite(level) ? level : 0 }];
}

const nullableSkillsField: Field<Skill[] | null> = {
  readField: (reply, key) =>
    readOrFallback<Skill[] | null>(
      "Skills",
      () =>
        listOrUndefined(reply.get(key))
          ? withDefault(listOf(Skill), []).readField(reply, key)
          : Object.entries(skillNamesBySlug).flatMap(([slug, name]) =>
              readOldFormatSkillOrEmptyList(slug, name, reply.get(slug)),
            ),
      () => null,
    ),
  convertFieldToJson: (value) => (value ?? []).map(Skill.toJson),
  createValueForEmptyRecord: () => null,
};

const CurrentEducation = record({ id: withDefault(int, 0), until: withDefault(int, 0) });

/** Ids of the courses that the user has completed, and the current course with its end in epoch seconds. */
export const EducationV2 = recordWithFallback(
  "EducationV2",
  record({ complete: withDefault(listOf(int), () => []), current: nullable(CurrentEducation) }),
);
export type EducationV2 = RecordOf<typeof EducationV2>;

/** One item that the user sells in their bazaar. */
export const Bazaar = recordWithFallback(
  "Bazaar",
  record({
    ID: nullable(int),
    name: nullable(text),
    type: nullable(text),
    quantity: nullable(int),
    price: nullable(int),
    market_price: nullable(int),
    UID: nullable(int),
  }),
);
export type Bazaar = RecordOf<typeof Bazaar>;

const Item = recordWithFallback(
  "Item",
  record({
    id: nullable(int),
    name: nullable(text),
    type: nullable(text),
    uid: anyJsonOrNull,
    stats: anyJsonOrNull,
    rarity: anyJsonOrNull,
    bonuses: withDefault(anyList, () => []),
  }),
);

/** One of the user's listings on the item market. */
export const Itemmarket = recordWithFallback(
  "Itemmarket",
  record({
    id: nullable(int),
    price: nullable(int),
    average_price: nullable(int),
    amount: nullable(int),
    is_anonymous: nullable(bool),
    available: nullable(int),
    item: nullable(Item),
  }),
);
export type Itemmarket = RecordOf<typeof Itemmarket>;

/** A record's field that is read from the whole response, because the old format has its values at the top level. */
const createFieldReadingWholeResponse = <T>(
  valueType: Pick<RecordType<T>, "fromJson" | "toJson" | "createEmptyRecord">,
): Field<T> => ({
  readField: (reply) => valueType.fromJson(reply),
  convertFieldToJson: valueType.toJson,
  createValueForEmptyRecord: valueType.createEmptyRecord,
});

const createListField = <T>(valueType: ValueType<T>) => withDefault(listOf(valueType), () => []);

const miscProfileRecord = record({
  education: withDefault(EducationV2, EducationV2.createEmptyRecord),
  properties: {
    ...createListField(PropertyV2),
    readField: (json: JsonObject, key: string) =>
      listOrUndefined(json.get(key)) ? createListField(PropertyV2).readField(json, key) : [],
  },
  workstats: createFieldReadingWholeResponse(WorkStats),
  battlestats: createFieldReadingWholeResponse(BattleStats),
  jobpoints: createFieldReadingWholeResponse(Jobpoints),
  money: createFieldReadingWholeResponse(Money),
  skills: nullableSkillsField,
  player_id: nullable(int),
  city_bank: nullable(CityBank),
  strength_info: createListField(text),
  defense_info: createListField(text),
  speed_info: createListField(text),
  dexterity_info: createListField(text),
  bazaar: createListField(Bazaar),
  itemmarket: createListField(Itemmarket),
  _metadata: nullable(Metadata),
});

/**
 * The user's money, education, stats, job points, skills, properties and listings. The old format spreads these values
 * over the top level of the response; they are always written in the new format.
 */
export type OwnProfileMisc = RecordOf<typeof miscProfileRecord> & ReturnType<typeof getEffectiveStatsAndModifiers>;

export const OwnProfileMisc = {
  toJson: miscProfileRecord.toJson,
  fromJson(reply: JsonObject): OwnProfileMisc {
    const misc = miscProfileRecord.fromJson(reply);
    return { ...misc, ...getEffectiveStatsAndModifiers(misc.battlestats) };
  },
};
