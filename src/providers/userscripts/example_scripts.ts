import { platform } from "../../platform/platform.ts";

/**
 * File names of the example scripts. Old stored lists refer to the examples by their position here (from 1), so removed
 * ones leave a gap.
 */
const exampleFileNamesWithoutExtension = [
  "bazaar_auto_pricing",
  null,
  "custom_race_presets",
  "custom_gym_ratios",
  "company_stock_order",
  "company_activity",
  null,
];

/**
 * Returns the URLs of the example scripts, with null for removed ones. All are null if the configuration has no base
 * URL.
 */
export function exampleScriptURLs(): (string | null)[] {
  const base = platform().config.serviceUrls.userscripts;
  return exampleFileNamesWithoutExtension.map((file) => (base && file ? `${base}/${file}.user.js` : null));
}
