/*
 * Adds the jail page's panel and two page scripts, one that filters rows and one that changes
 * links. Both scripts take their arguments from the `jailFilter` setting, but only the row filter
 * depends on its `enabled` field, so quick links work without it.
 */
import { the } from "../../../../config/registry.ts";
import { withKit } from "../../page/page_kit.ts";
import type { PageModule } from "../../page/page_module.ts";
import { whileOn } from "../../page/while_on.ts";
import { filterRows, type RowFilter } from "../filter_rows.ts";
import { JailPanel } from "./jail_panel.tsx";
import { quickLinks } from "./quick_links.ts";

export const jailModule = (): PageModule => ({ on: ["jail"], panel: { at: "top", View: JailPanel } });

export const jailFilterModule = whileOn({
  name: "jailFilter",
  on: ["jail"],
  given(): [RowFilter] | null {
    const filter = the("SettingsProvider").jailFilter;
    if (!filter.enabled) return null;
    const { levelMin, levelMax, timeMin, timeMax, scoreMin, scoreMax, excludeSelf } = filter;
    return [
      {
        rows: ".users-list > li",
        levels: [levelMin, levelMax],
        hours: [timeMin, timeMax],
        scores: [scoreMin, scoreMax],
        spared: excludeSelf ? the("UserController").playerName : "",
      },
    ];
  },
  run: withKit(filterRows),
});

export const quickJailModule = whileOn({
  name: "quickJail",
  on: ["jail"],
  given() {
    const { bailTicked, bustTicked } = the("SettingsProvider").jailFilter;
    const links = [...(bailTicked ? [".buy", ".bye"] : []), ...(bustTicked ? [".bust"] : [])];
    // The array becomes comma-separated text: with both options ticked, the selector ends in
    // `:is(.buy,.bye,.bust)`. With neither there is nothing to select, hence null.
    return links.length > 0 ? [`.users-list > li :is(${links})`] : null;
  },
  run: withKit(quickLinks),
});
