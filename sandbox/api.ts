import { type JsonWritable, writeJson } from "../src/utils/exact_json.ts";
import { type ApiCall, createPaginationMetadata, GameApiError, getRequestedPlayer } from "./api_call.ts";
import type { ApiResponse, SelectionHandler, Subject } from "./subject.ts";
import { subjectList } from "./subjects/subjects.ts";
import { minuteSeconds } from "./times.ts";
import type { World } from "./world.ts";

export const maxCallsPerMinute = 100;

/** Merges the version 1 selections of all subjects for one section, such as "user". */
const getV1HandlersOfSection = (
  section: keyof NonNullable<Subject["v1Selections"]>,
): Record<string, SelectionHandler> =>
  Object.assign({}, ...subjectList.map(({ v1Selections }) => v1Selections?.[section]));
const v1SelectionHandlersBySection = new Map(
  (["user", "faction", "company", "zendra"] as const).map((section) => [
    section as string,
    getV1HandlersOfSection(section),
  ]),
);
const v2UserSelections: NonNullable<Subject["v2UserSelections"]> = Object.assign(
  {},
  ...subjectList.map((subject) => subject.v2UserSelections),
);
const v2Routes = subjectList.flatMap((subject) => subject.v2Routes ?? []);

const getRequestedSelections = ({ query }: ApiCall) => (query.get("selections") ?? "").split(",");

/** Handles "/SECTION/ID?selections=A,B" of API version 1. All selections are merged into one object. */
function handleV1(section: string, call: ApiCall): ApiResponse {
  const sectionSelections = v1SelectionHandlersBySection.get(section);
  if (!sectionSelections) throw new GameApiError(3);
  const reply: ApiResponse = {};
  for (const name of getRequestedSelections(call)) {
    const selection = Object.hasOwn(sectionSelections, name) ? sectionSelections[name] : undefined;
    if (!selection) throw new GameApiError(4);
    Object.assign(reply, selection(call));
  }
  return reply;
}

/**
 * Handles "/user" of API version 2. The request's parameter `legacy` lists the selections to return in the old format;
 * "*" means all. Without it, the local game's own setting applies.
 */
function handleV2User(call: ApiCall): ApiResponse {
  const callWithId = { ...call, id: call.query.get("id") ?? "" };
  const legacySelections = (call.query.get("legacy") || call.world.legacyFormatApiSelectionsCsv).split(",");
  const reply: ApiResponse = {};
  for (const name of getRequestedSelections(call)) {
    const selection = Object.hasOwn(v2UserSelections, name) ? v2UserSelections[name] : undefined;
    if (!selection) throw new GameApiError(4);
    if (getRequestedPlayer(callWithId) !== call.caller && !selection.isPublic) throw new GameApiError(7);
    const isOldFormat = legacySelections.includes(name) || legacySelections.includes("*");
    Object.assign(reply, (isOldFormat && selection.oldFormat ? selection.oldFormat : selection.newFormat)(callWithId));
  }
  return { ...reply, ...createPaginationMetadata() };
}

/** Handles a request to API version 2. The path comes without "/v2". */
function handleV2(path: string, call: ApiCall): ApiResponse {
  if (path === "/user") return handleV2User(call);
  for (const [pattern, createResponse] of v2Routes) {
    const pathMatch = pattern.exec(path);
    if (pathMatch) return createResponse({ ...call, id: pathMatch[1] ?? "" });
  }
  throw new GameApiError(3);
}

/** The local game's API. Game errors are part of the JSON response and have status 200. */
export class ApiServer {
  private readonly _world: World;
  private readonly _callTimesByKey = new Map<string, number[]>();

  constructor(world: World) {
    this._world = world;
  }

  handleRequest(path: string, query: URLSearchParams, authorization: string | undefined, siteAddress: string): string {
    try {
      return writeJson(this._createResponse(path, query, authorization, siteAddress));
    } catch (error) {
      if (!(error instanceof GameApiError)) throw error;
      return writeJson({ error: { code: error.code, error: error.message } });
    }
  }

  private _createResponse(
    path: string,
    query: URLSearchParams,
    authorization: string | undefined,
    siteAddress: string,
  ): JsonWritable {
    const isV2 = path.startsWith("/v2/");
    const key = (isV2 && /^ApiKey (.*)$/.exec(authorization ?? "")?.[1]) || (query.get("key") ?? "");
    if (!key) throw new GameApiError(1);
    const caller = this._world.getPlayerByKey(key);
    if (!caller) throw new GameApiError(2);
    this._enforceRateLimit(key);
    const call: ApiCall = { world: this._world, caller, id: "", query, siteAddress };
    if (isV2) return handleV2(path.slice(3), call);
    const [, section = "", id = ""] = /^\/(\w+)\/?(\d*)$/.exec(path) ?? [];
    return handleV1(section, { ...call, id });
  }

  /** Counts the call. Throws if the key has exceeded its limit within the last minute. */
  private _enforceRateLimit(key: string) {
    const now = this._world.clock.now();
    const recentCallTimes = (this._callTimesByKey.get(key) ?? []).filter(
      (at) => at <= now && at > now - minuteSeconds * 1000,
    );
    if (recentCallTimes.length >= maxCallsPerMinute) throw new GameApiError(5);
    this._callTimesByKey.set(key, [...recentCallTimes, now]);
  }
}
