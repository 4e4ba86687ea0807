import {
  intOrUndefined,
  type JsonObject,
  type JsonValue,
  listOrUndefined,
  objectOrUndefined,
} from "../../utils/exact_json.ts";
import { anyAsText } from "../record.ts";
import type { LastAction, Status } from "./shared_blocks.ts";

/** Lifetime statistics of another player, such as how many drugs they have taken; 0 if missing. */
export type PersonalStats = ReturnType<typeof PersonalStats.fromJson>;
export const PersonalStats = {
  fromJson(json: JsonObject) {
    const getCount = (...path: string[]): number => {
      const lastKey = path.pop()!;
      const parentBlock = path.reduce<JsonObject | undefined>((parent, key) => parent?.object(key, undefined), json);
      return parentBlock?.int(lastKey, 0) ?? 0;
    };
    return {
      xanax: getCount("drugs", "xanax"),
      ecstasy: getCount("drugs", "ecstasy"),
      lsd: getCount("drugs", "lsd"),
      statEnhancers: getCount("items", "used", "stat_enhancers"),
      energyDrinks: getCount("items", "used", "energy_drinks"),
      energyRefills: getCount("other", "refills", "energy"),
      networth: getCount("networth", "total"),
      criminalOffenses: getCount("crimes", "offenses", "total"),
    };
  },
};

export type BazaarItem = ReturnType<typeof BazaarItem.fromJson>;
export const BazaarItem = {
  fromJson(json: JsonObject) {
    // Reads values that the app doesn't use, so that invalid ones throw an error.
    json.int("ID", null);
    json.int("price", null);
    json.text("name", null);
    json.text("type", null);
    return { quantity: json.int("quantity", 0), marketPrice: json.int("market_price", 0), uid: json.int("UID", null) };
  },
};

/** Converts a number or a text such as "42" to a positive integer. Returns null for anything else. */
function parsePositiveInt(value: JsonValue | undefined): number | null {
  const parsedNumber =
    typeof value === "string" && /^\s*\+?\d+\s*$/.test(value) ? Number(value) : (intOrUndefined(value) ?? 0);
  return Number.isFinite(parsedNumber) && parsedNumber > 0 ? parsedNumber : null;
}

/** Converts any value to text. Returns "" if it is missing. */
const toTextOrEmpty = (value: JsonValue | undefined): string =>
  value === undefined || value === null ? "" : anyAsText.readValueOrUndefined(value)!;

const toTextOrNull = (value: JsonValue | undefined): string | null => (value == null ? null : toTextOrEmpty(value));

function readOldFormat(json: JsonObject) {
  // Returns the object under this key; undefined if missing. The game sends an empty list for an empty object, e.g. for
  // a player without icons.
  const getBlock = (key: string) =>
    listOrUndefined(json.get(key))?.length === 0 ? undefined : json.object(key, undefined);
  const faction = getBlock("faction");
  const job = getBlock("job");
  const life = getBlock("life");
  const status = getBlock("status");
  const lastAction = getBlock("last_action");
  const bountyText = getBlock("basicicons")?.text("icon13", null) ?? null;
  return {
    playerId: parsePositiveInt(json.get("player_id")) ?? 0,
    name: toTextOrEmpty(json.get("name")),
    level: parsePositiveInt(json.get("level")) ?? 1,
    rank: toTextOrEmpty(json.get("rank")),
    gender: toTextOrEmpty(json.get("gender")),
    age: parsePositiveInt(json.get("age")) ?? 0,
    awards: parsePositiveInt(json.get("awards")) ?? 0,
    // Reads long and short names, because the old format may contain parts with the short names of the new format.
    factionId: parsePositiveInt(faction?.get("id") ?? faction?.get("faction_id")),
    factionName: toTextOrNull(faction?.get("name") ?? faction?.get("faction_name")),
    factionPosition: toTextOrNull(faction?.get("position")),
    companyId: parsePositiveInt(job?.get("id") ?? job?.get("company_id")),
    lifeCurrent: parsePositiveInt(life?.get("current")),
    lifeMaximum: parsePositiveInt(life?.get("maximum")),
    statusDescription: status?.text("description", null) ?? null,
    statusState: status?.text("state", null) ?? null,
    statusColor: status?.text("color", null) ?? null,
    statusUntil: parsePositiveInt(status?.get("until")),
    spouseId: parsePositiveInt(getBlock("married")?.get("spouse_id")),
    lastActionStatus: lastAction?.text("status", null) ?? null,
    lastActionRelative: lastAction?.text("relative", null) ?? null,
    lastActionTimestamp: parsePositiveInt(lastAction?.get("timestamp")),
    hasBounty: bountyText !== null,
    bountyText,
    ...readPersonalStatsAndBazaar(json),
  };
}

