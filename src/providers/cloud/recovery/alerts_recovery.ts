import { the } from "../../../config/registry.ts";
import { FirebaseUserModel } from "../../../models/profile/firebase_user_model.ts";
import type { CloudFields } from "../../../platform/cloud.ts";
import { platform } from "../../../platform/platform.ts";
import { isFailure } from "../../../platform/platform_error.ts";
import { inTime } from "../../../utils/in_time.ts";
import { errorText, log } from "../../../utils/log.ts";
import { firebaseFunctions } from "../firebase_functions.ts";
import type { RecoveryTrace } from "./recovery_trace.ts";

export interface AlertsRecoveryOutcome {
  clonedAlerts: boolean;
  snapshotRestored: boolean;
  /** Whose alerts were cloned. */
  sourceUid: string | null;
  /** The cloud couldn't be reached: there may be alerts all the same. */
  isAway: boolean;
}

const lookupMs = 6000;

const isUnreached = (error: unknown) => isFailure(error, "network") || isFailure(error, "timeout");

/** Gives a new cloud user the player's alerts: as this device kept them, else as the cloud knows them by their key. */
export async function tryRecoverAlerts(currentUid: string, trace: RecoveryTrace): Promise<AlertsRecoveryOutcome> {
  const none = { clonedAlerts: false, snapshotRestored: false, sourceUid: null, isAway: false };
  trace.logStep("ALERTS_RECOVERY_START", { currentUid });
  trace.logStep("ALERTS_TRYING_LOCAL_SNAPSHOT");
  const restored = await restoreFromLocalSnapshot().catch((error) => {
    none.isAway = isUnreached(error);
    trace.logStep("ALERTS_LOCAL_SNAPSHOT_ERROR", { error: errorText(error) });
    return false;
  });
  trace.logStep("ALERTS_LOCAL_SNAPSHOT_RESULT", { restored });
  if (restored) return { ...none, snapshotRestored: true };
  const { apiKey } = the("UserController");
  trace.logStep("ALERTS_TRYING_FIRESTORE_CLONE", { hasApiKey: apiKey !== "", hasUid: true });
  if (apiKey === "") {
    trace.logStep("ALERTS_CLONE_SKIPPED", { reason: "no_api_key" });
    return none;
  }
  try {
    const sourceUid = await cloneFromApiKey(apiKey, currentUid);
    trace.logStep("ALERTS_CLONE_RESULT", { hasClonedData: sourceUid !== null, sourceUid: sourceUid ?? "none" });
    return sourceUid === null ? none : { ...none, clonedAlerts: true, sourceUid, isAway: false };
  } catch (error) {
    trace.logStep("ALERTS_CLONE_ERROR", { error: errorText(error) });
    return { ...none, isAway: none.isAway || isUnreached(error) };
  }
}

async function restoreFromLocalSnapshot(): Promise<boolean> {
  const documents = the("FirestoreHelper");
  const snapshot = await documents.loadLocalSnapshot();
  return snapshot !== null && documents.applyAlertsFromPayload(FirebaseUserModel.toMap(snapshot));
}

/** The earlier user whose alerts the new one has now; null: there is none. */
async function cloneFromApiKey(apiKey: string, uid: string): Promise<string | null> {
  const lookUp = async () => {
    // By its key the cloud knows that the new user may have what the earlier one had.
    const own = { apiKey, platform: "android" };
    await platform()
      .cloud.writeDocument("players", uid, own, "merge")
      .catch((error) => {
        if (isUnreached(error)) throw error;
        log(`Auth recovery: Firestore player set error: ${errorText(error)}`);
      });
    return firebaseFunctions.lookupUserByApiKey(apiKey, uid);
  };
  // Only the question has a limit: alerts that are being written already are waited for, so that the player hears how it ended.
  const found = await inTime(lookUp(), lookupMs, new Error("The cloud didn't answer in time"));
  const data = found?.data as CloudFields | undefined;
  const sourceUid = String(found?.uid ?? "");
  if (typeof data !== "object" || data === null || sourceUid === "" || sourceUid === uid) return null;
  if (data.platform && data.platform !== "android") return null;
  // Another player may have signed in meanwhile.
  if (the("UserController").apiKey !== apiKey) return null;
  return (await the("FirestoreHelper").applyAlertsFromPayload(data)) ? sourceUid : null;
}
