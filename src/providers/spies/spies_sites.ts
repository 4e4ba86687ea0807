import { the } from "../../config/registry.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import type { ServiceName } from "../../platform/service_names.ts";
import { prefs } from "../../services/prefs.ts";
import { keepUnreadable, readableOf } from "../../services/stored_list.ts";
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
import { OvikSpyModel, type Spy, SpyElement, spyOfOvik, spyOfZendraStats } from "./spy.ts";

const unreadable = "spies_unreadable";

/** Where a faction's spies come from: what to ask, how to read the reply, and how it is kept. */
interface Site {
  name: string;
  /** As the configuration calls it. */
  service: ServiceName;
  /** Below the site's address; it holds the player's key. */
  path(): string;
  /** Throws when the reply isn't a list of spies. `keep` stores it. */
  read(reply: string): { spies: Spy[]; keep(): Promise<void> };
  stored(): Promise<Spy[]>;
  forget(): Promise<void>;
  fetchedAt(): Promise<number>;
  keepFetchedAt(ms: number): Promise<void>;
}

/** It may come with status 200, and otherwise look like an answer without spies. */
const isRefusal = (reply: JsonObject | undefined) => reply?.get("status") === false || reply?.has("error");

/** Both stand for no spies. */
const isNone = (value: JsonValue | undefined) => value === null || asList(value)?.length === 0;

/** One that can't be read costs only itself, unless none can. */
function readSome<E, T>(entries: readonly E[], read: (entry: E) => T | undefined): T[] {
  const faults: string[] = [];
  const models = entries.flatMap((entry) => {
    try {
      const model = read(entry);
      if (model === undefined) throw new JsonError("not a spy");
      return model;
    } catch (error) {
      faults.push(errorText(error));
      return [];
    }
  });
  if (faults.length > 0) log(`${faults.length} of ${entries.length} spies can't be read: ${faults[0]}`);
  if (faults.length > 0 && models.length === 0) throw new JsonError("no spy can be read");
  return models;
}

const ovik: Site = {
  name: "Ovik",
  service: "ovik",
  path: () => `/api/v1/spies/?key=${encodeURIComponent(the("UserController").alternativeOvikKey)}`,
  read(reply) {
    const json = readJson(reply);
    const players = isNone(json) ? null : [...(asObject(json)?.entries.values() ?? [])][0];
    const byId = isNone(players) ? [] : asObject(players);
    if (!byId || isRefusal(asObject(json))) throw new JsonError("no spies in the reply");
    const models = readSome([...byId], ([id, value]) => {
      const model = id === "" || isPlayerId(id) ? OvikSpyModel.read(value) : undefined;
      return model && { ...model, targetId: id || model.targetId };
    });
    const texts = models.map((model) => writeJson(OvikSpyModel.toJson(model)));
    return { spies: models.map(spyOfOvik), keep: () => prefs.setOvikSpies(texts) };
  },
  stored: async () =>
    (await readableOf(unreadable, await prefs.getOvikSpies(), (one) => OvikSpyModel.fromJson(readJsonObject(one)))).map(
      spyOfOvik,
    ),
  forget: () => prefs.setOvikSpies([]),
  fetchedAt: prefs.getOvikSpiesTime,
  keepFetchedAt: prefs.setOvikSpiesTime,
};

const zendraStats: Site = {
  name: "Zendra Stats",
  service: "zendrastats",
  path: () => `/api/v1/${encodeURIComponent(the("UserController").alternativeZendraStatsKey)}/faction/spies`,
  read(reply) {
    const json = readJsonObject(reply);
    if (isRefusal(json) || json.text("message").includes("Error"))
      throw new JsonError("the site answers with an error");
    const spies = isNone(json.get("spies")) ? [] : asList(json.get("spies"));
    // Also while the site is being mended: what is there stays.
    if (!spies) throw new JsonError("no spies in the reply");
    const models = readSome(spies, SpyElement.read);
    const text = writeJson({
      status: json.get("status") ?? null,
      message: json.get("message"),
      user: json.get("user") ?? null,
      spies: models.map(SpyElement.toJson),
    });
    return { spies: models.map(spyOfZendraStats), keep: () => prefs.setZendraStatsSpies(text) };
  },
  async stored() {
    const text = await prefs.getZendraStatsSpies();
    if (text === "") return [];
    try {
      const spies = asList(readJsonObject(text).get("spies") ?? []) ?? [];
      return (await readableOf(unreadable, spies, SpyElement.read)).map(spyOfZendraStats);
    } catch {
      await keepUnreadable(unreadable, text);
      return [];
    }
  },
  forget: () => prefs.setZendraStatsSpies(""),
  fetchedAt: prefs.getZendraStatsSpiesTime,
  keepFetchedAt: prefs.setZendraStatsSpiesTime,
};

export const sites: Record<SpiesSource, Site> = { ovik, zendraStats };
