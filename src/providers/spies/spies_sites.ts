import { the } from "../../config/registry.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import type { ServiceName } from "../../platform/service_names.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntries, saveUnreadable } from "../../services/stored_list.ts";
import {
  asList,
  asObject,
  JsonError,
  type JsonObject,
  type JsonValue,
  readJson,
  readJsonObject,
  writeJson,
} from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { fromOvikSpy, fromZendraStatsSpy, OvikSpyModel, type Spy, SpyElement } from "./spy.ts";

const unreadableFileName = "spies_unreadable";

/** How to fetch, parse and store the spies of one site. */
interface SpiesSite {
  name: string;
  /** Name of the site in the app's configuration. */
  service: ServiceName;
  /** Path of the request below the site's address. It contains the user's API key. */
  path(): string;
  /** Parses the site's response. Throws if it isn't a list of spies. `keep` stores the list. */
  parse(reply: string): { spies: Spy[]; keep(): Promise<void> };
  loadSpies(): Promise<Spy[]>;
  deleteSpies(): Promise<void>;
  loadFetchedAt(): Promise<number>;
  saveFetchedAt(ms: number): Promise<void>;
}

/** Returns whether the response is an error. An error may have status 200 and look like an empty list. */
const isErrorResponse = (reply: JsonObject | undefined) => reply?.get("status") === false || reply?.has("error");

/** Returns whether the value means "no spies": null or an empty list. */
const isEmptyValue = (value: JsonValue | undefined) => value === null || asList(value)?.length === 0;

/** Parses a list of spies and skips those that can't be parsed. Throws if none can be. */
function parseValidSpies<E, T>(entries: readonly E[], read: (entry: E) => T | undefined): T[] {
  const parseErrors: string[] = [];
  const models = entries.flatMap((entry) => {
    try {
      const model = read(entry);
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

const ovik: SpiesSite = {
  name: "Ovik",
  service: "ovik",
  path: () => `/api/v1/spies/?key=${encodeURIComponent(the("UserController").alternativeOvikKey)}`,
  parse(reply) {
    const json = readJson(reply);
    const players = isEmptyValue(json) ? null : [...(asObject(json)?.entries.values() ?? [])][0];
    const spiesById = isEmptyValue(players) ? [] : asObject(players);
    if (!spiesById || isErrorResponse(asObject(json))) throw new JsonError("no spies in the reply");
    const models = parseValidSpies([...spiesById], ([id, value]) => {
      const model = id === "" || isPlayerId(id) ? OvikSpyModel.read(value) : undefined;
      return model && { ...model, targetId: id || model.targetId };
    });
    const texts = models.map((model) => writeJson(OvikSpyModel.toJson(model)));
    return { spies: models.map(fromOvikSpy), keep: () => prefs.setOvikSpies(texts) };
  },
  loadSpies: async () =>
    (
      await readEntries(unreadableFileName, await prefs.getOvikSpies(), (entry) =>
        OvikSpyModel.fromJson(readJsonObject(entry)),
      )
    ).map(fromOvikSpy),
  deleteSpies: () => prefs.setOvikSpies([]),
  loadFetchedAt: prefs.getOvikSpiesTime,
  saveFetchedAt: prefs.setOvikSpiesTime,
};

const zendraStats: SpiesSite = {
  name: "Zendra Stats",
  service: "zendrastats",
  path: () => `/api/v1/${encodeURIComponent(the("UserController").alternativeZendraStatsKey)}/faction/spies`,
  parse(reply) {
    const json = readJsonObject(reply);
    if (isErrorResponse(json) || json.text("message").includes("Error"))
      throw new JsonError("the site answers with an error");
    const spies = isEmptyValue(json.get("spies")) ? [] : asList(json.get("spies"));
    // The list is also missing during the site's maintenance. The error keeps the old spies.
    if (!spies) throw new JsonError("no spies in the reply");
    const models = parseValidSpies(spies, SpyElement.read);
    const text = writeJson({
      status: json.get("status") ?? null,
      message: json.get("message"),
      user: json.get("user") ?? null,
      spies: models.map(SpyElement.toJson),
    });
    return { spies: models.map(fromZendraStatsSpy), keep: () => prefs.setZendraStatsSpies(text) };
  },
  async loadSpies() {
    const text = await prefs.getZendraStatsSpies();
    if (text === "") return [];
    try {
      const spies = asList(readJsonObject(text).get("spies") ?? []) ?? [];
      return (await readEntries(unreadableFileName, spies, SpyElement.read)).map(fromZendraStatsSpy);
    } catch {
      await saveUnreadable(unreadableFileName, text);
      return [];
    }
  },
  deleteSpies: () => prefs.setZendraStatsSpies(""),
  loadFetchedAt: prefs.getZendraStatsSpiesTime,
  saveFetchedAt: prefs.setZendraStatsSpiesTime,
};

export const spiesSites: Record<SpiesSource, SpiesSite> = { ovik, zendraStats };
