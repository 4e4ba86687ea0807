/*
 * Builds two groups of warning settings: one for spending energy in the gym, one for boarding a
 * flight with fuller bars, less cash or shorter cooldowns than the user wants. A warning that has
 * a limit gets its slider or number field right below its switch, and only while that switch is
 * on. The section functions read the settings when called, whereas the controls are observers that
 * read and write the shared settings provider themselves. Limits for the travel bars are
 * percentages on a scale up to 110, whose last step lies past a full bar.
 */
import { observer } from "mobx-react-lite";
import { find, the } from "../../config/registry.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import { NumberField, useSavedNumberField } from "../../widgets/common/number_field.tsx";
import { SliderRow } from "../../widgets/common/slider_row.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";
import { formatBarThreshold } from "./warning_texts.ts";

/**
 * The value is in energy points, from 200 to 1000 in steps of 50, not in percent like the travel
 * bars. Being an observer of its own, the row redraws with the new number after each change.
 */
const GymEnergyWarningSlider = observer(() => {
  const settings = the("SettingsProvider");
  const energyThreshold = settings.warnAboutExcessEnergyThreshold;
  return (
    <SliderRow
      label="Threshold"
      accessibleName="Energy that counts as stacking"
      isIndented
      value={energyThreshold}
      valueText={String(energyThreshold)}
      min={200}
      max={1000}
      step={50}
      onChange={(energy) => settings.changeWarnAboutExcessEnergyThreshold(energy)}
    />
  );
});

/** Settings for warnings before the user uses energy in the gym that is needed for a chain or is being saved up. */
export function createGymEnergyWarningsSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const rows = [
    createSettingSwitchRow(
      "warnAboutChains",
      "Warn about chains",
      "If active, you'll get a message and a chain icon beside the energy bar to warn you of chaining.",
    ),
    createSettingSwitchRow(
      "warnAboutExcessEnergy",
      "Warn about stacking",
      "If active, you'll be alerted when energy reaches or exceeds your selected threshold.",
    ),
  ];
  // Belongs to the stacking switch, which is the last row so far, so the slider lands directly
  // beneath it. The chain warning has no limit to set.
  if (settings.warnAboutExcessEnergy) rows.push({ label: "Threshold", view: <GymEnergyWarningSlider /> });
  return { title: "GYM ENERGY EXPENDITURE WARNING", rows };
}

/** Slider value in percent that stands for "above the bar's maximum". */
const percentForAboveFullBar = 110;
/**
 * Equal to the step of the range slider, so a knob that is pushed back by this distance still
 * lands on a stop when the other knob is on one.
 */
const minEnergyRangePercent = 10;

/** Returns a bar's maximum, which may have changed since the profile was loaded at the app's start. */
const getBarMaximum = (bar: "energy" | "nerve" | "life") =>
  find("OwnStatusController")?.statusModel?.[bar]?.maximum ?? the("UserController").basic?.[bar]?.maximum;

/**
 * The knobs keep at least 10 points between them. With 20 to 50 stored, moving the lower knob to
 * 50 reports an unchanged end, so the start becomes min(50, 40) = 40. Moving the upper knob to 20
 * changes the end, which becomes max(20, 30) = 30. An end of 110 removes the upper limit from the
 * text: 20 to 110 reads "> 20%".
 */
const TravelEnergyWarningRangeSlider = observer(() => {
  const settings = the("SettingsProvider");
  const { start, end } = settings.travelEnergyRangeWarningThreshold;
  // Stays undefined while neither source has a profile, and the knob then shows the percentage
  // alone. With a maximum of 150, a knob at 40 reads "40%" and, on a second line, "60 E".
  const maxEnergy = getBarMaximum("energy");
  return (
    <SliderRow
      label="Range"
      accessibleName="Energy range that warns"
      isIndented
      value={[start, end]}
      valueText={
        end >= percentForAboveFullBar ? `> ${Math.round(start)}%` : `${Math.round(start)}% to ${Math.round(end)}%`
      }
      min={0}
      max={percentForAboveFullBar}
      step={10}
      getKnobText={(percent) => formatBarThreshold(percent, "E", maxEnergy)}
      onChange={([from = 0, to = 0]) => {
        // Stops the moved knob before the other one, which never moves.
        settings.travelEnergyRangeWarningThreshold =
          to === end
            ? { start: Math.min(from, end - minEnergyRangePercent), end }
            : { start, end: Math.max(to, start + minEnergyRangePercent) };
      }}
    />
  );
});

/**
 * The literal types from "as const" let the compiler check that each field names an existing
 * setting; with plain strings the lookup in the settings would not type-check.
 */
const settingNameAndUnitByBar = {
  nerve: { field: "travelNerveExcessWarningThreshold", unit: "N" },
  life: { field: "travelLifeExcessWarningThreshold", unit: "L" },
} as const;

/**
 * One component serves both bars, since they differ only in setting and unit. The text beside the
 * slider is cut down to full tens, so a stored 47 reads "40%", and 110 reads "> max".
 */
