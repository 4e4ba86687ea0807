import { JsonError, JsonObject, type JsonValue, type Writable } from "../../utils/exact_json.ts";
import { guard, guarded } from "../guarded.ts";
import { asIs, bool, int, type Kind, listOf, maybe, needed, or, type RecordOf, real, record, text } from "../record.ts";
import { BattleStats } from "./battle_stats.ts";
import { Metadata, PropertyV2 } from "./user_v2_selections/property_v2_model.ts";

/** The city bank's investment; `until` is its end in Unix seconds, or the seconds left from the older reply. */
export const CityBankV2 = guarded("CityBankV2", record({ amount: or(int, 0), until: or(int, 0) }));
export type CityBankV2 = RecordOf<typeof CityBankV2>;

const FactionMoney = guarded("FactionMoney", record({ money: or(int, 0), points: or(int, 0) }));

const moneyFields = record({
  points: maybe(int),
  wallet: maybe(int),
  company: maybe(int),
  vault: maybe(int),
  cayman_bank: maybe(int),
  city_bank: maybe(CityBankV2),
  faction: maybe(FactionMoney),
  daily_networth: maybe(int),
});
export type Money = RecordOf<typeof moneyFields>;

export const Money = {
  ...moneyFields,
  fromJson(json: JsonObject): Money {
    const read = (): Money => {
      const nested = json.object("money", null);
      const bank = (nested ?? json).object("city_bank", new JsonObject());
      const at = nested ?? json;
      return {
        points: at.int("points", 0),
        wallet: at.int(nested ? "wallet" : "money_onhand", 0),
        company: at.int(nested ? "company" : "company_funds", 0),
        vault: at.int(nested ? "vault" : "vault_amount", 0),
        caymanBank: at.int("cayman_bank", 0),
        cityBank: nested
          ? CityBankV2.fromJson(bank)
          : { amount: bank.int("amount", 0), until: bank.int("time_left", 0) },
        faction: nested ? maybe(FactionMoney).read(nested, "faction") : null,
        dailyNetworth: at.int("daily_networth", 0),
      };
    };
    return guard("Money", read, moneyFields.empty);
  },
};

const CityBank = guarded("CityBank", record({ amount: maybe(int), time_left: maybe(int) }));

const workFields = record({ manual_labor: maybe(int), intelligence: maybe(int), endurance: maybe(int) });
export type WorkStats = RecordOf<typeof workFields>;

export const WorkStats = {
  ...workFields,
  fromJson(json: JsonObject): WorkStats {
    const read = () => {
      const { manualLabor, intelligence, endurance } = workFields.fromJson(json.object("workstats", null) ?? json);
      return { manualLabor: manualLabor ?? 0, intelligence: intelligence ?? 0, endurance: endurance ?? 0 };
    };
    return guard<WorkStats>("WorkStats", read, workFields.empty);
  },
};

export const totalWorkStats = ({ manualLabor, intelligence, endurance }: WorkStats) =>
  (manualLabor ?? 0) + (intelligence ?? 0) + (endurance ?? 0);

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
const CompanyJobpoints = guarded(
  "CompanyJobpoints",
  record({ company: needed(CompanyInfo), points: or(int, 0) }),
  () => ({ company: { id: 0, name: "" }, points: 0 }),
);
export type CompanyJobpoints = RecordOf<typeof CompanyJobpoints>;

export interface Jobpoints {
  jobs: RecordOf<typeof Jobs> | null;
  companies: CompanyJobpoints[] | null;
}

/** Older replies key the points by company id. */
function companiesOf(value: JsonValue | undefined): CompanyJobpoints[] | null {
  if (Array.isArray(value)) return listOf(CompanyJobpoints).read(value) ?? wrong("companies");
  if (!(value instanceof JsonObject)) return null;
  return [...value].map(([key, member]) => {
    if (!/^\s*[+-]?\d+\s*$/.test(key) || !(member instanceof JsonObject)) return wrong("companies");
    return { company: { id: Number(key), name: member.text("name", "") }, points: member.int("jobpoints", 0) };
  });
}

function wrong(where: string): never {
  throw new JsonError(`${where}: not as expected`);
}

export const Jobpoints = {
  fromJson(json: JsonObject): Jobpoints {
    const read = (): Jobpoints => {
      const points = json.object("jobpoints", null);
      if (!points) return { jobs: null, companies: null };
      return { jobs: maybe(Jobs).read(points, "jobs"), companies: companiesOf(points.get("companies")) };
    };
    return guard("jobpoints", read, () => ({ jobs: null, companies: null }));
  },
  toJson: ({ jobs, companies }: Jobpoints) =>
    new Map<string, Writable>([
      ["jobs", jobs && Jobs.toJson(jobs)],
      ["companies", (companies ?? []).map(CompanyJobpoints.toJson)],
    ]),
};

