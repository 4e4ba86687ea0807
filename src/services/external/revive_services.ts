import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { hasErrorKind, PlatformError } from "../../platform/platform_error.ts";
import { type JsonWritable, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { hasServiceAddress, requestService } from "../outside_service.ts";

/** The revive services, in the order in which the app offers them. */
export const reviveServiceIds = ["nuke", "uhc", "wtf", "midnight", "wolverines", "combat_ready"] as const;
export type ReviveServiceId = (typeof reviveServiceIds)[number];

const serviceLabels: Record<ReviveServiceId, string> = {
  nuke: "Nuke",
  uhc: "UHC",
  wtf: "WTF",
  midnight: "Midnight X",
  wolverines: "The Wolverines",
  combat_ready: "Combat Ready",
};
export const getReviveServiceLabel = (name: ReviveServiceId): string => serviceLabels[name];

/** The result of a request for a revive, with the text that the user sees. */
export interface ReviveOutcome {
  isAccepted: boolean;
  text: string;
}

/** The player who asks for a revive. */
export type Patient = Pick<OwnProfileExtended, "playerId" | "name" | "faction" | "travel" | "status">;

interface ReviveRequest {
  profile: Patient;
  /** The country of the player's hospital, from the status. */
  hospitalCountry: string;
  /** The price of a revive, as shown to the user. */
  price: string;
}

interface ReviveResponse {
  status: number;
  body: string;
}

interface ReviveServiceProtocol {
  path: string;
  createRequestBody(request: ReviveRequest): Record<string, JsonWritable>;
  /** Returns the result for the user. May throw if the response is malformed. */
  parseOutcome(response: ReviveResponse, request: ReviveRequest): ReviveOutcome;
  failureText: string;
}

/** The app's name in requests. The services refuse any other text. */
const appNameWithVersion = "Zendra Kuvo v3.14.3";

const getUnknownErrorText = (name: string) =>
  `Error: an unknown error has occurred, please report this to ${name} leadership`;

/**
 * Creates `parseOutcome` and `failureText` for services whose responses contain a message for the user. `fixedTexts`
 * replaces the message for some status codes.
 */
function createParserAndFailureText(
  name: string,
  fixedTexts: Record<number, string> = {},
): Pick<ReviveServiceProtocol, "parseOutcome" | "failureText"> {
  const unknownErrorText = getUnknownErrorText(name);
  return {
    failureText: unknownErrorText,
    parseOutcome({ status, body }) {
      const serviceMessage = readJsonObject(body).text("message", null);
      const isAccepted = status === 200;
      const text = { ...fixedTexts, 500: unknownErrorText }[status] ?? serviceMessage;
      return { isAccepted, text: text ?? (isAccepted ? `Request has been sent to ${name}.` : unknownErrorText) };
    },
  };
}

/** Creates one of the two services that use the same request format and status codes. */
function createSharedFormatReviveService(name: string): ReviveServiceProtocol {
  const unknownErrorText = getUnknownErrorText(name);
  const refusalTexts: Record<number, string> = {
    400: "Error: bad payload sent",
    401: `Error: request denied, please contact ${name} leadership`,
    403: "Error: blocked by vendor",
    429: "Error: you have already submitted a request to be revived",
    499: `Error: outdated model, please contact ${name} leadership`,
  };
  return {
    path: "/request",
    failureText: unknownErrorText,
    createRequestBody: ({ profile: { playerId, name: username } }) => ({
      vendor: name,
      zendraid: playerId,
      username,
      source: appNameWithVersion,
      type: "revive",
    }),
    parseOutcome({ status, body }, { price }) {
      if (status !== 200) return { isAccepted: false, text: refusalTexts[status] ?? unknownErrorText };
      const text = readJsonObject(body).bool("contract")
        ? `Contract request has been sent to ${name}. Thank you!`
        : `Request has been sent to ${name}. Please pay your reviver ${price}. Thank you!`;
      return { isAccepted: true, text };
    },
  };
}

const reviveServices: Record<ReviveServiceId, ReviveServiceProtocol> = {
  nuke: {
    path: "/api/revive-request",
    createRequestBody: ({ profile: { playerId, name, faction, travel } }) => ({
      zendra_player_id: playerId,
      zendra_player_name: `${name} [${playerId}]`,
      faction_id: faction?.factionId,
      zendra_player_country: travel?.destination,
      app_info: appNameWithVersion,
    }),
    parseOutcome({ status }) {
      return status === 201
        ? { isAccepted: true, text: "Revive requested!" }
        : { isAccepted: false, text: this.failureText };
    },
    failureText:
      "There was an error contacting Nuke, try again later or contact them through Central Hospital's Discord server!",
  },
  uhc: {
    path: "/api/request",
    createRequestBody: ({ profile: { playerId, name, faction } }) => ({
      userID: playerId,
      userName: String(name),
      factionName: faction?.factionName,
      factionID: faction?.factionId,
      source: appNameWithVersion,
    }),
    parseOutcome({ status, body }, { price }) {
      if (status === 200) {
        return { isAccepted: true, text: `Request received by UHC!\n\nPlease pay your reviver ${price}!` };
      }
      return { isAccepted: false, text: readJsonObject(body).text("reason") };
    },
    failureText: "There was an error contacting UHC, try again later or contact them through UHC's Discord server!",
  },
  wtf: {
    path: "/wtfapi/revive",
    createRequestBody: ({ profile: { playerId, name, faction }, hospitalCountry }) => ({
      userID: String(playerId),
      userName: name,
      Faction: faction?.factionName,
      Country: hospitalCountry,
      requestChannel: appNameWithVersion,
    }),
    ...createParserAndFailureText(serviceLabels.wtf),
  },
  midnight: createSharedFormatReviveService(serviceLabels.midnight),
  wolverines: createSharedFormatReviveService(serviceLabels.wolverines),
  combat_ready: {
    path: "/",
    createRequestBody: ({ profile: { playerId, name, faction, travel } }) => ({
      userId: String(playerId),
      userName: name,
      faction: faction?.factionName,
      country: travel?.destination,
    }),
    ...createParserAndFailureText(serviceLabels.combat_ready, {
      403: "Your account is blacklisted from Combat Ready revive services. Contact CR leadership if you believe this is an error.",
    }),
  },
};

/** Whether the configuration has an address for this revive service. */
export const hasReviveServiceAddress = (name: ReviveServiceId): boolean => hasServiceAddress(`revive_${name}`);

/**
 * Returns the message for a request without a response. The service may have received the request, and a second one
 * could cost the user money again.
 */
export const getNoResponseText = (name: ReviveServiceId) =>
  `${serviceLabels[name]} hasn't answered, but may have received your request. Please wait before you ask again.`;

/** Whether the connection broke during the request, so that the service may have received it. */
const isBrokenConnectionError = (error: unknown) =>
  error instanceof PlatformError && ["ECONNRESET", "ECONNABORTED", "EPIPE"].includes(String(error.code));

/**
 * Sends one request for a revive, which may cost the user money, and returns the result. Never throws and never
 * retries.
 */
export async function callMedic(name: ReviveServiceId, request: ReviveRequest): Promise<ReviveOutcome> {
  const service = reviveServices[name];
  try {
    // Missing values are sent as null.
    const body = Object.entries(service.createRequestBody(request)).map(
      ([key, value]) => [key, value ?? null] as const,
    );
    const { status, text } = await requestService(`revive_${name}`, service.path, { body: writeJson(new Map(body)) });
    const outcome = service.parseOutcome({ status, body: text }, request);
    // Some services accept a request without a text that can be checked. A web page then says e.g. that the service is
    // closed.
    if (outcome.isAccepted && text.trimStart().startsWith("<")) throw new Error("The answer is a web page");
    return outcome;
  } catch (error) {
    log(`${name}: ${errorText(error)}`, "revive");
    if (name === "nuke") logErrorToCrashlytics("KUVO Crash at Nuke Revive Comm", error);
    const mayHaveArrived =
      hasErrorKind(error, "timeout") || hasErrorKind(error, "gone") || isBrokenConnectionError(error);
    return { isAccepted: false, text: mayHaveArrived ? getNoResponseText(name) : service.failureText };
  }
}
