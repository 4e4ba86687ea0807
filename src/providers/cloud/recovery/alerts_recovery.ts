import { the } from "../../../config/registry.ts";
import { FirebaseUserModel } from "../../../models/profile/firebase_user_model.ts";
import type { CloudFields } from "../../../platform/cloud.ts";
import { platform } from "../../../platform/platform.ts";
import { hasErrorKind } from "../../../platform/platform_error.ts";
import { errorText, log } from "../../../utils/log.ts";
import { withTimeout } from "../../../utils/with_timeout.ts";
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

const maxEarlierUserLookupMs = 6000;

const isUnreachableError = (error: unknown) => hasErrorKind(error, "network") || hasErrorKind(error, "timeout");

/**
 * Gives a new cloud user the player's alerts: from this device's copy, or otherwise from the earlier cloud user with
 * the same API key.
 */
export async function tryRecoverAlerts(currentUid: string, trace: RecoveryTrace): Promise<AlertsRecoveryOutcome> {
  const defaultOutcome = { clonedAlerts: false, snapshotRestored: false, sourceUid: null, isCloudUnreachable: false };
  trace.logStep("ALERTS_RECOVERY_START", { currentUid });
  trace.logStep("ALERTS_TRYING_LOCAL_SNAPSHOT");
  const restored = await restoreFromLocalSnapshot().catch((error) => {
    defaultOutcome.isCloudUnreachable = isUnreachableError(error);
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
    return { ...defaultOutcome, isCloudUnreachable: defaultOutcome.isCloudUnreachable || isUnreachableError(error) };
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
  const findEarlierUser = async () => {
    // Writes the API key into the new user's document. The cloud compares it to decide whether the new user may get the
    // earlier user's alerts.
    const identityFields = { apiKey, platform: "android" };
    await platform()
      .cloud.writeDocument("players", uid, identityFields, "merge")
      .catch((error) => {
        if (isUnreachableError(error)) throw error;
        log(`Auth recovery: Firestore player set error: ${errorText(error)}`);
      });
    return firebaseFunctions.lookupUserByApiKey(apiKey, uid);
  };
  // Limits only the time of the search. Once alerts are being written, the result is awaited, so that the player is
  // told the right outcome.
  const earlierUser = await withTimeout(
    findEarlierUser(),
    maxEarlierUserLookupMs,
    new Error("The cloud didn't answer in time"),
  );
  const data = earlierUser?.data as CloudFields | undefined;
  const sourceUid = String(earlierUser?.uid ?? "");
  if (typeof data !== "object" || data === null || sourceUid === "" || sourceUid === uid) return null;
  if (data.platform && data.platform !== "android") return null;
  // Stops if another player has signed in meanwhile.
  if (the("UserController").apiKey !== apiKey) return null;
  return (await the("FirestoreHelper").applyAlertsFromPayload(data)) ? sourceUid : null;
}
