import { the } from "../../config/registry.ts";
import { UserVirus } from "../../models/api_v2/user_responses.ts";
import { OtherProfileAdapter, type OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import { log } from "../../utils/log.ts";
import { ApiError, unusableResponseMessage } from "./api_error.ts";
import { createParserRequiringField, getRedactedErrorDetails } from "./failures.ts";
import type { UnparsedZendraResponse, ZendraV2 } from "./zendra_v2.ts";

const sendRequest = <T>(apiCall: (client: ZendraV2) => Promise<UnparsedZendraResponse<T>>, isQueuedAtFront = false) =>
  the("ApiCallerController").enqueueApiCall({ apiCall, isQueuedAtFront });

/** Creates the error for a request that the game refused without giving a reason. */
const createUnexplainedRefusalError = () => new ApiError({ zendraErrorDetails: unusableResponseMessage });

/** Returns the parsed value, or null if parsing fails. */
function parseOrNull<T>(name: string, parse: () => T): T | null {
  try {
    return parse();
  } catch (error) {
    const { text, trace } = getRedactedErrorDetails(error);
    log(`Error converting V2 ${name}: ${text}, ${trace}`);
    return null;
  }
}

function getDataOrNull<T>(response: T | null | ApiError, noDataMessage: string): T | null {
  if (response !== null && !(response instanceof ApiError)) return response;
  log(noDataMessage);
  return null;
}

/** The API key that has no access to other players' statistics, bazaar or job. */
let keyForShortProfiles: string | undefined;

/** All requests to version 2 of the game's API. None of them throws. Null means that there is no data. */
export const ApiCallsV2 = {
  async getUserProfileMisc_v2(): Promise<OwnProfileMisc | ApiError> {
    const selections = "money,education,workstats,battlestats,jobpoints,properties,skills,bazaar,itemmarket";
    const reply = await sendRequest((client) => client.userGet({ selections }));
    if (reply === null || reply instanceof ApiError) return reply ?? createUnexplainedRefusalError();
    return (
      parseOrNull("OwnProfileMisc", () => createParserRequiringField("education", OwnProfileMisc.fromJson)(reply)) ??
      new ApiError({ errorId: 101 })
    );
  },

  async getOtherUserProfile_v2({
    id,
    isQueuedAtFront,
  }: {
    id: string;
    isQueuedAtFront?: boolean;
  }): Promise<OtherProfileKuvo | ApiError> {
    const requestProfile = (isShort: boolean) => {
      const selections = isShort ? "profile,faction,icons" : "profile,personalstats,bazaar,faction,job,icons";
      return sendRequest((client) => client.userGet({ selections, id, cat: "all" }), isQueuedAtFront);
    };
    const { apiKey } = the("UserController");
    const isShort = apiKey === keyForShortProfiles;
    let reply = await requestProfile(isShort);
    // A short profile still tells who is in hospital.
    if (!isShort && reply instanceof ApiError && reply.isAccessDenied) {
      if (reply.affectsAllRequests) keyForShortProfiles = apiKey;
      reply = await requestProfile(true);
    }
    if (reply === null || reply instanceof ApiError) return reply ?? createUnexplainedRefusalError();
    return parseOrNull("OtherProfileKuvo", () => OtherProfileAdapter.fromJson(reply)) ?? new ApiError({ errorId: 101 });
  },

  /** Returns the virus that the user is programming, or null if there is none. */
  async getUserVirus_v2(): Promise<UserVirus | ApiError | null> {
    const reply = await sendRequest((client) => client.userVirusGet());
    if (reply === null || reply instanceof ApiError) return reply ?? createUnexplainedRefusalError();
    if (reply.virus === null) return null;
    return (
      parseOrNull("UserVirus", () => UserVirus.readValueOrUndefined(reply.virus)) ?? new ApiError({ errorId: 101 })
    );
  },

  /** Returns what the user sells on the item market. */
  getUserMarketItemsApi_v2: () => sendRequest((client) => client.userItemmarketGet()),
  /** Returns what players offer of one item on the item market. */
  getMarketItemApi_v2: ({ id }: { id: number }) => sendRequest((client) => client.marketIdItemmarketGet(id)),
  /** Returns 50 entries of the user's target list in the game, starting at `offset`. */
  getUserTargetsList_v2: (offset: number) =>
    sendRequest((client) => client.userListGet({ cat: "Targets", limit: 50, offset, sort: "ASC" })),

  /** Returns null after any failure, as the two requests for calendars do. */
  getUserOC2Crime_v2: async () =>
    getDataOrNull(await sendRequest((client) => client.userOrganizedcrimeGet()), "No OC2 crime found"),
  getUserCalendar_v2: async () =>
    getDataOrNull(await sendRequest((client) => client.userCalendarGet()), "Error converting V2 UserCalendarResponse"),
  getZendraCalendar_v2: async () =>
    getDataOrNull(await sendRequest((client) => client.zendraCalendarGet()), "Error converting V2 ZendraCalendarModel"),
};