function readNewFormat(json: JsonObject): ReturnType<typeof readOldFormat> {
  const profile = json.object("profile");
  const life = profile.object("life", undefined);
  const status = profile.object("status", undefined);
  const lastAction = profile.object("last_action", undefined);
  // Accepts other values than objects, which the game sends for players without a faction or a job.
  const faction = objectOrUndefined(json.get("faction"));
  const job = objectOrUndefined(json.get("job"));
  const bounty = json.list("icons", []).find((icon) => objectOrUndefined(icon)?.get("id") === 13);
  const bountyText = objectOrUndefined(bounty)?.text("description", null) ?? null;
  return {
    playerId: parsePositiveInt(profile.get("id")) ?? 0,
    name: toTextOrEmpty(profile.get("name")),
    level: parsePositiveInt(profile.get("level")) ?? 1,
    rank:
      profile.hasValue("rank") && profile.hasValue("title")
        ? `${toTextOrEmpty(profile.get("rank"))} ${toTextOrEmpty(profile.get("title"))}`
        : profile.text("rank", ""),
    gender: toTextOrEmpty(profile.get("gender")),
    age: parsePositiveInt(profile.get("age")) ?? 0,
    awards: parsePositiveInt(profile.get("awards")) ?? 0,
    factionId: parsePositiveInt(faction?.get("id")),
    factionName: toTextOrNull(faction?.get("name")),
    factionPosition: toTextOrNull(faction?.get("position")),
    companyId: parsePositiveInt(job?.get("id")),
    lifeCurrent: parsePositiveInt(life?.get("current")),
    lifeMaximum: parsePositiveInt(life?.get("maximum")),
    statusDescription: toTextOrEmpty(status?.get("description")),
    statusState: toTextOrEmpty(status?.get("state")),
    statusColor: toTextOrEmpty(status?.get("color")),
    statusUntil: parsePositiveInt(status?.get("until")),
    spouseId: parsePositiveInt(profile.object("spouse", undefined)?.get("id")),
    lastActionStatus: toTextOrEmpty(lastAction?.get("status")),
    lastActionRelative: lastAction?.text("relative", null) ?? null,
    lastActionTimestamp: parsePositiveInt(lastAction?.get("timestamp")),
    hasBounty: bountyText !== null,
    bountyText,
    ...readPersonalStatsAndBazaar(json),
  };
}

function readPersonalStatsAndBazaar(json: JsonObject) {
  const stats = json.object("personalstats", null);
  return {
    personalStats: stats && PersonalStats.fromJson(stats),
    bazaar: json.objectList("bazaar", null)?.map(BazaarItem.fromJson) ?? null,
  };
}

/** Another player's profile, in one form for the game's old and new response formats. */
export type OtherProfileKuvo = ReturnType<typeof readOldFormat>;

export const OtherProfileAdapter = {
  fromJson: (json: JsonObject): OtherProfileKuvo =>
    json.hasValue("profile") ? readNewFormat(json) : readOldFormat(json),
};

const isSameValidId = (id: number | null, ownId: number) => id !== null && id >= 1 && id === ownId;

export const OtherProfileKuvo = {
  isInMyFaction: (profile: OtherProfileKuvo, ownFactionId: number) => isSameValidId(profile.factionId, ownFactionId),
  isMySpouse: (profile: OtherProfileKuvo, ownPlayerId: number) => isSameValidId(profile.spouseId, ownPlayerId),
  /** Returns the profile's status as a record. */
  getStatus: (profile: OtherProfileKuvo): Status => ({
    description: profile.statusDescription,
    details: null,
    state: profile.statusState,
    color: profile.statusColor,
    until: profile.statusUntil,
  }),
  getLastActionWithNullTimestamp: (profile: OtherProfileKuvo): LastAction => ({
    status: profile.lastActionStatus,
    relative: profile.lastActionRelative,
    timestamp: null,
  }),
};
