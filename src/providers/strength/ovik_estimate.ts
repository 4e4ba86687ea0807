import { the } from "../../config/registry.ts";
import { int, nullable, type RecordOf, record, text } from "../../models/record.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { requestService, type ServiceResponse } from "../../services/outside_service.ts";
import { type JsonObject, objectOrUndefined, readJsonObject, textOrUndefined } from "../../utils/exact_json.ts";
import { errorText, log, redactSecrets } from "../../utils/log.ts";

const requestTimeoutMs = 15_000;

/** The Ovik site's estimate of a player's battle stats, based on their fights. */
export const OvikEstimate = record({
  total: nullable(int),
  score: nullable(int),
  type: nullable(text),
  skewness: nullable(int),
  timestamp: nullable(int),
  version: nullable(int),
});
export type OvikEstimate = RecordOf<typeof OvikEstimate>;

/**
 * Returns whether the Ovik site can be asked for estimates: the user and remote configuration allow it, and the host's
 * configuration contains the site's address.
 */
export function isOvikEnabledWithAddress(): boolean {
  const { ovikStatsEnabledStatus, ovikStatsEnabledStatusRemoteConfig } = the("SettingsProvider");
  const { ovik } = platform().config.serviceUrls;
  return ovikStatsEnabledStatus !== 0 && ovikStatsEnabledStatusRemoteConfig && ovik !== undefined;
}

const missingDataErrorResult = { error: "Error: missing data!" };

/**
 * Returns the error that a response of the Ovik site reports, as `{ error: text }`, or undefined if there is none.
 * Removes the API key from the text, because the site may quote the request.
 */
export function findErrorResultInReply(json: JsonObject) {
  const error = json.get("error");
  const text = textOrUndefined(error) ?? textOrUndefined(objectOrUndefined(error)?.get("error"));
  return text === undefined ? undefined : { error: redactSecrets(text) };
}

/**
 * Fetches the estimate of a player's battle stats. Resolves to an error text for the user if that fails; never rejects.
 */
export async function fetchOvikEstimate(playerId: number): Promise<OvikEstimate | { error: string }> {
  const key = encodeURIComponent(the("UserController").alternativeOvikKey);
  let reply: ServiceResponse;
  try {
    reply = await requestService("ovik", `/api/v1/bs/${playerId}/?key=${key}`, { timeoutMs: requestTimeoutMs });
  } catch (error) {
    log(`Ovik Stats: ${errorText(error)}`);
    const isTimeout = hasErrorKind(error, "timeout");
    return { error: isTimeout ? "Error: connection timed out (OVIK is not responding on time)" : "Network Error" };
  }
  const { status, text: responseText } = reply;
  const statusError = { error: `Error: status code ${status}` };
  if (status !== 200 && status !== 400) return statusError;
  try {
    const json = readJsonObject(responseText);
    if (status === 400 || json.hasValue("error"))
      return findErrorResultInReply(json) ?? (status === 400 ? statusError : missingDataErrorResult);
    const estimate = json.object(String(playerId), null);
    return estimate ? OvikEstimate.fromJson(estimate) : missingDataErrorResult;
  } catch (error) {
    log(`Ovik Stats: ${errorText(error)}`);
    return status === 400 ? statusError : { error: "Error decoding OVIK Stats response" };
  }
}
