import { mdiCalculator } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { WarRangeKey } from "../../models/chaining/war_settings.ts";
import { estimatedStatsBandsAndValues } from "../../providers/strength/strength.ts";
import {
  type BattleStatRangeKey,
  battleStatRangeKeys,
  countMembersHiddenAsUnknown,
  getHighestValueOfStat,
} from "../../providers/war/war_filters.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CollapsibleSection } from "../../widgets/list_sheet/collapsible_section.tsx";
import { hospitalMinutesScale, type RangeScale, SwitchableRangeRow } from "../../widgets/list_sheet/range_row.tsx";
import { RangeDialog } from "./range_dialog.tsx";
import { formatCompact } from "./score_texts.ts";

const basicRangeFilters: readonly [WarRangeKey, string, RangeScale][] = [
  ["levelRange", "Level (max: 100)", { minPosition: 1, maxPosition: 100, positionStep: 1, format: formatCompact }],
  ["lifeRange", "Life (max: 10.0k)", { minPosition: 0, maxPosition: 10_000, positionStep: 100, format: formatCompact }],
  [
    "fairFightRange",
    "Fair Fight (max: 3)",
    { minPosition: 1, maxPosition: 3, positionStep: 0.02, format: formatCompact },
  ],
  [
    "hospitalTimeRange",
    "Hospital Time",
    { ...hospitalMinutesScale, positionStep: 0.01, rangeWhenSwitchedOn: { start: 0, end: 6000 } },
  ],
];
const estimatedStatsScale: RangeScale = {
  minPosition: 0,
  maxPosition: estimatedStatsBandsAndValues.length - 1,
  positionStep: 1,
  format: (bandIndex) => estimatedStatsBandsAndValues[Math.round(bandIndex)]![0],
};

const statLabels: Record<BattleStatRangeKey, string> = {
  statsRange: "Total Stats",
  strengthRange: "Strength",
  defenseRange: "Defense",
  speedRange: "Speed",
  dexterityRange: "Dexterity",
};

/** Range filters for the members in the war roster. */
export const FiltersTab = observer(() => {
  const { settingsWithoutUnusableStatFilters, changeSettings, allMemberData, filteredMembers } = the("WarController");
  const { filtersEnabled } = settingsWithoutUnusableStatFilters;
  const areStatFiltersActive = [...battleStatRangeKeys, "estimatedStatsRange" as const].some(
    (name) => settingsWithoutUnusableStatFilters[name],
  );
  return (
    <>
      <SwitchRow
        label={<b>Enable Filters</b>}
        help="Only show targets matching these criteria"
        value={filtersEnabled}
        onChange={(on) => changeSettings({ filtersEnabled: on })}
      />
      <hr />
      {filtersEnabled ? (
        <>
          <h2>Range Filters</h2>
          <p className="k-t12 k-quiet ls-hint">
            Filter targets based on specific ranges. The list shows {filteredMembers.length} of {allMemberData.length}.
          </p>
          {basicRangeFilters.map(([name, label, scale]) => (
            <RangeFilterRow key={name} name={name} label={label} scale={scale} />
          ))}
          <CollapsibleSection title="Stats Filter" hasActiveOption={areStatFiltersActive}>
            <RangeFilterRow name="estimatedStatsRange" label="Estimated Stats" scale={estimatedStatsScale} />
            {battleStatRangeKeys.map((name) => (
              <StatFilterRow key={name} name={name} />
            ))}
          </CollapsibleSection>
        </>
      ) : (
        <p className="k-quiet ls-off">
          Filters are disabled.
          <br />
          All targets will be shown.
        </p>
      )}
    </>
  );
});

const RangeFilterRow = observer(({ name, label, scale }: { name: WarRangeKey; label: string; scale: RangeScale }) => {
  const { warSettings, changeSettings, allMemberData } = the("WarController");
  const unknownCount = warSettings[name] ? countMembersHiddenAsUnknown(name, allMemberData) : 0;
  return (
    <SwitchableRangeRow
      label={label}
      help={unknownCount > 0 ? `Hides ${formatCountWithUnit(unknownCount, "target")} without a known value` : undefined}
      scale={scale}
      range={warSettings[name]}
      onChange={(range) => changeSettings({ [name]: range })}
    />
  );
});

/** Range filter for a battle stat. Its maximum is 10% above the highest known value. */
const StatFilterRow = observer(({ name }: { name: BattleStatRangeKey }) => {
  const { warSettings, changeSettings, allMemberData } = the("WarController");
  const [isRangeDialogOpen, setIsRangeDialogOpen] = useState(false);
  const label = statLabels[name];
  const maxValue = Math.round(getHighestValueOfStat(name, allMemberData) * 1.1);
  const maxText = maxValue > 0 ? `max ${formatCompact(maxValue)}` : "no spy data";
  const helpText = name === "statsRange" ? `Spied/FFS · ${maxText}` : maxText.replace("no", "No");
  const currentRange = warSettings[name];
  const changeRange = (next: typeof currentRange) => changeSettings({ [name]: next });
  return (
    <>
      <SwitchableRangeRow
        label={label}
        help={helpText}
        buttonsAfterLabel={
          <IconButton
            isSmall
            icon={mdiCalculator}
            label={`Type the range of ${label}`}
            onTap={() => setIsRangeDialogOpen(true)}
          />
        }
        scale={{ minPosition: 0, maxPosition: maxValue, positionStep: maxValue / 100, format: formatCompact }}
        range={currentRange}
        onChange={changeRange}
      />
      {isRangeDialogOpen && (
        <RangeDialog
          label={label}
          range={currentRange}
          max={maxValue}
          onApply={changeRange}
          onClose={() => setIsRangeDialogOpen(false)}
        />
      )}
    </>
  );
});
