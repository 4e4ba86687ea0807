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
import { asList, JsonObject } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { runFlags } from "../../utils/run_flags.ts";
import { ApiCallerController } from "./api_caller_controller.ts";
import { ApiError } from "./api_error.ts";
import { describe, telling } from "./failures.ts";
import type { ApiCall_v1 } from "./launch_v1.ts";

type Read<T> = (reply: JsonObject) => T;

/** In the background there is no app around the query: it has a limiter of its own and starts the cloud to report. */
async function ask<T>(call: ApiCall_v1, read: Read<T>, inBackground = false): Promise<T | ApiError> {
  const controller = inBackground ? new ApiCallerController() : the("ApiCallerController");
  const reply = await controller.enqueueApiCall(call);
  if (reply instanceof ApiError) return reply;
  try {
    if (!(reply instanceof JsonObject)) throw new Error("The reply is not an object");
    return read(reply);
  } catch (error) {
    if (inBackground) await startCloudServices();
    const { text, trace } = describe(error);
    logErrorToCrashlytics("A reply of the game can't be read", error);
    return new ApiError({ errorId: 101, kuvoErrorDetails: `${text}\n${trace}` });
  }
}

async function startCloudServices() {
  try {
    await platform().cloud.init();
    runFlags.cloudServicesReady = true;
  } catch (error) {
    log(`Cloud services: ${errorText(error)}`);
  }
}

/** A profile without its player is a blank one; that must never pass for the player's. */
const ownProfile =
  <T extends { playerId: number | null }>(read: Read<T>): Read<T> =>
  (reply) => {
    const profile = read(reply);
    if (profile.playerId === null) throw new Error("The profile has no player");
    return profile;
  };

function eventsOf(reply: JsonObject): Event[] {
  // Without any event the game sends a list.
  if (asList(reply.get("events"))?.length === 0) return [];
  const events = reply.object("events");
  return [...events.entries.keys()].map((id) => Event.fromJson(events.object(id)));
}

/** Every version 1 query. Each gives its record or an ApiError and never throws. Ids are texts of digits. */
export const ApiCallsV1 = {
  /** A forced key is used in place of the player's: to check a new one. */
  getOwnProfileBasic: ({ forcedApiKey = "" } = {}) =>
    ask({ apiSelection: "ownBasic", forcedApiKey }, ownProfile(OwnProfileBasic.fromJson)),
  getOwnProfileExtended: (limit: number) =>
    ask({ apiSelection: "ownExtended", limit }, ownProfile(OwnProfileExtended.fromJson)),
  /** From that Unix time on, or the newest. */
  getEvents: (from: number | null = null) => ask({ apiSelection: "events", from }, eventsOf),
  getOwnPersonalStats: () =>
    ask({ apiSelection: "ownPersonalStats" }, telling("personalstats", OwnPersonalStatsModel.fromJson)),
  getOtherProfileBasic: (playerId: string) =>
    ask({ apiSelection: "basicProfile", prefix: playerId }, BasicProfileModel.fromJson),
  getTarget: (playerId: string) =>
    ask({ apiSelection: "target", prefix: playerId }, telling("player_id", TargetModel.fromJson)),
  getFriends: (playerId: string) => ask({ apiSelection: "friends", prefix: playerId }, FriendModel.fromJson),
  getAttacks: () => ask({ apiSelection: "attacks" }, telling("attacks", AttackModel.fromJson)),
  getChainStatus: () => ask({ apiSelection: "chainStatus", isUrgent: true }, ChainModel.fromJson),
  getBarsAndPlayerStatus: () =>
    ask({ apiSelection: "barsAndPlayerStatus" }, telling("status", BarsStatusCooldownsModel.fromJson)),
  getTravel: () => ask({ apiSelection: "travel" }, TravelModel.fromJson),
  getItems: () => ask({ apiSelection: "items" }, ItemsModel.fromJson),
  getEducation: () => ask({ apiSelection: "education" }, ZendraEducationModel.fromJson),
  getFaction: (factionId: string) => ask({ apiSelection: "faction", prefix: factionId }, FactionModel.fromJson),
  /**
   * Null: no crimes. Read here and not in a worker: copying the reply there and the record back would hold the page up
   * several times longer than the reading itself.
   */
  getFactionCrimes: () =>
    ask(
      { apiSelection: "factionCrimes" },
      telling("crimes", (reply) => {
        const record = FactionCrimesModel.fromJson(reply);
        return record.crimes && record;
      }),
    ),
  getFactionAttacks: () => ask({ apiSelection: "factionAttacks" }, telling("attacks", FactionAttacksModel.fromJson)),
  getCompanyEmployees: () => ask({ apiSelection: "companyEmployees" }, CompanyEmployees.fromJson),
  getUserPerks: () => ask({ apiSelection: "perks" }, UserPerksModel.fromJson),
  getUserStocks: () => ask({ apiSelection: "userStocks" }, telling("stocks", StockMarketUserModel.fromJson)),
  getAllStocks: () => ask({ apiSelection: "zendraStocks" }, telling("stocks", StockMarketModel.fromJson)),
  getRankedWars: () => ask({ apiSelection: "rankedWars" }, telling("rankedwars", RankedWarsModel.fromJson)),

  /** For the home-screen widgets: works with no page open, never waits in the queue, and needs a key. */
  getAppWidgetInfo: (forcedApiKey: string) =>
    ask({ apiSelection: "appWidget", limit: 0, forcedApiKey }, AppWidgetApiModel.fromJson, true),
  getAppWidgetRankedWars: (forcedApiKey: string) =>
    ask({ apiSelection: "rankedWars", forcedApiKey }, telling("rankedwars", RankedWarsModel.fromJson), true),
};
