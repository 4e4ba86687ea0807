import { asInt, asObject, asText, JsonError, type JsonObject, type JsonValue, Real } from "../../utils/exact_json.ts";

const numberAt = (json: JsonObject | null, ...path: string[]): number => {
  const last = path.pop()!;
  const at = path.reduce<JsonObject | null>((object, key) => object?.object(key, null) ?? null, json);
  return at?.int(last, 0) ?? 0;
};

/** Lifetime counters of another player; 0 where the reply has none. */
export class PersonalStats {
  xanax = 0;
  ecstasy = 0;
  lsd = 0;
  statEnhancers = 0;
  energyDrinks = 0;
  energyRefills = 0;
  networth = 0;
  criminalOffenses = 0;

  static fromJson(json: JsonObject): PersonalStats {
    const stats = new PersonalStats();
    stats.xanax = numberAt(json, "drugs", "xanax");
    stats.ecstasy = numberAt(json, "drugs", "ecstasy");
    stats.lsd = numberAt(json, "drugs", "lsd");
    stats.statEnhancers = numberAt(json, "items", "used", "stat_enhancers");
    stats.energyDrinks = numberAt(json, "items", "used", "energy_drinks");
    stats.energyRefills = numberAt(json, "other", "refills", "energy");
    stats.networth = numberAt(json, "networth", "total");
    stats.criminalOffenses = numberAt(json, "crimes", "offenses", "total");
    return stats;
  }
}

export interface BazaarItem {
  quantity: number;
  marketPrice: number;
  uid: number | null;
}

function bazaarItem(json: JsonObject): BazaarItem {
  // Not kept, but a listing with nonsense in them is no listing.
  json.int("ID", null);
  json.int("price", null);
  json.text("name", null);
  json.text("type", null);
  return { quantity: json.int("quantity", 0), marketPrice: json.int("market_price", 0), uid: json.int("UID", null) };
}

/** An integer above 0, also from a text; else null. */
export function parsePositiveInt(value: JsonValue | undefined): number | null {
  const number = typeof value === "string" && /^\s*\+?\d+\s*$/.test(value) ? Number(value) : asInt(value);
  return number !== undefined && number > 0 ? number : null;
}

/** The value's text form; empty for none. */
export const parseString = (value: JsonValue | undefined): string =>
  value === undefined || value === null ? "" : value instanceof Real ? String(value.value) : String(value);

/** Another player's profile in one form, whichever reply it came from. */
export interface OtherProfileKuvo {
  playerId: number;
  name: string;
  level: number;
  rank: string;
  gender: string;
  age: number;
  awards: number;
  factionId: number | null;
  factionName: string | null;
  factionPosition: string | null;
  companyId: number | null;
  lifeCurrent: number | null;
  lifeMaximum: number | null;
  statusDescription: string | null;
  statusState: string | null;
  statusColor: string | null;
  statusUntil: number | null;
  spouseId: number | null;
  lastActionStatus: string | null;
  lastActionRelative: string | null;
  hasBounty: boolean;
  bountyText: string | null;
  personalStats: PersonalStats | null;
  bazaar: BazaarItem[] | null;
}

const isSame = (id: number | null, own: number) => id !== null && id >= 1 && id === own;
export const isInMyFaction = (profile: OtherProfileKuvo, factionId: number) => isSame(profile.factionId, factionId);
export const isMySpouse = (profile: OtherProfileKuvo, playerId: number) => isSame(profile.spouseId, playerId);

const extras = (json: JsonObject) => {
  const stats = json.object("personalstats", null);
  return {
    personalStats: stats && PersonalStats.fromJson(stats),
    bazaar: json.objects("bazaar", null)?.map(bazaarItem) ?? null,
  };
};