export const skillNames = {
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
} as const;

const Skill = guarded("Skill", record({ slug: or(text, ""), name: or(text, ""), level: or(real, 0) }));
export type Skill = RecordOf<typeof Skill>;

function skillsOf(json: JsonObject): Skill[] | null {
  const read = () => {
    const list = json.get("skills");
    if (Array.isArray(list)) return listOf(Skill).read(list) ?? wrong("skills");
    return Object.entries(skillNames).flatMap(([slug, name]) => {
      const value = json.get(slug);
      if (value === undefined || value === null) return [];
      const level = typeof value === "string" && value.trim() !== "" ? Number(value) : real.read(value);
      return [{ slug, name, level: level === undefined || Number.isNaN(level) ? 0 : level }];
    });
  };
  return guard<Skill[] | null>("Skills", read, () => null);
}

export const EducationV2 = guarded(
  "EducationV2",
  record({
    complete: or(listOf(int), () => []),
    current: maybe(record({ id: or(int, 0), until: or(int, 0) })),
  }),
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

const anything: Kind<JsonValue> = { kind: "a value", read: (value) => value, write: (value) => value };
const anyList: Kind<JsonValue[]> = {
  kind: "a list",
  read: (value) => (Array.isArray(value) ? value : undefined),
  write: (value) => value.map(anything.write),
};

const ListedItem = guarded(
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
    item: maybe(ListedItem),
  }),
);
export type Itemmarket = RecordOf<typeof Itemmarket>;

const infos = ["strength_info", "defense_info", "speed_info", "dexterity_info"] as const;

/**
 * Money, education, stats, job points, skills, properties and listings of the player. Each selection may come in the
 * newer or the older form of the reply; it is always written in the newer one.
 */
export class OwnProfileMisc {
  education!: EducationV2;
  properties!: PropertyV2[];
  workstats!: WorkStats;
  battlestats!: BattleStats;
  jobpoints!: Jobpoints;
  money!: Money;
  skills!: Skill[] | null;
  playerId!: number | null;
  cityBank!: RecordOf<typeof CityBank> | null;
  /** The older reply's texts on what changes each battle stat. */
  infos!: Record<(typeof infos)[number], string[]>;
  bazaar!: Bazaar[];
  itemmarket!: Itemmarket[];
  metadata!: Metadata | null;

  static fromJson(json: JsonObject): OwnProfileMisc {
    const misc = new OwnProfileMisc();
    misc.education = EducationV2.fromJson(json.object("education", new JsonObject()));
    const properties = json.get("properties");
    misc.properties = Array.isArray(properties) ? json.objects("properties").map(PropertyV2.fromJson) : [];
    misc.workstats = WorkStats.fromJson(json);
    misc.battlestats = BattleStats.fromJson(json);
    misc.jobpoints = Jobpoints.fromJson(json);
    misc.money = Money.fromJson(json);
    misc.skills = skillsOf(json);
    misc.playerId = json.int("player_id", null);
    misc.cityBank = maybe(CityBank).read(json, "city_bank");
    misc.infos = Object.fromEntries(infos.map((key) => [key, json.texts(key, [])])) as OwnProfileMisc["infos"];
    misc.bazaar = json.objects("bazaar", []).map(Bazaar.fromJson);
    misc.itemmarket = json.objects("itemmarket", []).map(Itemmarket.fromJson);
    misc.metadata = maybe(Metadata).read(json, "_metadata");
    return misc;
  }

  toJson(): Map<string, Writable> {
    return new Map<string, Writable>([
      ["education", EducationV2.toJson(this.education)],
      ["properties", this.properties.map(PropertyV2.toJson)],
      ["workstats", WorkStats.toJson(this.workstats)],
      ["battlestats", this.battlestats],
      ["jobpoints", Jobpoints.toJson(this.jobpoints)],
      ["money", Money.toJson(this.money)],
      ["skills", (this.skills ?? []).map(Skill.toJson)],
      ["player_id", this.playerId],
      ["city_bank", this.cityBank && CityBank.toJson(this.cityBank)],
      ...infos.map((key) => [key, this.infos[key]] as [string, Writable]),
      ["bazaar", this.bazaar.map(Bazaar.toJson)],
      ["itemmarket", this.itemmarket.map(Itemmarket.toJson)],
      ["_metadata", this.metadata && Metadata.toJson(this.metadata)],
    ]);
  }
}