const NerveOrLifeWarningSlider = observer(({ bar }: { bar: keyof typeof settingNameAndUnitByBar }) => {
  const settings = the("SettingsProvider");
  const { field, unit } = settingNameAndUnitByBar[bar];
  const barThreshold = settings[field];
  const barMaximum = getBarMaximum(bar);
  return (
    <SliderRow
      label="Threshold"
      accessibleName={`Most ${bar} without a warning`}
      isIndented
      value={barThreshold}
      valueText={barThreshold < percentForAboveFullBar ? `${Math.trunc(barThreshold / 10) * 10}%` : "> max"}
      min={0}
      max={percentForAboveFullBar}
      step={10}
      getKnobText={(percent) => formatBarThreshold(percent, unit, barMaximum)}
      onChange={(percent) => {
        settings[field] = percent;
      }}
    />
  );
});

/**
 * The keys also end up in the accessible name of the slider, so they have to be words that can be
 * read aloud.
 */
const settingNameByCooldown = {
  drug: "travelDrugCooldownWarningThreshold",
  booster: "travelBoosterCooldownWarningThreshold",
} as const;

/**
 * Works in whole hours from 0 to 48. Zero is a valid choice, not "off": switching the warning off
 * is the job of the row above it.
 */
const MinCooldownBeforeTravelSlider = observer(({ cooldown }: { cooldown: keyof typeof settingNameByCooldown }) => {
  const settings = the("SettingsProvider");
  const hours = settings[settingNameByCooldown[cooldown]];
  return (
    <SliderRow
      label="Threshold"
      accessibleName={`Least ${cooldown} cooldown without a warning`}
      isIndented
      value={hours}
      valueText={`${hours}h`}
      min={0}
      max={48}
      step={1}
      getKnobText={(value) => `${value}h`}
      onChange={(value) => {
        settings[settingNameByCooldown[cooldown]] = value;
      }}
    />
  );
});

/**
 * Lives outside the component so that the hook gets the same object on each render. The text of
 * tooHighError spells out the maximum and has to be changed together with it.
 */
const minimumCashRules = {
  max: 1_000_000_000,
  emptyError: "This field cannot be empty",
  invalidError: "Invalid number",
  tooHighError: "Max 1 billion!",
};

const LowCashWarningField = observer(() => {
  const settings = the("SettingsProvider");
  // The stored amount goes in, and the callback is the one place here that writes a new amount
  // back.
  const fieldProps = useSavedNumberField(settings.travelWalletMoneyWarningThreshold, minimumCashRules, (cash) => {
    settings.travelWalletMoneyWarningThreshold = cash;
  });
  return (
    <FormRow label="Minimum cash" isIndented>
      <NumberField {...fieldProps} sx={{ width: 170 }} inputAttributes={{ "aria-label": "Minimum cash" }} />
    </FormRow>
  );
});

const formatCooldownHelp = (cooldown: string) =>
  `If enabled, you'll get a warning when you access the Travel Agency with ${cooldown} cooldown below the threshold. Set to 0h to only warn when there's no cooldown at all`;

/** Settings for warnings before a flight, e.g. about unused energy or too little cash. */
export function createTravelWarningsSection(): SearchableSection {
  const settings = the("SettingsProvider");
  // The order of the pushes is the order of the rows, so each limit has to be pushed straight
  // after its switch.
  const rows: SearchableRow[] = [
    createSettingSwitchRow(
      "travelEnergyExcessWarning",
      "Energy excess warning",
      "Warns when your Energy Bar is between a set range to avoid waste before boarding.",
    ),
  ];
  if (settings.travelEnergyExcessWarning) rows.push({ label: "Range", view: <TravelEnergyWarningRangeSlider /> });
  rows.push(
    createSettingSwitchRow(
      "travelNerveExcessWarning",
      "Nerve excess warning",
      "Warns when your Nerve Bar exceeds a certain threshold to avoid waste.",
    ),
  );
  // The label names the bar because several rows here show just "Threshold" on the slider itself.
  if (settings.travelNerveExcessWarning)
    rows.push({ label: "Threshold: nerve", view: <NerveOrLifeWarningSlider bar="nerve" /> });
  rows.push(
    createSettingSwitchRow(
      "travelLifeExcessWarning",
      "Life excess warning",
      "Warns when your Life Bar exceeds a certain threshold to avoid waste.",
    ),
  );
  if (settings.travelLifeExcessWarning)
    rows.push({ label: "Threshold: life", view: <NerveOrLifeWarningSlider bar="life" /> });
  rows.push(createSettingSwitchRow("travelWalletMoneyWarning", "Low wallet money"));
  if (settings.travelWalletMoneyWarning) rows.push({ label: "Minimum cash", view: <LowCashWarningField /> });
  rows.push(createSettingSwitchRow("travelDrugCooldownWarning", "Drug cooldown warning", formatCooldownHelp("drug")));
  if (settings.travelDrugCooldownWarning) {
    rows.push({ label: "Threshold: drug cooldown", view: <MinCooldownBeforeTravelSlider cooldown="drug" /> });
  }
  rows.push(
    createSettingSwitchRow("travelBoosterCooldownWarning", "Booster cooldown warning", formatCooldownHelp("booster")),
  );
  if (settings.travelBoosterCooldownWarning) {
    rows.push({ label: "Threshold: booster cooldown", view: <MinCooldownBeforeTravelSlider cooldown="booster" /> });
  }
  return { title: "TRAVEL EXPENDITURE WARNING", rows };
}
