import { the } from "../../config/registry.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import type { OutsideServiceName } from "../../platform/outside_service_names.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntriesSavingUnreadable, saveUnreadableTextToFile } from "../../services/stored_list.ts";
import {
  JsonError,
  type JsonObject,
  type JsonValue,
  listOrUndefined,
  objectOrUndefined,
  readJson,
  readJsonObject,
  writeJson,
} from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { fromOvikSpy, fromZendraStatsSpy, OvikSpyModel, type Spy, SpyElement } from "./spy.ts";

const unreadableSpiesFileName = "spies_unreadable";

/** How to fetch, parse and store the spies of one site. */
interface SpiesSite {
  name: string;
  /** Name of the site in the app's configuration. */
  service: OutsideServiceName;
  /** Path of the request below the site's address. It contains the user's API key. */
  getRequestPath(): string;
  /** Parses the site's response. Throws if it isn't a list of spies. `saveParsedSpies` stores the list. */
  parseReply(reply: string): { spies: Spy[]; saveParsedSpies(): Promise<void> };
  loadStoredSpies(): Promise<Spy[]>;
  deleteStoredSpies(): Promise<void>;
  loadFetchedAt(): Promise<number>;
  saveFetchedAt(ms: number): Promise<void>;
}

/** Returns whether the response is an error. An error may have status 200 and look like an empty list. */
const isErrorResponse = (reply: JsonObject | undefined) => reply?.get("status") === false || reply?.hasValue("error");

/** Returns whether the value means "no spies": null or an empty list. */
const isEmptySpyList = (value: JsonValue | undefined) => value === null || listOrUndefined(value)?.length === 0;

/** Parses a list of spies and skips those that can't be parsed. Throws if none can be. */
function parseValidSpies<E, T>(entries: readonly E[], parseEntry: (entry: E) => T | undefined): T[] {
  const parseErrors: string[] = [];
  const models = entries.flatMap((entry) => {
    try {
      const model = parseEntry(entry);
      if (model === undefined) throw new JsonError("not a spy");
      return model;
    } catch (error) {
      parseErrors.push(errorText(error));
      return [];
    }
  });
  if (parseErrors.length > 0) log(`${parseErrors.length} of ${entries.length} spies can't be read: ${parseErrors[0]}`);
  if (parseErrors.length > 0 && models.length === 0) throw new JsonError("no spy can be read");
  return models;
}

const ovikSite: SpiesSite = {
  name: "Ovik",
  service: "ovik",
  getRequestPath: () => `/api/v1/spies/?key=${encodeURIComponent(the("UserController").alternativeOvikKey)}`,
  parseReply(reply) {
    const json = readJson(reply);
    const spiesJson = isEmptySpyList(json) ? null : [...(objectOrUndefined(json)?.entries.values() ?? [])][0];
    const spiesById = isEmptySpyList(spiesJson) ? [] : objectOrUndefined(spiesJson);
    if (!spiesById || isErrorResponse(objectOrUndefined(json))) throw new JsonError("no spies in the reply");
    const models = parseValidSpies([...spiesById], ([id, value]) => {
      const model = id === "" || isPlayerId(id) ? OvikSpyModel.readValueOrUndefined(value) : undefined;
      return model && { ...model, targetId: id || model.targetId };
    });
    const texts = models.map((model) => writeJson(OvikSpyModel.toJson(model)));
    return { spies: models.map(fromOvikSpy), saveParsedSpies: () => prefs.setOvikSpies(texts) };
  },
  loadStoredSpies: async () =>
    (
      await readEntriesSavingUnreadable(unreadableSpiesFileName, await prefs.getOvikSpies(), (entry) =>
        OvikSpyModel.fromJson(readJsonObject(entry)),
      )
    ).map(fromOvikSpy),
  deleteStoredSpies: () => prefs.setOvikSpies([]),
  loadFetchedAt: prefs.getOvikSpiesTime,
  saveFetchedAt: prefs.setOvikSpiesTime,
};

const zendraStatsSite: SpiesSite = {
  name: "Zendra Stats",
  service: "zendrastats",
  getRequestPath: () => `/api/v1/${encodeURIComponent(the("UserController").alternativeZendraStatsKey)}/faction/spies`,
  parseReply(reply) {
    const json = readJsonObject(reply);
    if (isErrorResponse(json) || json.text("message").includes("Error"))
      throw new JsonError("the site answers with an error");
    const spies = isEmptySpyList(json.get("spies")) ? [] : listOrUndefined(json.get("spies"));
    // Throws if the list is missing, as during the site's maintenance, so that the old spies are kept.
    if (!spies) throw new JsonError("no spies in the reply");
    const models = parseValidSpies(spies, SpyElement.readValueOrUndefined);
    const text = writeJson({
      status: json.get("status") ?? null,
      message: json.get("message"),
      user: json.get("user") ?? null,
      spies: models.map(SpyElement.toJson),
    });
    return { spies: models.map(fromZendraStatsSpy), saveParsedSpies: () => prefs.setZendraStatsSpies(text) };
  },
  async loadStoredSpies() {
    const text = await prefs.getZendraStatsSpies();
    if (text === "") return [];
    try {
      const spies = listOrUndefined(readJsonObject(text).get("spies") ?? []) ?? [];
      return (await readEntriesSavingUnreadable(unreadableSpiesFileName, spies, SpyElement.readValueOrUndefined)).map(
        fromZendraStatsSpy,
      );
    } catch {
      await saveUnreadableTextToFile(unreadableSpiesFileName, text);
      return [];
    }
  },
  deleteStoredSpies: () => prefs.setZendraStatsSpies(""),
  loadFetchedAt: prefs.getZendraStatsSpiesTime,
  saveFetchedAt: prefs.setZendraStatsSpiesTime,
};

export const spiesSites: Record<SpiesSource, SpiesSite> = { ovik: ovikSite, zendraStats: zendraStatsSite };
