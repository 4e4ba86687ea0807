/*
 * Lets the user weight the factors of the smart score with sliders and shows a preview of the
 * resulting ranking. Two constant tables describe the sliders, and each row names the setting that
 * its slider reads and writes. All state except the open help dialog lives in the war controller:
 * a slider writes its weight there, and the observers that read it render again. A notice on top
 * offers to activate the sort while it isn't the current one.
 */
import { mdiArrowDownBold, mdiArrowUpBold, mdiInformationOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import Slider from "@mui/material/Slider";
import { computed } from "mobx";
import { observer } from "mobx-react-lite";
import { type CSSProperties, useState } from "react";
import { the } from "../../config/registry.ts";
import type { WarWeightKey } from "../../models/chaining/war_settings.ts";
import type { LogScaleAttribute } from "../../providers/war/smart_score.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CollapsibleSection } from "../../widgets/list_sheet/collapsible_section.tsx";
import { ScoreHelpDialog } from "./score_help.tsx";
import { ScorePreview } from "./score_preview.tsx";
import { formatCompact, formatWeightPercent, getImportanceLabel } from "./score_texts.ts";
import "./smart_score.css";

/**
 * Describes one slider; the fields that are optional control the line about the roster's values.
 */
interface WeightSliderData {
  /**
   * Key in the war settings that the slider reads and changes; also the React key, so it must be
   * unique within a table.
   */
  weightKey: WarWeightKey;
  /**
   * Heading of the slider and also its accessible name.
   */
  label: string;
  /** Noun after "High" or "Low" in the text that explains the weight, e.g. "time". */
  attributeNoun: string;
  /** Attribute whose lowest and highest value in the roster are shown. */
  shownRangeAttribute?: LogScaleAttribute;
  /** Text shown while no member has a known value. */
  noDataHelp?: string;
}

/**
 * Always visible. Rows without a range attribute show no line about the roster.
 */
const basicFactorRows: readonly WeightSliderData[] = [
  { weightKey: "weightHospitalTime", label: "Hospital time", attributeNoun: "time", shownRangeAttribute: "Hospital" },
  { weightKey: "weightLife", label: "Life", attributeNoun: "life" },
  { weightKey: "weightFairFight", label: "Fair Fight", attributeNoun: "FF" },
  { weightKey: "weightLevel", label: "Level", attributeNoun: "level" },
];
/**
 * Shown in the collapsible section, which is marked as active as soon as one of these weights
 * isn't 0, so a weight in use can be noticed there.
 */
const statFactorRows: readonly WeightSliderData[] = [
  {
    weightKey: "weightEstimatedStats",
    label: "Estimated stats",
    attributeNoun: "stats",
    shownRangeAttribute: "Estimated",
    noDataHelp: "Uses estimated stats",
  },
  {
    weightKey: "weightStats",
    label: "Total stats (spied/FFS)",
    attributeNoun: "stats",
    shownRangeAttribute: "Stats",
    noDataHelp: "Uses spied stats or FFScouter estimate",
  },
  { weightKey: "weightStrength", label: "Strength", attributeNoun: "stats", shownRangeAttribute: "Str" },
  { weightKey: "weightDefense", label: "Defense", attributeNoun: "stats", shownRangeAttribute: "Def" },
  { weightKey: "weightSpeed", label: "Speed", attributeNoun: "stats", shownRangeAttribute: "Spd" },
  { weightKey: "weightDexterity", label: "Dexterity", attributeNoun: "stats", shownRangeAttribute: "Dex" },
];

/** Sets the weights of the smart score, which ranks targets, and previews the ranking. */
export const SmartScoreTab = observer(() => {
  const { warSettings } = the("WarController");
  const [isHelpOpen, setIsHelpOpen] = useState(false);
  return (
    <>
      <SmartScoreInactiveNotice />
      <p className="k-line">
        <b className="w-title">Smart Score weights</b>
        <IconButton
          icon={mdiInformationOutline}
          label="How Smart Score works"
          className="k-blue"
          onTap={() => setIsHelpOpen(true)}
        />
      </p>
      <p className="k-t12 k-quiet">
        Adjust how important each factor is. Negative values prioritize LOW attributes, positive values prioritize HIGH
        attributes.
      </p>
      {basicFactorRows.map((row) => (
        <WeightSlider key={row.weightKey} row={row} />
      ))}
      <CollapsibleSection
        title="Stats weights"
        hasActiveOption={statFactorRows.some(({ weightKey }) => warSettings[weightKey] !== 0)}
      >
        {statFactorRows.map((row) => (
          <WeightSlider key={row.weightKey} row={row} />
        ))}
      </CollapsibleSection>
      <hr />
      <ScorePreview />
      {isHelpOpen && <ScoreHelpDialog onClose={() => setIsHelpOpen(false)} />}
    </>
  );
});

/**
 * Renders nothing while the smart score is the main sort. If it only orders the 'Okay' targets,
 * the notice says so and offers no button; in other cases the button makes it the main sort.
 */
const SmartScoreInactiveNotice = observer(() => {
  const { currentSort, warSettings, sortTargets } = the("WarController");
  if (currentSort === "smartScore") return null;
  // Both conditions are needed: the secondary sort stays stored when 'Okay at top' is switched
  // off, but it has no effect then.
  const isSecondarySort = warSettings.okayTargetsAtTop && warSettings.secondarySortForOkay === "smartScore";
  return (
    <section className="w-activation">
      <p className="k-line">
        <Icon path={mdiInformationOutline} className="k-orange" />
        {isSecondarySort
          ? "Smart Score is active as Secondary Sort for 'Okay' targets."
          : "Smart Score sorting is NOT active"}
      </p>
      {!isSecondarySort && (
        <Button variant="contained" fullWidth onClick={() => sortTargets("smartScore")}>
          Activate Smart Score sorting
        </Button>
      )}
    </section>
  );
});

/**
 * Shows a weight from -1 to 1 as text, color and slider. For example, -0.3 on the level row reads
 * "-30%", "Target: Low level" and "Importance: Moderate", since the importance ignores the sign. A
 * weight of 0 reads as ignored and hides the arrow and the target line.
 */
const WeightSlider = observer(
  ({ row: { weightKey, label, attributeNoun, shownRangeAttribute, noDataHelp } }: { row: WeightSliderData }) => {
    const { changeSettings } = the("WarController");
    // Observes only this weight, so that moving one slider doesn't render the others.
    const [computedWeight] = useState(() => computed(() => the("WarController").warSettings[weightKey]));
    // Reading the computed value here subscribes the component to it. The key is captured at the
    // first render, which works because the parent gives each key its own slider.
    const value = computedWeight.get();
    const valueColor = value > 0 ? "green" : value < 0 ? "red" : "quiet";
    // Maps the weight from -1..1 to a position from 0 to 1 on the slider, so a weight of 0 lies at
    // 0.5.
    const valueFraction = (value + 1) / 2;
    // The colored part runs from the middle to the weight: 0.4 has position 0.7 and gives 50% to
    // 70%, -0.6 has position 0.2 and gives 20% to 50%, and 0 gives an empty part. The slider's own
    // track is switched off below, as it wouldn't start in the middle.
    const style = {
      "--tone": `var(--${valueColor})`,
      "--from": `${Math.min(0.5, valueFraction) * 100}%`,
      "--to": `${Math.max(0.5, valueFraction) * 100}%`,
    } as CSSProperties;
    // Each slider change passes just this weight's key to the settings.
    return (
      <section className="w-weight" style={style}>
        <h3 className="k-line">
          <span>
            {label}: <b className={`k-${valueColor}`}>{value === 0 ? "Ignored (0%)" : formatWeightPercent(value)}</b>
          </span>
          {value !== 0 && (
            <Icon path={value > 0 ? mdiArrowUpBold : mdiArrowDownBold} size="s" className={`k-${valueColor}`} />
          )}
        </h3>
        {value !== 0 && (
          <p className={`k-t12 k-${valueColor}`}>
            Target: {value > 0 ? "High" : "Low"} {attributeNoun} • Importance: {getImportanceLabel(value)}
          </p>
        )}
        {shownRangeAttribute && <AttributeRangeText attribute={shownRangeAttribute} noDataHelp={noDataHelp} />}
        <span className="ls-slider">
          <Slider
            track={false}
            value={value}
            min={-1}
            max={1}
            step={0.1}
            aria-label={label}
            getAriaValueText={formatWeightPercent}
            onChange={(_, next) => changeSettings({ [weightKey]: next })}
          />
        </span>
      </section>
    );
  },
);

/** Shows the lowest and highest value of an attribute among the members in the war roster. */
const AttributeRangeText = observer(
  ({ attribute, noDataHelp }: { attribute: LogScaleAttribute; noDataHelp?: string }) => {
    const { attributeRanges, members } = the("WarController");
    // The lowest and highest values mean something only if at least one member has a known value,
    // so the count is checked before they are shown.
    const { lowestValue: lowest, highestValue: highest, knownMemberCount: count } = attributeRanges[attribute];
    const isHospitalTime = attribute === "Hospital";
    // Hospital time gets a sentence instead of a range, based on the members' current status.
    // Other attributes show, for example, "Range: 10.0k - 2.4B (12 found)".
    const text = isHospitalTime
      ? members.some(({ status }) => status.state === "Hospital")
        ? "Includes targets currently in hospital"
        : "No targets in hospital"
      : count > 0
        ? `Range: ${formatCompact(lowest)} - ${formatCompact(highest)} (${count} found)`
        : "No data found";
    // The help about the data source appears only when the count is 0, below the text that says
    // nothing was found.
    return (
      <p className="k-t12 k-quiet">
        {text}
        {noDataHelp && count === 0 && (
          <>
            <br />
            {noDataHelp}
          </>
        )}
      </p>
    );
  },
);
