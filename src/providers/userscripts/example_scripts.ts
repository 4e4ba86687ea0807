import { platform } from "../../platform/platform.ts";

/** By the number that older stored lists know each example by; some numbers are no longer in use. */
const files = [
  "bazaar_auto_pricing",
  null,
  "custom_race_presets",
  "custom_gym_ratios",
  "company_stock_order",
  "company_activity",
  null,
];

/** Addresses of the example scripts, with a gap for each number out of use. All are gaps where no address is configured. */
export function exampleScriptURLs(): (string | null)[] {
  const base = platform().config.services.userscripts;
  return files.map((file) => (base && file ? `${base}/${file}.user.js` : null));
}
