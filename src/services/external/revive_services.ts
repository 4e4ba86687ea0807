import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { isFailure, PlatformError } from "../../platform/platform_error.ts";
import { readJsonObject, type Writable, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { askSite, isConfigured } from "../outside_site.ts";

/** In the order in which players are offered them. */
export const reviveServiceNames = ["nuke", "uhc", "wtf", "midnight", "wolverines", "combat_ready"] as const;
export type ReviveServiceName = (typeof reviveServiceNames)[number];

const labels: Record<ReviveServiceName, string> = {
  nuke: "Nuke",
  uhc: "UHC",
  wtf: "WTF",
  midnight: "Midnight X",
  wolverines: "The Wolverines",
  combat_ready: "Combat Ready",
};
export const reviveServiceLabel = (name: ReviveServiceName): string => labels[name];

export interface Outcome {
  done: boolean;
  text: string;
}

/** Whom a service is to revive. */
export type Patient = Pick<OwnProfileExtended, "playerId" | "name" | "faction" | "travel" | "status">;

interface Request {
  profile: Patient;
  /** Where the player lies, by the status. */
  place: string;
  /** What a revive costs, as the player was told. */
  price: string;
}

interface Reply {
  status: number;
  body: string;
}

interface Service {
  path: string;
  body(request: Request): Record<string, Writable>;
  /** May throw when the reply isn't what the service should send. */
  outcome(reply: Reply, request: Request): Outcome;
  failed: string;
}

/** The services know the app by this text and refuse others. */
const source = "Zendra Kuvo v3.14.3";

const unknownError = (name: string) => `Error: an unknown error has occurred, please report this to ${name} leadership`;

/** A service that answers with a message for the player; `fixed` replaces that of some statuses. */
function messenger(name: string, fixed: Record<number, string> = {}): Pick<Service, "outcome" | "failed"> {
  const failed = unknownError(name);
  return {
    failed,
    outcome({ status, body }) {
      const message = readJsonObject(body).text("message", null);
      const done = status === 200;
      const text = { ...fixed, 500: failed }[status] ?? message;
      return { done, text: text ?? (done ? `Request has been sent to ${name}.` : failed) };
    },
  };
}

/** Two services share a vendor's form and its statuses. */
function vendor(name: string): Service {
  const failed = unknownError(name);
  const refusals: Record<number, string> = {
    400: "Error: bad payload sent",
    401: `Error: request denied, please contact ${name} leadership`,
    403: "Error: blocked by vendor",
    429: "Error: you have already submitted a request to be revived",
    499: `Error: outdated model, please contact ${name} leadership`,
  };
  return {
    path: "/request",
    failed,
    body: ({ profile: { playerId, name: username } }) => ({
      vendor: name,
      zendraid: playerId,
      username,
      source,
      type: "revive",
    }),
    outcome({ status, body }, { price }) {
      if (status !== 200) return { done: false, text: refusals[status] ?? failed };
      const text = readJsonObject(body).bool("contract")
        ? `Contract request has been sent to ${name}. Thank you!`
        : `Request has been sent to ${name}. Please pay your reviver ${price}. Thank you!`;
      return { done: true, text };
    },
  };
}

const services: Record<ReviveServiceName, Service> = {
  nuke: {
    path: "/api/revive-request",
    body: ({ profile: { playerId, name, faction, travel } }) => ({
      zendra_player_id: playerId,
      zendra_player_name: `${name} [${playerId}]`,
      faction_id: faction?.factionId,
      zendra_player_country: travel?.destination,
      app_info: source,
    }),
    outcome({ status }) {
      return status === 201 ? { done: true, text: "Revive requested!" } : { done: false, text: this.failed };
    },
    failed:
      "There was an error contacting Nuke, try again later or contact them through Central Hospital's Discord server!",
  },
  uhc: {
    path: "/api/request",
    body: ({ profile: { playerId, name, faction } }) => ({
      userID: playerId,
      userName: String(name),
      factionName: faction?.factionName,
      factionID: faction?.factionId,
      source,
    }),
    outcome({ status, body }, { price }) {
      if (status === 200) {
        return { done: true, text: `Request received by UHC!\n\nPlease pay your reviver ${price}!` };
      }
      return { done: false, text: readJsonObject(body).text("reason") };
    },
    failed: "There was an error contacting UHC, try again lateror contact them through UHC's Discordserver!",
  },
  wtf: {
    path: "/wtfapi/revive",
    body: ({ profile: { playerId, name, faction }, place }) => ({
      userID: String(playerId),
      userName: name,
      Faction: faction?.factionName,
      Country: place,
      requestChannel: source,
    }),
    ...messenger(labels.wtf),
  },
  midnight: vendor(labels.midnight),
  wolverines: vendor(labels.wolverines),
  combat_ready: {
    path: "/",
    body: ({ profile: { playerId, name, faction, travel } }) => ({
      userId: String(playerId),
      userName: name,
      faction: faction?.factionName,
      country: travel?.destination,
    }),
    ...messenger(labels.combat_ready, {
      403: "Your account is blacklisted from Combat Ready revive services. Contact CR leadership if you believe this is an error.",
    }),
  },
};

/** False: the configuration has no address for it. */
export const hasReviveService = (name: ReviveServiceName): boolean => isConfigured(`revive_${name}`);

/** The request may have arrived all the same, and a second one would cost the player again. */
export const unansweredText = (name: ReviveServiceName) =>
  `${labels[name]} hasn't answered, but may have received your request. Please wait before you ask again.`;

/** The connection was there and broke: nobody knows what had gone over it by then. */
const isBroken = (error: unknown) =>
  error instanceof PlatformError && ["ECONNRESET", "ECONNABORTED", "EPIPE"].includes(String(error.code));

/** Sends one request, which may cost the player money, and tells what came of it. Never throws and never asks twice. */
export async function callMedic(name: ReviveServiceName, request: Request): Promise<Outcome> {
  const service = services[name];
  try {
    // A missing value is sent as null.
    const body = Object.entries(service.body(request)).map(([key, value]) => [key, value ?? null] as const);
    const { status, text } = await askSite(`revive_${name}`, service.path, { body: writeJson(new Map(body)) });
    return service.outcome({ status, body: text }, request);
  } catch (error) {
    log(`${name}: ${errorText(error)}`, "revive");
    if (name === "nuke") logErrorToCrashlytics("KUVO Crash at Nuke Revive Comm", error);
    const isUnknown = isFailure(error, "timeout") || isFailure(error, "gone") || isBroken(error);
    return { done: false, text: isUnknown ? unansweredText(name) : service.failed };
  }
}
