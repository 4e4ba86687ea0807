import { asList, asText, JsonError, JsonObject, type JsonValue, writeJson } from "../../utils/exact_json.ts";
import { guard, guarded } from "../guarded.ts";
import {
  anyList,
  asIs,
  bool,
  type Field,
  int,
  type Kind,
  listOf,
  maybe,
  needed,
  or,
  type RecordKind,
  type RecordOf,
  real,
  record,
  text,
} from "../record.ts";
import { BattleStats, effectiveStats } from "./battle_stats.ts";
import { Metadata, PropertyV2 } from "./user_v2_selections/property_v2_model.ts";

/** 0 when the reply has none; null only in a block that can't be read at all. */
const amount: Field<number | null> = { ...or<number | null>(int, 0), empty: () => null };

const bankFields = record({ amount: or(int, 0), until: or(int, 0) });
export type CityBankV2 = RecordOf<typeof bankFields>;

/** The investment in the city bank; `until` is its end in Unix seconds. */
export const CityBankV2 = {
  ...guarded("CityBankV2", bankFields),
  /** The older reply tells the seconds left, and those stand in `until` then. */
  legacy: (bank: JsonObject): CityBankV2 => ({ amount: bank.int("amount", 0), until: bank.int("time_left", 0) }),
};

const FactionMoney = guarded("FactionMoney", record({ money: or(int, 0), points: or(int, 0) }));

const moneyFields = record({
  points: amount,
  wallet: amount,
  company: amount,
  vault: amount,
  cayman_bank: amount,
  city_bank: maybe(CityBankV2),
  faction: maybe(FactionMoney),
  daily_networth: amount,
});
export type Money = RecordOf<typeof moneyFields>;

