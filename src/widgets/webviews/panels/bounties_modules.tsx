/*
 * Gives the bounties page a panel with filter controls and a script that hides rows of its list.
 * The two halves meet only in the `bountiesFilter` setting: the panel writes it, and the script
 * module turns it into the argument for `filterRows`, which runs in the page.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import type { PageModule } from "../page/page_module.ts";
import { bindPageScriptHelpers } from "../page/page_script_helpers.ts";
import { defineScriptModule } from "../page/script_module.ts";
import { filterRows, type RowFilter } from "./filter_rows.ts";
import { FoldingPanel } from "./folding_panel.tsx";
import { PanelSlider, PanelSwitch } from "./panel_rows.tsx";

const BountiesPanel = observer(() => {
  const settings = the("SettingsProvider");
  const { levelMax, removeRed } = settings.bountiesFilter;
  // Assigns a new object instead of changing the stored one. The spread keeps the other field:
  // setting `levelMax` to 40 leaves `removeRed` as it was.
  const updateFilter = (part: Partial<typeof settings.bountiesFilter>) => {
    settings.bountiesFilter = { ...settings.bountiesFilter, ...part };
  };
  return (
    <FoldingPanel
      title="BOUNTIES"
      leftSummary={
        <>
          Max level: <b>{levelMax}</b>
        </>
      }
      rightSummary={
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
  shownOnGamePages: ["bounties"],
  panel: { position: "top", View: BountiesPanel },
});

export const bountiesFilterModule = defineScriptModule({
  name: "bountiesFilter",
  gamePages: ["bounties"],
  getArguments(): [RowFilter] | null {
    const { levelMax, removeRed } = the("SettingsProvider").bountiesFilter;
    // Both ends of a range are allowed: with `levelMax` 30, level 30 passes and level 31 is
    // hidden. Without time and score ranges, `filterRows` accepts everything from 0 up for these.
    return [
      {
        rowSelector: ".bounties-list > li:not(.clear)",
        levelRange: [0, levelMax],
        exclusionSelector: removeRed ? ".user-red-status, .user-blue-status" : "",
      },
    ];
  },
  script: bindPageScriptHelpers(filterRows),
});
