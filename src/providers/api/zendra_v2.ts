import { MarketItemMarketResponse, UserItemMarketResponse } from "../../models/api_v2/market_replies.ts";
import {
  UserCalendarResponse,
  UserListResponse,
  UserOrganizedCrimeResponse,
  UserVirusResponse,
  ZendraCalendarResponse,
} from "../../models/api_v2/user_replies.ts";
import { replyText } from "../../platform/http.ts";
import { platform } from "../../platform/platform.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { runFlags } from "../../utils/run_flags.ts";
import { replyLimitMs, telling } from "./failures.ts";

export interface ZendraReply<T> {
  status: number;
  text: string;
  /** Reads the record that this endpoint answers with. */
  read(json: JsonObject): T;
}

/** Version 2 of the game's API: one method for each endpoint. The key goes into the header alone. */
export class ZendraV2 {
  private readonly _key: string;

  constructor(key: string) {
    this._key = key;
  }

  /** Its reply depends on the selections and stays as it came. */
  userGet(query: { selections: string; id?: string; cat?: string }) {
    return this._get("/user", query, (json) => json);
  }
  userVirusGet() {
    return this._get("/user/virus", {}, telling("virus", UserVirusResponse.fromJson));
  }
  userItemmarketGet() {
    return this._get("/user/itemmarket", {}, telling("itemmarket", UserItemMarketResponse.fromJson));
  }
  userListGet(query: { cat: string; limit: number; offset: number; sort: "ASC" | "DESC" }) {
    return this._get("/user/list", query, UserListResponse.fromJson);
  }
  userOrganizedcrimeGet() {
    return this._get("/user/organizedcrime", {}, telling("organizedCrime", UserOrganizedCrimeResponse.fromJson));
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
  ): Promise<ZendraReply<T>> {
    const fields = Object.entries({ ...query, comment: "Kuvo-App", legacy: runFlags.apiV2LegacyRequests })
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}=${encodeURIComponent(value!)}`);
    const reply = await platform().http.request({
      url: `${platform().config.gameApi}/v2${path}?${fields.join("&")}`,
      headers: { Authorization: `ApiKey ${this._key}` },
      totalMs: replyLimitMs,
    });
    return { status: reply.status, text: replyText(reply), read };
  }
}
