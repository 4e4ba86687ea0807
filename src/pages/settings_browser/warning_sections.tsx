import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { hasTool } from "../../config/tools.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import { SliderRow } from "../../widgets/common/slider_row.tsx";
import { appSwitch } from "../../widgets/settings/rows.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { barHint, cashProblem } from "./warning_texts.ts";

const EnergyThreshold = observer(() => {
  const settings = the("SettingsProvider");
  const threshold = settings.warnAboutExcessEnergyThreshold;
  return (
    <SliderRow
      label="Threshold"
      name="Energy that counts as stacking"
      inner
      value={threshold}
      shown={String(threshold)}
      min={200}
      max={1000}
      step={50}
      onChange={(energy) => settings.changeWarnAboutExcessEnergyThreshold(energy)}
    />
  );
});

/** Before the player trains or hunts with energy that is needed elsewhere. */
export function energyExpenditureSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const rows = [
    appSwitch(
      "warnAboutChains",
      "Warn about chains",
      hasTool("gymWarnings")
        ? "If active, you'll get a message and a chain icon beside the energy bar to warn you of chaining."
        : "If active, you'll get a chain icon beside the energy bar to warn you of chaining.",
    ),
  ];
  if (hasTool("gymWarnings")) {
    rows.push(
      appSwitch(
        "warnAboutExcessEnergy",
        "Warn about stacking",
        "If active, you'll be alerted when energy reaches or exceeds your selected threshold.",
      ),
    );
    if (settings.warnAboutExcessEnergy) rows.push({ label: "Threshold", view: <EnergyThreshold /> });
  }
  return { title: "GYM ENERGY EXPENDITURE WARNING", rows };
}

/** From here on a threshold means: above the bar's maximum. */
const aboveMaximum = 110;

const EnergyRange = observer(() => {
  const settings = the("SettingsProvider");
  const { start, end } = settings.travelEnergyRangeWarningThreshold;
  const most = the("UserController").basic?.energy?.maximum;
  return (
    <SliderRow
      label="Range"
      name="Energy range that warns"
      inner
      value={[start, end]}
      shown={end >= aboveMaximum ? `> ${Math.round(start)}%` : `${Math.round(start)}% to ${Math.round(end)}%`}
      min={0}
      max={aboveMaximum}
      step={10}
      hint={(percent) => barHint(percent, "E", most)}
      onChange={([from = 0, to = 0]) => {
        if (to - from >= 10) settings.travelEnergyRangeWarningThreshold = { start: from, end: to };
      }}
    />
  );
});

const bars = {
  nerve: { field: "travelNerveExcessWarningThreshold", unit: "N" },
  life: { field: "travelLifeExcessWarningThreshold", unit: "L" },
} as const;

const BarThreshold = observer(({ bar }: { bar: keyof typeof bars }) => {
  const settings = the("SettingsProvider");
  const { field, unit } = bars[bar];
  const threshold = settings[field];
  const most = the("UserController").basic?.[bar]?.maximum;
  return (
    <SliderRow
      label="Threshold"
      name={`Most ${bar} without a warning`}
      inner
      value={threshold}
      shown={threshold < aboveMaximum ? `${Math.trunc(threshold / 10) * 10}%` : "> max"}
      min={0}
      max={aboveMaximum}
      step={10}
      hint={(percent) => barHint(percent, unit, most)}
      onChange={(percent) => {
        settings[field] = percent;
      }}
    />
  );
});

const cooldowns = {
  drug: "travelDrugCooldownWarningThreshold",
  booster: "travelBoosterCooldownWarningThreshold",
} as const;

const CooldownThreshold = observer(({ cooldown }: { cooldown: keyof typeof cooldowns }) => {
  const settings = the("SettingsProvider");
  const hours = settings[cooldowns[cooldown]];
  return (
    <SliderRow
      label="Threshold"
      name={`Least ${cooldown} cooldown without a warning`}
      inner
      value={hours}
      shown={`${hours}h`}
      min={0}
      max={48}
      step={1}
      hint={(value) => `${value}h`}
      onChange={(value) => {
        settings[cooldowns[cooldown]] = value;
      }}
    />
  );
});

/** Keeps what was typed; only a sensible amount is stored. */
function MinimumCash() {
  const settings = the("SettingsProvider");
  const [text, setText] = useState(() => String(settings.travelWalletMoneyWarningThreshold));
  const problem = cashProblem(text);
  return (
    <FormRow label="Minimum cash" inner>
      <TextField
        value={text}
        error={problem !== ""}
        helperText={problem}
        sx={{ width: 170 }}
        slotProps={{
          htmlInput: { "aria-label": "Minimum cash", inputMode: "numeric", maxLength: 10, autoComplete: "off" },
        }}
        onChange={(event) => {
          const typed = event.target.value;
          setText(typed);
          if (cashProblem(typed) === "") settings.travelWalletMoneyWarningThreshold = Number(typed);
        }}
      />
    </FormRow>
  );
}

const cooldownHelp = (cooldown: string) =>
  `If enabled, you'll get a warning when you access the Travel Agency with ${cooldown} cooldown below the threshold. Set to 0h to only warn when there's no cooldown at all`;

/** What the player may have forgotten before a flight. */
export function travelExpenditureSection(): SearchableSection | null {
  if (!hasTool("travelWarnings")) return null;
  const settings = the("SettingsProvider");
  const rows: SearchableRow[] = [
    appSwitch(
      "travelEnergyExcessWarning",
      "Energy excess warning",
      "Warns when your Energy Bar is between a set range to avoid waste before boarding.",
    ),
  ];
  if (settings.travelEnergyExcessWarning) rows.push({ label: "Range", view: <EnergyRange /> });
  rows.push(
    appSwitch(
      "travelNerveExcessWarning",
      "Nerve excess warning",
      "Warns when your Nerve Bar exceeds a certain threshold to avoid waste.",
    ),
  );
  if (settings.travelNerveExcessWarning) rows.push({ label: "Threshold: nerve", view: <BarThreshold bar="nerve" /> });
  rows.push(
    appSwitch(
      "travelLifeExcessWarning",
      "Life excess warning",
      "Warns when your Life Bar exceeds a certain threshold to avoid waste.",
    ),
  );
  if (settings.travelLifeExcessWarning) rows.push({ label: "Threshold: life", view: <BarThreshold bar="life" /> });
  rows.push(appSwitch("travelWalletMoneyWarning", "Low wallet money"));
  if (settings.travelWalletMoneyWarning) rows.push({ label: "Minimum cash", view: <MinimumCash /> });
  rows.push(appSwitch("travelDrugCooldownWarning", "Drug cooldown warning", cooldownHelp("drug")));
  if (settings.travelDrugCooldownWarning) {
    rows.push({ label: "Threshold: drug cooldown", view: <CooldownThreshold cooldown="drug" /> });
  }
  rows.push(appSwitch("travelBoosterCooldownWarning", "Booster cooldown warning", cooldownHelp("booster")));
  if (settings.travelBoosterCooldownWarning) {
    rows.push({ label: "Threshold: booster cooldown", view: <CooldownThreshold cooldown="booster" /> });
  }
  return { title: "TRAVEL EXPENDITURE WARNING", rows };
}
