import { the } from "../../../../config/registry.ts";
import type { PageModule } from "../../page/page_module.ts";
import { wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";
import { filterRows, type RowFilterConditions } from "../panels/filter_rows.ts";
import { JailPanel } from "./jail_panel.tsx";
import { makeLinksSkipConfirmation } from "./quick_links.ts";

export const jailPanelModule = (): PageModule => ({
  gamePagesWithPanelAndButton: ["jail"],
  panel: { position: "top", View: JailPanel },
});

export const jailFilterModule = defineScriptModule({
  uniqueScriptName: "jailFilter",
  gamePages: ["jail"],
  getArgumentsIfEnabled(): [RowFilterConditions] | null {
    const filter = the("SettingsProvider").jailFilter;
    if (!filter.enabled) return null;
    const { levelMin, levelMax, timeMin, timeMax, scoreMin, scoreMax, excludeSelf } = filter;
    return [
      {
        rowSelector: ".users-list > li",
        levelRange: [levelMin, levelMax],
        remainingHoursRange: [timeMin, timeMax],
        scoreRange: [scoreMin, scoreMax],
        alwaysShownName: excludeSelf ? the("UserController").playerName : "",
      },
    ];
  },
  pageScript: wrapScriptWithHelpers(filterRows),
});

export const quickBailAndBustModule = defineScriptModule({
  uniqueScriptName: "quickJail",
  gamePages: ["jail"],
  getArgumentsIfEnabled() {
    const { bailTicked, bustTicked } = the("SettingsProvider").jailFilter;
    const linkSelectors = [...(bailTicked ? [".buy", ".bye"] : []), ...(bustTicked ? [".bust"] : [])];
    return linkSelectors.length > 0 ? [`.users-list > li :is(${linkSelectors})`] : null;
  },
  pageScript: wrapScriptWithHelpers(makeLinksSkipConfirmation),
});
