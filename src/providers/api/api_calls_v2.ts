import { the } from "../../config/registry.ts";
import { UserVirus } from "../../models/api_v2/user_replies.ts";
import { OtherProfileAdapter, type OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import { log } from "../../utils/log.ts";
import { ApiError, unusableReply } from "./api_error.ts";
import { describe, telling } from "./failures.ts";
import type { ZendraReply, ZendraV2 } from "./zendra_v2.ts";

const ask = <T>(apiCall: (client: ZendraV2) => Promise<ZendraReply<T>>, isUrgent = false) =>
  the("ApiCallerController").enqueueApiCall({ apiCall, isUrgent });

const refusedSilently = () => new ApiError({ zendraErrorDetails: unusableReply });

/** Null for a reply that can't be read. */
function reading<T>(name: string, read: () => T): T | null {
  try {
    return read();
  } catch (error) {
    const { text, trace } = describe(error);
    log(`Error converting V2 ${name}: ${text}, ${trace}`);
    return null;
  }
}

function answerOr<T>(answer: T | null | ApiError, missing: string): T | null {
  if (answer !== null && !(answer instanceof ApiError)) return answer;
  log(missing);
  return null;
}

/** Every version 2 query. None throws; null means that there is nothing to read. */
export const ApiCallsV2 = {
  async getUserProfileMisc_v2(): Promise<OwnProfileMisc | ApiError> {
    const selections = "money,education,workstats,battlestats,jobpoints,properties,skills,bazaar,itemmarket";
    const reply = await ask((client) => client.userGet({ selections }));
    if (reply === null || reply instanceof ApiError) return reply ?? refusedSilently();
    return (
      reading("OwnProfileMisc", () => telling("education", OwnProfileMisc.fromJson)(reply)) ??
      new ApiError({ errorId: 101 })
    );
  },

  async getOtherUserProfile_v2({
    id,
    isUrgent,
  }: {
    id: string;
    isUrgent?: boolean;
  }): Promise<OtherProfileKuvo | ApiError> {
    const selections = "profile,personalstats,bazaar,faction,job,icons";
    const reply = await ask((client) => client.userGet({ selections, id, cat: "all" }), isUrgent);
    if (reply === null || reply instanceof ApiError) return reply ?? refusedSilently();
    return reading("OtherProfileKuvo", () => OtherProfileAdapter.fromJson(reply)) ?? new ApiError({ errorId: 101 });
  },

  /** Null: the player codes none. */
  async getUserVirus_v2(): Promise<UserVirus | ApiError | null> {
    const reply = await ask((client) => client.userVirusGet());
    if (reply === null || reply instanceof ApiError) return reply ?? refusedSilently();
    if (reply.virus === null) return null;
    return reading("UserVirus", () => UserVirus.read(reply.virus)) ?? new ApiError({ errorId: 101 });
  },

  getUserMarketItemsApi_v2: () => ask((client) => client.userItemmarketGet()),
  getMarketItemApi_v2: ({ id }: { id: number }) => ask((client) => client.marketIdItemmarketGet(id)),
  /** 50 of the player's targets in the game, from that one on. */
  getUserTargetsList_v2: (offset: number) =>
    ask((client) => client.userListGet({ cat: "Targets", limit: 50, offset, sort: "ASC" })),

  /** These three give null on any failure. */
  getUserOC2Crime_v2: async () => answerOr(await ask((client) => client.userOrganizedcrimeGet()), "No OC2 crime found"),
  getUserCalendar_v2: async () =>
    answerOr(await ask((client) => client.userCalendarGet()), "Error converting V2 UserCalendarResponse"),
  getZendraCalendar_v2: async () =>
    answerOr(await ask((client) => client.zendraCalendarGet()), "Error converting V2 ZendraCalendarModel"),
};
