import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import type { PageModule } from "../../page/page_module.ts";
import { wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";
import { filterRows, type RowFilterConditions } from "../panels/filter_rows.ts";
import { FoldingPanel } from "../panels/folding_panel.tsx";
import { PanelSlider, PanelSwitch } from "../panels/panel_rows.tsx";

const BountyFilterPanel = observer(() => {
  const settings = the("SettingsProvider");
  const { levelMax, removeRed } = settings.bountiesFilter;
  const updateFilter = (part: Partial<typeof settings.bountiesFilter>) => {
    settings.bountiesFilter = { ...settings.bountiesFilter, ...part };
  };
  return (
    <FoldingPanel
      title="BOUNTIES"
      leftSummaryWhenClosed={
        <>
          Max level: <b>{levelMax}</b>
        </>
      }
      rightSummaryWhenClosed={
        <>
          Unavailable: <b>{removeRed ? "hide" : "show"}</b>
        </>
      }
    >
      <PanelSlider
        label="Max level"
        value={levelMax}
        min={1}
        max={100}
        onChange={(level) => updateFilter({ levelMax: level })}
      />
      <PanelSwitch
        label="Hide unavailable (red) targets"
        value={removeRed}
        onChange={(on) => updateFilter({ removeRed: on })}
      />
    </FoldingPanel>
  );
});

export const bountiesPanelModule = (): PageModule => ({
  gamePagesWithPanelAndButton: ["bounties"],
  panel: { position: "top", View: BountyFilterPanel },
});

export const bountiesFilterModule = defineScriptModule({
  uniqueScriptName: "bountiesFilter",
  gamePages: ["bounties"],
  getArgumentsIfEnabled(): [RowFilterConditions] | null {
    const { levelMax, removeRed } = the("SettingsProvider").bountiesFilter;
    return [
      {
        rowSelector: ".bounties-list > li:not(.clear)",
        levelRange: [0, levelMax],
        disqualifyingContentSelector: removeRed ? ".user-red-status, .user-blue-status" : "",
      },
    ];
  },
  pageScript: wrapScriptWithHelpers(filterRows),
});
