import { the } from "../../../../config/registry.ts";
import { type Crime, QuickCrime } from "../../../../models/page_tools/crimes.ts";
import { readJsonObject, writeJson } from "../../../../utils/exact_json.ts";

function read(text: string): Crime | undefined {
  try {
    return QuickCrime.fromJson(readJsonObject(text));
  } catch {
    return undefined;
  }
}

/** Those that the player has chosen, in the order of their nerve. */
export const quickCrimes = (): readonly Crime[] =>
  the("SettingsProvider").quickCrimeTexts.flatMap((text) => read(text) ?? []);

export function chooseQuickCrimes(chosen: readonly Crime[]) {
  const settings = the("SettingsProvider");
  // Another version may know them.
  const unreadable = settings.quickCrimeTexts.filter((text) => !read(text));
  settings.quickCrimeTexts = [...chosen.map((crime) => writeJson(QuickCrime.toJson(crime))), ...unreadable];
}