function fromV1(json: JsonObject): OtherProfileKuvo {
  const block = (key: string) => json.object(key, null);
  const faction = block("faction");
  const life = block("life");
  const status = block("status");
  const lastAction = block("last_action");
  const bounty = block("basicicons")?.text("icon13", null) ?? null;
  // Other replies of this version name these ids in full.
  const idOf = (at: JsonObject | null, full: string) => parsePositiveInt(at?.get("id") ?? at?.get(full));
  return {
    playerId: parsePositiveInt(json.get("player_id")) ?? 0,
    name: parseString(json.get("name")),
    level: parsePositiveInt(json.get("level")) ?? 1,
    rank: parseString(json.get("rank")),
    gender: parseString(json.get("gender")),
    age: parsePositiveInt(json.get("age")) ?? 0,
    awards: parsePositiveInt(json.get("awards")) ?? 0,
    factionId: idOf(faction, "faction_id"),
    factionName: faction?.text("name", null) ?? faction?.text("faction_name", null) ?? null,
    factionPosition: faction?.text("position", null) ?? null,
    companyId: idOf(block("job"), "company_id"),
    lifeCurrent: parsePositiveInt(life?.get("current")),
    lifeMaximum: parsePositiveInt(life?.get("maximum")),
    statusDescription: status?.text("description", null) ?? null,
    statusState: status?.text("state", null) ?? null,
    statusColor: status?.text("color", null) ?? null,
    statusUntil: parsePositiveInt(status?.get("until")),
    spouseId: parsePositiveInt(block("married")?.get("spouse_id")),
    lastActionStatus: lastAction?.text("status", null) ?? null,
    lastActionRelative: lastAction?.text("relative", null) ?? null,
    hasBounty: bounty !== null,
    bountyText: bounty,
    ...extras(json),
  };
}

function rankOf(profile: JsonObject): string {
  const rank = profile.get("rank") ?? "";
  const title = profile.get("title");
  if (asText(rank) === undefined) throw new JsonError(`${profile.path("rank")}: not a text`);
  return rank === "" || title === undefined || title === null ? (rank as string) : `${rank} ${parseString(title)}`;
}

function fromV2(json: JsonObject): OtherProfileKuvo {
  const profile = json.object("profile");
  const life = profile.object("life", null);
  const status = profile.object("status", null);
  const lastAction = profile.object("last_action", null);
  const faction = asObject(json.get("faction"));
  const job = asObject(json.get("job"));
  const icon = json.list("icons", []).find((one) => asObject(one)?.get("id") === 13);
  const bounty = asObject(icon)?.text("description", null) ?? null;
  return {
    playerId: parsePositiveInt(profile.get("id")) ?? 0,
    name: parseString(profile.get("name")),
    level: parsePositiveInt(profile.get("level")) ?? 1,
    rank: rankOf(profile),
    gender: parseString(profile.get("gender")),
    age: parsePositiveInt(profile.get("age")) ?? 0,
    awards: parsePositiveInt(profile.get("awards")) ?? 0,
    factionId: parsePositiveInt(faction?.get("id")),
    factionName: faction?.text("name", null) ?? null,
    factionPosition: faction?.text("position", null) ?? null,
    companyId: parsePositiveInt(job?.get("id")),
    lifeCurrent: parsePositiveInt(life?.get("current")),
    lifeMaximum: parsePositiveInt(life?.get("maximum")),
    statusDescription: parseString(status?.get("description")),
    statusState: parseString(status?.get("state")),
    statusColor: parseString(status?.get("color")),
    statusUntil: parsePositiveInt(status?.get("until")),
    spouseId: parsePositiveInt(profile.object("spouse", null)?.get("id")),
    lastActionStatus: parseString(lastAction?.get("status")),
    lastActionRelative: lastAction?.text("relative", null) ?? null,
    hasBounty: bounty !== null,
    bountyText: bounty,
    ...extras(json),
  };
}

export const OtherProfileAdapter = {
  fromJson: (json: JsonObject): OtherProfileKuvo => (json.has("profile") ? fromV2(json) : fromV1(json)),
};
