import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { prefs } from "../../../services/prefs.ts";
import { readJson, toPlainValue, writeJson } from "../../../utils/exact_json.ts";

/**
 * Loads the rest of the user's series of attacks; null if there is none. The series is stored as a setting, so that it
 * continues after a reload of the app and on the user's other devices.
 */
export async function loadSavedSeries(): Promise<ChainingPayload | null> {
  const seriesJson = await prefs.getAttackSeries();
  return seriesJson === "" ? null : (toPlainValue(readJson(seriesJson)) as ChainingPayload);
}

/** Returns the setting's value for a series. */
export const toSavedSeries = (series: ChainingPayload | null) => (series ? writeJson({ ...series }) : "");
