import { the } from "../../config/registry.ts";
import { bool, int, mapOf, nullable, record, required, text, withDefault } from "../../models/record.ts";
import type { OutsideServiceName } from "../../platform/outside_service_names.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { hasServiceAddress, requestService } from "../../services/outside_service.ts";
import { clock } from "../../utils/clock.ts";
import { JsonError, readJsonObject } from "../../utils/exact_json.ts";
import { redactSecrets } from "../../utils/log.ts";
import { findErrorResultInReply } from "../strength/ovik_estimate.ts";
import { type NerveSiteId, nerveReplyCachesBySite } from "./nerve_reply_cache.ts";

/**
 * Natural nerve bar values by player id, for the members of the user's faction. Members who don't share theirs are
 * missing.
 */
export type NaturalNerveByPlayerId = Record<string, number>;

/** An error that a site reports in its response. */
class SiteReportedError extends Error {}

const OvikReply = record({ members: required(mapOf(record({ nnb: nullable(int), nnb_share: nullable(int) }))) });
const ZendraStatsReply = record({
  status: withDefault(bool, false),
  message: withDefault(text, ""),
  members: withDefault(mapOf(record({ natural_nerve: nullable(int) })), () => new Map()),
});

interface NerveSite {
  /** Name of the site in the app's configuration. */
  service: OutsideServiceName;
  /** Path of the request below the site's address. It contains the user's API key. */
  getRequestPath(): string;
  parseMemberNerves(reply: string): [id: string, nerve: number | null][];
}

const nerveSitesById: Record<NerveSiteId, NerveSite> = {
  ovik: {
    service: "ovik",
    getRequestPath: () =>
      `/api/v1/faction/members/?key=${encodeURIComponent(the("UserController").alternativeOvikKey)}`,
    parseMemberNerves(reply) {
      const json = readJsonObject(reply);
      const errorReply = json.hasValue("members") ? undefined : findErrorResultInReply(json);
      if (errorReply) throw new SiteReportedError(errorReply.error);
      const { members } = OvikReply.fromJson(json);
      return Array.from(members, ([id, { nnb, nnbShare }]) => [id, nnbShare === 1 ? nnb : null]);
    },
  },
  zendraStats: {
    service: "zendrastats",
    getRequestPath: () =>
      `/api/v2/${encodeURIComponent(the("UserController").alternativeZendraStatsKey)}/faction/crimes`,
    parseMemberNerves(reply) {
      const { status, message, members } = ZendraStatsReply.fromJson(readJsonObject(reply));
      if (!status) throw new SiteReportedError(message || "it gives no reason");
      return Array.from(members, ([id, { naturalNerve }]) => [id, naturalNerve]);
    },
  },
};

const replyCacheMs = 2 * 3_600_000;
const requestTimeoutMs = 15_000;

const toNaturalNerveByPlayerId = (members: [string, number | null][]): NaturalNerveByPlayerId =>
  Object.fromEntries(members.flatMap(([id, nerve]) => (nerve === null ? [] : [[id, nerve]])));

/** Returns whether this installation has an address for the site. */
export const hasNerveSourceAddress = (source: NerveSiteId): boolean =>
  hasServiceAddress(nerveSitesById[source].service);

/**
 * Returns the natural nerve of the faction's members from the chosen site, or from a saved response that is less than
 * two hours old. Rejects with the reason as the end of a sentence about the site, e.g. "it can't be reached".
 */
export async function fetchFactionMembersNaturalNerve(source: NerveSiteId): Promise<NaturalNerveByPlayerId> {
  const { service, getRequestPath, parseMemberNerves } = nerveSitesById[source];
  const cache = nerveReplyCachesBySite[source];
  if (clock.getMsSince(await cache.loadReplyTime()) < replyCacheMs) {
    try {
      return toNaturalNerveByPlayerId(parseMemberNerves(await cache.loadReply()));
    } catch {
      // Ignores a damaged saved response. The next request replaces it.
    }
  }
  const requestPath = getRequestPath();
  try {
    const { text: reply } = await requestService(service, requestPath, { timeoutMs: requestTimeoutMs });
    const members = parseMemberNerves(reply);
    // Saves the response only if the user's API key hasn't changed during the request.
    if (requestPath === getRequestPath()) {
      await cache.saveReply(reply);
      await cache.saveReplyTime(clock.now());
    }
    return toNaturalNerveByPlayerId(members);
  } catch (error) {
    throw new Error(describeError(error));
  }
}

function describeError(error: unknown): string {
  if (error instanceof SiteReportedError) return redactSecrets(error.message);
  if (error instanceof JsonError) return "its answer can't be read";
  if (!(error instanceof PlatformError)) return "something went wrong";
  return error.kind === "timeout" ? "it doesn't answer in time" : "it can't be reached";
}
