import { the } from "../../config/registry.ts";
import { AppWidgetApiModel } from "../../models/appwidget/appwidget_api_model.ts";
import { AttackModel } from "../../models/chaining/attack_model.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { ChainModel } from "../../models/chaining/chain_model.ts";
import { RankedWarsModel } from "../../models/chaining/ranked_wars_model.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { CompanyEmployees } from "../../models/company/company_employees.ts";
import { ZendraEducationModel } from "../../models/education/zendra_education_model.ts";
import { FactionAttacksModel } from "../../models/faction/faction_attacks_model.ts";
import { FactionCrimesModel } from "../../models/faction/faction_crimes_model.ts";
import { FactionModel } from "../../models/faction/faction_model.ts";
import { FriendModel } from "../../models/friends/friend_model.ts";
import { ItemsModel } from "../../models/items/items_model.ts";
import { BasicProfileModel } from "../../models/profile/basic_profile_model.ts";
import { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { Event, OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { UserPerksModel } from "../../models/profile/user_perks_model.ts";
import { StockMarketModel } from "../../models/stock_market/stock_market_model.ts";
import { StockMarketUserModel } from "../../models/stock_market/stock_market_user_model.ts";
import { TravelModel } from "../../models/travel/travel_model.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { JsonObject, listOrUndefined } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { ApiCallerController } from "./api_caller_controller.ts";
import { ApiError } from "./api_error.ts";
import { createParserRequiringField, getRedactedErrorDetails } from "./failures.ts";
import type { ApiCall_v1 } from "./launch_v1.ts";

type ResponseParser<T> = (reply: JsonObject) => T;

/**
 * Sends a request and parses its response. `inBackground`: the request comes from the host's background work, where no
 * app is running. It then bypasses the app's queue, and an error report has to start the cloud services first.
 */
async function fetchRecord<T>(call: ApiCall_v1, parse: ResponseParser<T>, inBackground = false): Promise<T | ApiError> {
  const apiCaller = inBackground ? new ApiCallerController() : the("ApiCallerController");
  const reply = await apiCaller.enqueueApiCall(call);
  if (reply instanceof ApiError) return reply;
  try {
    if (!(reply instanceof JsonObject)) throw new Error("The reply is not an object");
    return parse(reply);
  } catch (error) {
    if (inBackground) await startCloudForErrorReport();
    const { text, trace } = getRedactedErrorDetails(error);
    logErrorToCrashlytics("A reply of the game can't be read", error);
    return new ApiError({ errorId: 101, kuvoErrorDetails: `${text}\n${trace}` });
  }
}

async function startCloudForErrorReport() {
  if (!platform().config.hasCloud) return;
  try {
    await platform().cloud.init();
    currentRunInfo.cloudServicesReady = true;
  } catch (error) {
    log(`Cloud services: ${errorText(error)}`);
  }
}

/**
 * Returns a parser that throws if the profile has no player id. Such an empty profile must never replace the user's
 * stored one.
 */
const createParserRequiringPlayerId =
  <T extends { playerId: number | null }>(parseProfile: ResponseParser<T>): ResponseParser<T> =>
  (reply) => {
    const profile = parseProfile(reply);
    if (profile.playerId === null) throw new Error("The profile has no player");
    return profile;
  };

function parseEvents(reply: JsonObject): Event[] {
  // Without events, the game sends an empty list instead of an object.
  if (listOrUndefined(reply.get("events"))?.length === 0) return [];
  const events = reply.object("events");
  return [...events.entries.keys()].map((id) => Event.fromJson(events.object(id)));
}

/**
 * All requests to version 1 of the game's API. Each returns its record or an `ApiError`, and never throws. Ids are
 * strings of digits.
 */
export const ApiCallsV1 = {
  /** `forcedApiKey` is used instead of the user's API key, to check a newly entered key. */
  getOwnProfileBasic: ({ forcedApiKey = "" } = {}) =>
    fetchRecord({ apiSelection: "ownBasic", forcedApiKey }, createParserRequiringPlayerId(OwnProfileBasic.fromJson)),
  /** `limit` is the maximum number of messages. */
  getOwnProfileExtended: (limit: number) =>
    fetchRecord({ apiSelection: "ownExtended", limit }, createParserRequiringPlayerId(OwnProfileExtended.fromJson)),
  /** Returns the events since `from` (Unix time in seconds), or the newest events if `from` is null. */
  getEvents: (from: number | null = null) => fetchRecord({ apiSelection: "events", from }, parseEvents),
  getOwnPersonalStats: () =>
    fetchRecord(
      { apiSelection: "ownPersonalStats" },
      createParserRequiringField("personalstats", OwnPersonalStatsModel.fromJson),
    ),
  getOtherProfileBasic: (playerId: string) =>
    fetchRecord({ apiSelection: "basicProfile", prefix: playerId }, BasicProfileModel.fromJson),
  /** Background work passes the API key, as nobody is signed in there. */
  getTarget: (playerId: string, forcedApiKey?: string) =>
    fetchRecord(
      { apiSelection: "target", prefix: playerId, forcedApiKey },
      createParserRequiringField("player_id", TargetModel.fromJson),
      forcedApiKey !== undefined,
    ),
  /** Returns one player's profile, for the friends list. */
  getFriends: (playerId: string) => fetchRecord({ apiSelection: "friends", prefix: playerId }, FriendModel.fromJson),
  getAttacks: () =>
    fetchRecord({ apiSelection: "attacks" }, createParserRequiringField("attacks", AttackModel.fromJson)),
  getChainStatus: () => fetchRecord({ apiSelection: "chainStatus", isQueuedAtFront: true }, ChainModel.fromJson),
  /** Background work passes the API key, as with `getTarget`. */
  getBarsAndPlayerStatus: (forcedApiKey?: string) =>
    fetchRecord(
      { apiSelection: "barsAndPlayerStatus", forcedApiKey },
      createParserRequiringField("status", BarsStatusCooldownsModel.fromJson),
      forcedApiKey !== undefined,
    ),
  getTravel: () => fetchRecord({ apiSelection: "travel" }, TravelModel.fromJson),
  /** Returns all items of the game. */
  getItems: () => fetchRecord({ apiSelection: "items" }, ItemsModel.fromJson),
  /** Returns all courses of the game. */
  getEducation: () => fetchRecord({ apiSelection: "education" }, ZendraEducationModel.fromJson),
  getFaction: (factionId: string) => fetchRecord({ apiSelection: "faction", prefix: factionId }, FactionModel.fromJson),
  /**
   * Returns null if there are no crimes. The response is parsed here and not in a worker: copying the data to the
   * worker and back would block the page for longer than parsing.
   */
  getFactionCrimes: () =>
    fetchRecord(
      { apiSelection: "factionCrimes" },
      createParserRequiringField("crimes", (reply) => {
        const record = FactionCrimesModel.fromJson(reply);
        return record.crimes && record;
      }),
    ),
  getFactionAttacks: () =>
    fetchRecord(
      { apiSelection: "factionAttacks" },
      createParserRequiringField("attacks", FactionAttacksModel.fromJson),
    ),
  getCompanyEmployees: () => fetchRecord({ apiSelection: "companyEmployees" }, CompanyEmployees.fromJson),
  getUserPerks: () => fetchRecord({ apiSelection: "perks" }, UserPerksModel.fromJson),
  getUserStocks: () =>
    fetchRecord({ apiSelection: "userStocks" }, createParserRequiringField("stocks", StockMarketUserModel.fromJson)),
  getAllStocks: () =>
    fetchRecord({ apiSelection: "zendraStocks" }, createParserRequiringField("stocks", StockMarketModel.fromJson)),
  getRankedWars: () =>
    fetchRecord({ apiSelection: "rankedWars" }, createParserRequiringField("rankedwars", RankedWarsModel.fromJson)),

  /**
   * Fetches the data for the home-screen widgets. Works without an open page, never waits in the queue, and needs an
   * API key.
   */
  getAppWidgetInfo: (forcedApiKey: string) =>
    fetchRecord({ apiSelection: "appWidget", limit: 0, forcedApiKey }, AppWidgetApiModel.fromJson, true),
  getAppWidgetRankedWars: (forcedApiKey: string) =>
    fetchRecord(
      { apiSelection: "rankedWars", forcedApiKey },
      createParserRequiringField("rankedwars", RankedWarsModel.fromJson),
      true,
    ),
};
