import { the } from "../../../../config/registry.ts";
import { type Crime, QuickCrimeConverter } from "../../../../models/page_tools/crimes.ts";
import { readJsonObject, writeJson } from "../../../../utils/exact_json.ts";

function parseStoredCrimeJson(text: string): Crime | undefined {
  try {
    return QuickCrimeConverter.fromJson(readJsonObject(text));
  } catch {
    return undefined;
  }
}

/** Returns the crimes that the user has chosen, ordered by nerve. */
export const getQuickCrimes = (): readonly Crime[] =>
  the("SettingsProvider").quickCrimeTexts.flatMap((text) => parseStoredCrimeJson(text) ?? []);

export function saveQuickCrimes(chosen: readonly Crime[]) {
  const settings = the("SettingsProvider");
  // Keeps stored crimes that this version of the app doesn't know, as another version may.
  const unreadableTexts = settings.quickCrimeTexts.filter((text) => !parseStoredCrimeJson(text));
  settings.quickCrimeTexts = [
    ...chosen.map((crime) => writeJson(QuickCrimeConverter.toJson(crime))),
    ...unreadableTexts,
  ];
}
