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
import type { JsonObject } from "../../utils/exact_json.ts";
import { runFlags } from "../../utils/run_flags.ts";
import { requestTimeoutMs, requireKey } from "./failures.ts";

export interface ZendraResponse<T> {
  status: number;
  text: string;
  /** Converts the response's JSON into the record of this endpoint. */
  read(json: JsonObject): T;
}

/**
 * Client for version 2 of the game's API, with one method per endpoint. The API key is sent in a header, never in an
 * address.
 */
export class ZendraV2 {
  private readonly _key: string;

  constructor(key: string) {
    this._key = key;
  }

  /** Returns unparsed JSON, as the fields of the response depend on the selections. */
  userGet(query: { selections: string; id?: string; cat?: string }) {
    return this._get("/user", query, (json) => json);
  }
  userVirusGet() {
    return this._get("/user/virus", {}, requireKey("virus", UserVirusResponse.fromJson));
  }
  userItemmarketGet() {
    return this._get("/user/itemmarket", {}, requireKey("itemmarket", UserItemMarketResponse.fromJson));
  }
  userListGet(query: { cat: string; limit: number; offset: number; sort: "ASC" | "DESC" }) {
    return this._get("/user/list", query, UserListResponse.fromJson);
  }
  userOrganizedcrimeGet() {
    return this._get("/user/organizedcrime", {}, requireKey("organizedCrime", UserOrganizedCrimeResponse.fromJson));
  }
  userCalendarGet() {
    return this._get("/user/calendar", {}, UserCalendarResponse.fromJson);
  }
  zendraCalendarGet() {
    return this._get("/zendra/calendar", {}, ZendraCalendarResponse.fromJson);
  }
  marketIdItemmarketGet(id: number) {
    return this._get(`/market/${id}/itemmarket`, {}, MarketItemMarketResponse.fromJson);
  }

  private async _get<T>(
    path: string,
    query: Record<string, string | number | undefined>,
    read: (json: JsonObject) => T,
  ): Promise<ZendraResponse<T>> {
    const fields = Object.entries({ ...query, comment: "Kuvo-App", legacy: runFlags.apiV2LegacyRequests })
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}=${encodeURIComponent(value!)}`);
    const reply = await platform().http.request({
      url: `${platform().config.gameApi}/v2${path}?${fields.join("&")}`,
      headers: { Authorization: `ApiKey ${this._key}` },
      totalMs: requestTimeoutMs,
    });
    return { status: reply.status, text: decodeReplyText(reply), read };
  }
}
