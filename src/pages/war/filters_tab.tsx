import { mdiCalculator } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { WarRange } from "../../models/chaining/war_settings.ts";
import { estimateBands } from "../../providers/strength/strength.ts";
import {
  type BattleStatRange,
  battleStatRanges,
  countUnknown,
  getHighestValue,
} from "../../providers/war/war_filters.ts";
import { formatCount } from "../../utils/numbers.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CollapsibleSection } from "../../widgets/list_sheet/collapsible_section.tsx";
import { hospitalScale, RangeRow, type RangeScale } from "../../widgets/list_sheet/range_row.tsx";
import { RangeDialog } from "./range_dialog.tsx";
import { compact } from "./score_texts.ts";

const simple: readonly [WarRange, string, RangeScale][] = [
  ["levelRange", "Level (max: 100)", { min: 1, max: 100, step: 1, format: compact }],
  ["lifeRange", "Life (max: 10.0k)", { min: 0, max: 10_000, step: 100, format: compact }],
  ["fairFightRange", "Fair Fight (max: 3)", { min: 1, max: 3, step: 0.02, format: compact }],
  ["hospitalTimeRange", "Hospital Time", { ...hospitalScale, step: 0.01, initialRange: { start: 0, end: 6000 } }],
];
const bands: RangeScale = {
  min: 0,
  max: estimateBands.length - 1,
  step: 1,
  format: (place) => estimateBands[Math.round(place)]![0],
};

const statLabels: Record<BattleStatRange, string> = {
  statsRange: "Total Stats",
  strengthRange: "Strength",
  defenseRange: "Defense",
  speedRange: "Speed",
  dexterityRange: "Dexterity",
};

/** Whom of the roster the player wants to see. */
export const FiltersTab = observer(() => {
  const {
    effectiveSettings: settingsInForce,
    changeSettings,
    allMemberData: scouted,
    visibleMembers: shown,
  } = the("WarController");
  const { filtersEnabled } = settingsInForce;
  const isActive = [...battleStatRanges, "estimatedStatsRange" as const].some((name) => settingsInForce[name]);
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
            Filter targets based on specific ranges. The list shows {shown.length} of {scouted.length}.
          </p>
          {simple.map(([name, label, scale]) => (
            <Row key={name} name={name} label={label} scale={scale} />
          ))}
          <CollapsibleSection title="Stats Filter" isActive={isActive}>
            <Row name="estimatedStatsRange" label="Estimated Stats" scale={bands} />
            {battleStatRanges.map((name) => (
              <StatRow key={name} name={name} />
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

const Row = observer(({ name, label, scale }: { name: WarRange; label: string; scale: RangeScale }) => {
  const { warSettings, changeSettings, allMemberData: scouted } = the("WarController");
  const unknown = warSettings[name] ? countUnknown(name, scouted) : 0;
  return (
    <RangeRow
      label={label}
      help={unknown > 0 ? `Leaves out ${formatCount(unknown, "target")} of whom it isn't known yet` : undefined}
      scale={scale}
      range={warSettings[name]}
      onChange={(range) => changeSettings({ [name]: range })}
    />
  );
});

/** Its scale ends a little above the strongest of them. */
const StatRow = observer(({ name }: { name: BattleStatRange }) => {
  const { warSettings, changeSettings, allMemberData: scouted } = the("WarController");
  const [isTyping, setIsTyping] = useState(false);
  const label = statLabels[name];
  const max = Math.round(getHighestValue(name, scouted) * 1.1);
  const known = max > 0 ? `max ${compact(max)}` : "no spy data";
  const help = name === "statsRange" ? `Spied/FFS · ${known}` : known.replace("no", "No");
  const range = warSettings[name];
  const change = (next: typeof range) => changeSettings({ [name]: next });
  return (
    <>
      <RangeRow
        label={label}
        help={help}
        labelButtons={
          <IconButton small path={mdiCalculator} label={`Type the range of ${label}`} onTap={() => setIsTyping(true)} />
        }
        scale={{ min: 0, max, step: max / 100, format: compact }}
        range={range}
        onChange={change}
      />
      {isTyping && (
        <RangeDialog label={label} range={range} max={max} onApply={change} onClose={() => setIsTyping(false)} />
      )}
    </>
  );
});
