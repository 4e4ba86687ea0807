import { asInt, asList, asObject, type JsonObject, type JsonValue } from "../../utils/exact_json.ts";
import { asText } from "../record.ts";
import type { LastAction, Status } from "./shared_blocks.ts";

/** Lifetime counters of another player; 0 where the reply has none. */
export type PersonalStats = ReturnType<typeof PersonalStats.fromJson>;
export const PersonalStats = {
  fromJson(json: JsonObject) {
    const at = (...path: string[]): number => {
      const last = path.pop()!;
      const block = path.reduce<JsonObject | undefined>((up, key) => up?.object(key, undefined), json);
      return block?.int(last, 0) ?? 0;
    };
    return {
      xanax: at("drugs", "xanax"),
      ecstasy: at("drugs", "ecstasy"),
      lsd: at("drugs", "lsd"),
      statEnhancers: at("items", "used", "stat_enhancers"),
      energyDrinks: at("items", "used", "energy_drinks"),
      energyRefills: at("other", "refills", "energy"),
      networth: at("networth", "total"),
      criminalOffenses: at("crimes", "offenses", "total"),
    };
  },
};

export type BazaarItem = ReturnType<typeof BazaarItem.fromJson>;
export const BazaarItem = {
  fromJson(json: JsonObject) {
    // Not kept, but what has nonsense here is no listing.
    json.int("ID", null);
    json.int("price", null);
    json.text("name", null);
    json.text("type", null);
    return { quantity: json.int("quantity", 0), marketPrice: json.int("market_price", 0), uid: json.int("UID", null) };
  },
};

/** An integer above 0, also from a text; else null. */
function parsePositiveInt(value: JsonValue | undefined): number | null {
  const number = typeof value === "string" && /^\s*\+?\d+\s*$/.test(value) ? Number(value) : (asInt(value) ?? 0);
  return Number.isFinite(number) && number > 0 ? number : null;
}

/** The value's text form; empty for none. */
const parseString = (value: JsonValue | undefined): string =>
  value === undefined || value === null ? "" : asText.read(value)!;

const parseName = (value: JsonValue | undefined): string | null => (value == null ? null : parseString(value));

function fromV1(json: JsonObject) {
  // The game sends an empty list for a block without members, as for a player who shows no icon.
  const block = (key: string) => (asList(json.get(key))?.length === 0 ? undefined : json.object(key, undefined));
  const faction = block("faction");
  const job = block("job");
  const life = block("life");
  const status = block("status");
  const lastAction = block("last_action");
  const bountyText = block("basicicons")?.text("icon13", null) ?? null;
  return {
    playerId: parsePositiveInt(json.get("player_id")) ?? 0,
    name: parseString(json.get("name")),
    level: parsePositiveInt(json.get("level")) ?? 1,
    rank: parseString(json.get("rank")),
    gender: parseString(json.get("gender")),
    age: parsePositiveInt(json.get("age")) ?? 0,
    awards: parsePositiveInt(json.get("awards")) ?? 0,
    // Flat replies name these in full; the short names are those of the newer blocks, which may stand among them.
    factionId: parsePositiveInt(faction?.get("id") ?? faction?.get("faction_id")),
    factionName: parseName(faction?.get("name") ?? faction?.get("faction_name")),
    factionPosition: parseName(faction?.get("position")),
    companyId: parsePositiveInt(job?.get("id") ?? job?.get("company_id")),
    lifeCurrent: parsePositiveInt(life?.get("current")),
    lifeMaximum: parsePositiveInt(life?.get("maximum")),
    statusDescription: status?.text("description", null) ?? null,
    statusState: status?.text("state", null) ?? null,
    statusColor: status?.text("color", null) ?? null,
    statusUntil: parsePositiveInt(status?.get("until")),
    spouseId: parsePositiveInt(block("married")?.get("spouse_id")),
    lastActionStatus: lastAction?.text("status", null) ?? null,
    lastActionRelative: lastAction?.text("relative", null) ?? null,
    hasBounty: bountyText !== null,
    bountyText,
    ...extras(json),
  };
}

function fromV2(json: JsonObject): ReturnType<typeof fromV1> {
  const profile = json.object("profile");
  const life = profile.object("life", undefined);
  const status = profile.object("status", undefined);
  const lastAction = profile.object("last_action", undefined);
  // A player without them has something else in their place.
  const faction = asObject(json.get("faction"));
  const job = asObject(json.get("job"));
  const bounty = json.list("icons", []).find((icon) => asObject(icon)?.get("id") === 13);
  const bountyText = asObject(bounty)?.text("description", null) ?? null;
  return {
    playerId: parsePositiveInt(profile.get("id")) ?? 0,
    name: parseString(profile.get("name")),
    level: parsePositiveInt(profile.get("level")) ?? 1,
    rank:
      profile.has("rank") && profile.has("title")
        ? `${parseString(profile.get("rank"))} ${parseString(profile.get("title"))}`
        : profile.text("rank", ""),
    gender: parseString(profile.get("gender")),
    age: parsePositiveInt(profile.get("age")) ?? 0,
    awards: parsePositiveInt(profile.get("awards")) ?? 0,
    factionId: parsePositiveInt(faction?.get("id")),
    factionName: parseName(faction?.get("name")),
    factionPosition: parseName(faction?.get("position")),
    companyId: parsePositiveInt(job?.get("id")),
    lifeCurrent: parsePositiveInt(life?.get("current")),
    lifeMaximum: parsePositiveInt(life?.get("maximum")),
    statusDescription: parseString(status?.get("description")),
    statusState: parseString(status?.get("state")),
    statusColor: parseString(status?.get("color")),
    statusUntil: parsePositiveInt(status?.get("until")),
    spouseId: parsePositiveInt(profile.object("spouse", undefined)?.get("id")),
    lastActionStatus: parseString(lastAction?.get("status")),
    lastActionRelative: lastAction?.text("relative", null) ?? null,
    hasBounty: bountyText !== null,
    bountyText,
    ...extras(json),
  };
}

function extras(json: JsonObject) {
  const stats = json.object("personalstats", null);
  return {
    personalStats: stats && PersonalStats.fromJson(stats),
    bazaar: json.objects("bazaar", null)?.map(BazaarItem.fromJson) ?? null,
  };
}

/** Another player's profile in one form, whichever reply it came from. */
export type OtherProfileKuvo = ReturnType<typeof fromV1>;

export const OtherProfileAdapter = {
  fromJson: (json: JsonObject): OtherProfileKuvo => (json.has("profile") ? fromV2(json) : fromV1(json)),
};

const isSame = (id: number | null, own: number) => id !== null && id >= 1 && id === own;

export const OtherProfileKuvo = {
  isInMyFaction: (profile: OtherProfileKuvo, factionId: number) => isSame(profile.factionId, factionId),
  isMySpouse: (profile: OtherProfileKuvo, playerId: number) => isSame(profile.spouseId, playerId),
  /** The two blocks as other replies have them. */
  statusOf: (profile: OtherProfileKuvo): Status => ({
    description: profile.statusDescription,
    details: null,
    state: profile.statusState,
    color: profile.statusColor,
    until: profile.statusUntil,
  }),
  lastActionOf: (profile: OtherProfileKuvo): LastAction => ({
    status: profile.lastActionStatus,
    relative: profile.lastActionRelative,
    timestamp: null,
  }),
};