export const Money = guarded("Money", {
  ...moneyFields,
  fromJson(reply) {
    if (reply.has("money")) {
      const money = moneyFields.fromJson(reply.object("money"));
      return { ...money, cityBank: money.cityBank ?? bankFields.empty() };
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

const CityBank = guarded("CityBank", record({ amount: maybe(int), time_left: maybe(int) }));

const workFields = record({ manual_labor: amount, intelligence: amount, endurance: amount });
export type WorkStats = RecordOf<typeof workFields>;

export const WorkStats = {
  ...guarded("WorkStats", {
    ...workFields,
    fromJson: (reply) => workFields.fromJson(reply.object("workstats", reply)),
  }),
  total: ({ manualLabor, intelligence, endurance }: WorkStats) =>
    (manualLabor ?? 0) + (intelligence ?? 0) + (endurance ?? 0),
};

const Jobs = guarded(
  "Jobs",
  record({
    army: maybe(int),
    medical: maybe(int),
    casino: maybe(int),
    education: maybe(int),
    law: maybe(int),
    grocer: maybe(int),
  }),
);

const CompanyInfo = guarded("CompanyInfo", record({ id: needed(int), name: needed(text) }), () => ({
  id: 0,
  name: "",
}));

const companyFields = record({ company: needed(CompanyInfo), points: or(int, 0) });
export type CompanyJobpoints = RecordOf<typeof companyFields>;

const CompanyJobpoints = {
  ...guarded("CompanyJobpoints", companyFields, () => ({ company: { id: 0, name: "" }, points: 0 })),
  legacy: (id: number, name: string, points: number): CompanyJobpoints => ({ company: { id, name }, points }),
};

/** A list, or in older replies an object keyed by company id; anything else counts as missing. */
const companies: Field<CompanyJobpoints[] | null> = {
  read(json, key) {
    const value = json.get(key);
    if (asList(value)) return or(listOf(CompanyJobpoints), []).read(json, key);
    if (!(value instanceof JsonObject)) return null;
    return [...value.entries.keys()].map((id) => {
      if (!/^[+-]?\d+$/.test(id)) throw new JsonError(`${value.path()}: a key is no company id`);
      const company = value.object(id);
      return CompanyJobpoints.legacy(Number(id), company.text("name", ""), company.int("jobpoints", 0));
    });
  },
  write: (value) => (value ?? []).map(CompanyJobpoints.toJson),
  empty: () => null,
};

const jobpointsFields = record({ jobs: maybe(Jobs), companies });
export type Jobpoints = RecordOf<typeof jobpointsFields>;

export const Jobpoints = guarded("jobpoints", {
  ...jobpointsFields,
  fromJson: (reply) =>
    reply.has("jobpoints") ? jobpointsFields.fromJson(reply.object("jobpoints")) : jobpointsFields.empty(),
});

const skillNames = {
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

const Skill = guarded("Skill", record({ slug: or(text, ""), name: or(text, ""), level: or(real, 0) }));
export type Skill = RecordOf<typeof Skill>;

/** The older reply has the level of each skill at its top, as a text or a number. */
function olderSkill(slug: string, name: string, value: JsonValue | undefined): Skill[] {
  if (value === undefined || value === null) return [];
  const level = Number(asText(value) ?? writeJson(value));
  return [{ slug, name, level: Number.isFinite(level) ? level : 0 }];
}

const skills: Field<Skill[] | null> = {
  read: (reply, key) =>
    guard<Skill[] | null>(
      "Skills",
      () =>
        asList(reply.get(key))
          ? or(listOf(Skill), []).read(reply, key)
          : Object.entries(skillNames).flatMap(([slug, name]) => olderSkill(slug, name, reply.get(slug))),
      () => null,
    ),
  write: (value) => (value ?? []).map(Skill.toJson),
  empty: () => null,
};

const CurrentEducation = record({ id: or(int, 0), until: or(int, 0) });

/** The ids of completed courses, and the one in progress with its end in Unix seconds. */
export const EducationV2 = guarded(
  "EducationV2",
  record({ complete: or(listOf(int), () => []), current: maybe(CurrentEducation) }),
);
export type EducationV2 = RecordOf<typeof EducationV2>;

export const Bazaar = guarded(
  "Bazaar",
  record({
    ID: maybe(int),
    name: maybe(text),
    type: maybe(text),
    quantity: maybe(int),
    price: maybe(int),
    market_price: maybe(int),
    UID: maybe(int),
  }),
);
export type Bazaar = RecordOf<typeof Bazaar>;

const Item = guarded(
  "Item",
  record({
    id: maybe(int),
    name: maybe(text),
    type: maybe(text),
    uid: asIs,
    stats: asIs,
    rarity: asIs,
    bonuses: or(anyList, () => []),
  }),
);

export const Itemmarket = guarded(
  "Itemmarket",
  record({
    id: maybe(int),
    price: maybe(int),
    average_price: maybe(int),
    amount: maybe(int),
    is_anonymous: maybe(bool),
    available: maybe(int),
    item: maybe(Item),
  }),
);
export type Itemmarket = RecordOf<typeof Itemmarket>;

/** Reads the whole reply: the block finds out by itself in which form it came. */
const fromReply = <T>(kind: Pick<RecordKind<T>, "fromJson" | "toJson" | "empty">): Field<T> => ({
  read: (reply) => kind.fromJson(reply),
  write: kind.toJson,
  empty: kind.empty,
});

const listed = <T>(kind: Kind<T>) => or(listOf(kind), () => []);

const fields = record({
  education: or(EducationV2, EducationV2.empty),
  properties: {
    ...listed(PropertyV2),
    read: (json: JsonObject, key: string) => (asList(json.get(key)) ? listed(PropertyV2).read(json, key) : []),
  },
  workstats: fromReply(WorkStats),
  battlestats: fromReply(BattleStats),
  jobpoints: fromReply(Jobpoints),
  money: fromReply(Money),
  skills,
  player_id: maybe(int),
  city_bank: maybe(CityBank),
  strength_info: listed(text),
  defense_info: listed(text),
  speed_info: listed(text),
  dexterity_info: listed(text),
  bazaar: listed(Bazaar),
  itemmarket: listed(Itemmarket),
  _metadata: maybe(Metadata),
});

/**
 * Money, education, stats, job points, skills, properties and listings of the player. Each may come in a block of its
 * own or, older, spread over the top of the reply; it is always written as a block.
 */
export type OwnProfileMisc = RecordOf<typeof fields> & ReturnType<typeof effectiveStats>;

export const OwnProfileMisc = {
  toJson: fields.toJson,
  fromJson(reply: JsonObject): OwnProfileMisc {
    const misc = fields.fromJson(reply);
    return { ...misc, ...effectiveStats(misc.battlestats) };
  },
};
