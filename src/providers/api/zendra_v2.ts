/*
 * Builds and sends version 2 requests, and returns their status and text together with the
 * function that makes a record of them. The endpoint methods supply only a path, a query and a
 * parser to one shared private method. `launchApiCall_v2` creates a client for a key, runs one of
 * the methods and looks for an error in the JSON before it converts anything.
 */
import { MarketItemMarketResponse, UserItemMarketResponse } from "../../models/api_v2/market_responses.ts";
import {
  UserCalendarResponse,
  UserListResponse,
  UserOrganizedCrimeResponse,
  UserVirusResponse,
  ZendraCalendarResponse,
} from "../../models/api_v2/user_responses.ts";
import { decodeReplyText } from "../../platform/http.ts";
import { platform } from "../../platform/platform.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { createParserRequiringField, requestTimeoutMs } from "./failures.ts";

/**
 * Keeps the parser next to the text instead of running it, so that an error sent by the game is
 * recognised first and doesn't fail as a malformed record.
 */
export interface UnparsedZendraResponse<T> {
  status: number;
  text: string;
  /** Converts the response's JSON into the record of this endpoint. */
  convertJsonToRecord(json: JsonObject): T;
}

/**
 * Client for version 2 of the game's API, with one method per endpoint. The API key is sent in a header, never in an
 * address.
 */
export class ZendraV2 {
  private readonly _apiKey: string;

  constructor(key: string) {
    this._apiKey = key;
  }

  /** Returns unparsed JSON, as the fields of the response depend on the selections. */
  userGet(query: { selections: string; id?: string; cat?: string }) {
    return this._fetchUnparsedResponse("/user", query, (json) => json);
  }
  /**
   * If "virus" is missing, the parser throws and `launchApiCall_v2` returns an `ApiError`, so the
   * user isn't told that there is no virus.
   */
  userVirusGet() {
    return this._fetchUnparsedResponse(
      "/user/virus",
      {},
      createParserRequiringField("virus", UserVirusResponse.fromJson),
    );
  }
  userItemmarketGet() {
    return this._fetchUnparsedResponse(
      "/user/itemmarket",
      {},
      createParserRequiringField("itemmarket", UserItemMarketResponse.fromJson),
    );
  }
  userListGet(query: { cat: string; limit: number; offset: number; sort: "ASC" | "DESC" }) {
    return this._fetchUnparsedResponse("/user/list", query, UserListResponse.fromJson);
  }
  userOrganizedcrimeGet() {
    return this._fetchUnparsedResponse(
      "/user/organizedcrime",
      {},
      createParserRequiringField("organizedCrime", UserOrganizedCrimeResponse.fromJson),
    );
  }
  userCalendarGet() {
    return this._fetchUnparsedResponse("/user/calendar", {}, UserCalendarResponse.fromJson);
  }
  zendraCalendarGet() {
    return this._fetchUnparsedResponse("/zendra/calendar", {}, ZendraCalendarResponse.fromJson);
  }
  /**
   * The id becomes part of the path. As a number, it can't bring a slash or question mark into it.
   */
  marketIdItemmarketGet(id: number) {
    return this._fetchUnparsedResponse(`/market/${id}/itemmarket`, {}, MarketItemMarketResponse.fromJson);
  }

  private async _fetchUnparsedResponse<T>(
    path: string,
    query: Record<string, string | number | undefined>,
    parseRecord: (json: JsonObject) => T,
  ): Promise<UnparsedZendraResponse<T>> {
    // The fixed parameters come last and would replace a query field of the same name. Undefined
    // values are dropped, as they would otherwise be sent as the word "undefined", but empty texts
    // stay: selections "profile" with id "7" and no `cat` gives
    // "selections=profile&id=7&comment=Kuvo-App&legacy=" if no old formats are requested.
    const queryParameters = Object.entries({
      ...query,
      comment: "Kuvo-App",
      legacy: currentRunInfo.apiV2LegacyRequests,
    })
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}=${encodeURIComponent(value!)}`);
    // Failures aren't caught here. `launchApiCall_v2` then has no status yet and reports "no
    // reply", or a timeout.
    const reply = await platform().http.request({
      url: `${platform().config.gameApi}/v2${path}?${queryParameters.join("&")}`,
      headers: { Authorization: `ApiKey ${this._apiKey}` },
      timeoutMs: requestTimeoutMs,
    });
    return { status: reply.status, text: decodeReplyText(reply), convertJsonToRecord: parseRecord };
  }
}
