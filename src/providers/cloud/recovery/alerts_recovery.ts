import { the } from "../../../config/registry.ts";
import { FirebaseUserModel } from "../../../models/profile/firebase_user_model.ts";
import type { CloudFields } from "../../../platform/cloud.ts";
import { platform } from "../../../platform/platform.ts";
import { PlatformError } from "../../../platform/platform_error.ts";
import { errorText, log } from "../../../utils/log.ts";
import { firebaseFunctions } from "../firebase_functions.ts";
import type { RecoveryTrace } from "./recovery_trace.ts";

export interface AlertsRecoveryOutcome {
  /** Whether the alerts were copied from an earlier cloud user. */
  clonedAlerts: boolean;
  /** Whether the alerts were restored from this device's copy. */
  snapshotRestored: boolean;
  /** Id of the earlier cloud user whose alerts were copied; null: none were copied. */
  sourceUid: string | null;
  /** Whether the cloud couldn't be reached, so that there may still be alerts to recover. */
  isCloudUnreachable: boolean;
}

/** Returns whether the cloud was out of reach, overloaded or failed internally, so that a later request may succeed. */
function isTemporaryError(error: unknown): boolean {
  if (!(error instanceof PlatformError)) return false;
  // If the project has no such function or the app may not call it, the cloud sends a web page, which counts as a
  // network error.
  if (error.code === 403 || error.code === 404) return false;
  return ["network", "timeout", "gone"].includes(error.kind) || error.code === "INTERNAL" || Number(error.code) >= 500;
}

/**
 * Gives a new cloud user the player's alerts: from this device's copy, or otherwise from the earlier cloud user with
 * the same API key.
 */
export async function tryRecoverAlerts(currentUid: string, trace: RecoveryTrace): Promise<AlertsRecoveryOutcome> {
  const defaultOutcome = { clonedAlerts: false, snapshotRestored: false, sourceUid: null, isCloudUnreachable: false };
  trace.logStep("ALERTS_RECOVERY_START", { currentUid });
  trace.logStep("ALERTS_TRYING_LOCAL_SNAPSHOT");
  const restored = await restoreFromLocalSnapshot().catch((error) => {
    defaultOutcome.isCloudUnreachable = isTemporaryError(error);
    trace.logStep("ALERTS_LOCAL_SNAPSHOT_ERROR", { error: errorText(error) });
    return false;
  });
  trace.logStep("ALERTS_LOCAL_SNAPSHOT_RESULT", { restored });
  if (restored) return { ...defaultOutcome, snapshotRestored: true };
  const { apiKey } = the("UserController");
  trace.logStep("ALERTS_TRYING_FIRESTORE_CLONE", { hasApiKey: apiKey !== "", hasUid: true });
  if (apiKey === "") {
    trace.logStep("ALERTS_CLONE_SKIPPED", { reason: "no_api_key" });
    return defaultOutcome;
  }
  try {
    const sourceUid = await cloneAlertsByApiKey(apiKey, currentUid);
    trace.logStep("ALERTS_CLONE_RESULT", { hasClonedData: sourceUid !== null, sourceUid: sourceUid ?? "none" });
    return sourceUid === null
      ? defaultOutcome
      : { ...defaultOutcome, clonedAlerts: true, sourceUid, isCloudUnreachable: false };
  } catch (error) {
    trace.logStep("ALERTS_CLONE_ERROR", { error: errorText(error) });
    return { ...defaultOutcome, isCloudUnreachable: defaultOutcome.isCloudUnreachable || isTemporaryError(error) };
  }
}

async function restoreFromLocalSnapshot(): Promise<boolean> {
  const documents = the("FirestoreHelper");
  const snapshot = await documents.loadLocalSnapshot();
  return snapshot !== null && documents.applyAlertsFromPayload(FirebaseUserModel.toMap(snapshot));
}

/**
 * Copies the alerts of an earlier cloud user with the same API key. Returns that user's id, or null if there is none.
 */
async function cloneAlertsByApiKey(apiKey: string, uid: string): Promise<string | null> {
  // Writes the API key into the new user's document. The cloud compares it to decide whether the new user may get the
  // earlier user's alerts.
  const identityFields = { apiKey, platform: "android" };
  await platform()
    .cloud.writeDocument("players", uid, identityFields, "merge")
    .catch((error) => {
      if (isTemporaryError(error)) throw error;
      log(`Auth recovery: Firestore player set error: ${errorText(error)}`);
    });
  const earlierUser = await firebaseFunctions.lookupUserByApiKey(apiKey, uid);
  const data = earlierUser?.data as CloudFields | undefined;
  const sourceUid = String(earlierUser?.uid ?? "");
  if (typeof data !== "object" || data === null || sourceUid === "" || sourceUid === uid) return null;
  if (data.platform && data.platform !== "android") return null;
  // Stops if another player has signed in meanwhile.
  if (the("UserController").apiKey !== apiKey) return null;
  return (await the("FirestoreHelper").applyAlertsFromPayload(data)) ? sourceUid : null;
}
