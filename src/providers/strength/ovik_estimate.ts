import { the } from "../../config/registry.ts";
import { int, maybe, type RecordOf, record, text } from "../../models/record.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { askSite, type SiteAnswer } from "../../services/outside_site.ts";
import { asObject, asText, type JsonObject, readJsonObject } from "../../utils/exact_json.ts";
import { errorText, log, withoutSecrets } from "../../utils/log.ts";

const limitMs = 15_000;

/** What the Ovik site makes of a player's fights. */
export const OvikEstimate = record({
  total: maybe(int),
  score: maybe(int),
  type: maybe(text),
  skewness: maybe(int),
  timestamp: maybe(int),
  version: maybe(int),
});
export type OvikEstimate = RecordOf<typeof OvikEstimate>;

/** Whether the player wants it, the server allows it and there is somebody to ask. */
export function mayAskOvik(): boolean {
  const { ovikStatsEnabledStatus, ovikStatsEnabledStatusRemoteConfig } = the("SettingsProvider");
  const { ovik } = platform().config.services;
  return ovikStatsEnabledStatus !== 0 && ovikStatsEnabledStatusRemoteConfig && ovik !== undefined;
}

const noData = { error: "Error: missing data!" };

/** The site's own words, bare or in an object. They may quote what it was asked, and with it the key. */
export function refusalIn(json: JsonObject) {
  const error = json.get("error");
  const text = asText(error) ?? asText(asObject(error)?.get("error"));
  return text === undefined ? undefined : { error: withoutSecrets(text) };
}

/** The estimate, or what to tell the player instead. It never fails. */
export async function askOvikEstimate(playerId: number): Promise<OvikEstimate | { error: string }> {
  const key = encodeURIComponent(the("UserController").alternativeOvikKey);
  let reply: SiteAnswer;
  try {
    reply = await askSite("ovik", `/api/v1/bs/${playerId}/?key=${key}`, { totalMs: limitMs });
  } catch (error) {
    log(`Ovik Stats: ${errorText(error)}`);
    const isLate = isFailure(error, "timeout");
    return { error: isLate ? "Error: connection timed out (OVIK is not responding on time)" : "Network Error" };
  }
  const { status, text: told } = reply;
  const other = { error: `Error: status code ${status}` };
  if (status !== 200 && status !== 400) return other;
  try {
    const json = readJsonObject(told);
    if (status === 400 || json.has("error")) return refusalIn(json) ?? (status === 400 ? other : noData);
    const estimate = json.object(String(playerId), null);
    return estimate ? OvikEstimate.fromJson(estimate) : noData;
  } catch (error) {
    log(`Ovik Stats: ${errorText(error)}`);
    return status === 400 ? other : { error: "Error decoding OVIK Stats response" };
  }
}
