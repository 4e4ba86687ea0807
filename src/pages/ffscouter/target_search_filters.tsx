/*
 * Draws the search form and passes each change to the page state, which owns the filters, the
 * field texts and the search itself. Mode and checkboxes go straight into the filters, whereas
 * number fields keep their raw text separately, so that unfinished input can stay visible and be
 * marked as invalid. The search button and the Enter key in a number field call the same search
 * method. With a preset mode, the form hides the level, fair fight and checkbox filters and keeps
 * the result limit.
 */
import { mdiChevronDown, mdiChevronUp, mdiMagnify } from "@mdi/js";
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import FormControlLabel from "@mui/material/FormControlLabel";
import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import ToggleButton from "@mui/material/ToggleButton";
import ToggleButtonGroup from "@mui/material/ToggleButtonGroup";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { createEnterHandler } from "../../widgets/common/on_enter.ts";
import type { FFScouterPageState, FilterField } from "./ffscouter_page_state.ts";

interface PageStateProps {
  state: FFScouterPageState;
}

/**
 * Each entry holds an ID, a label and a help text. The IDs other than "custom" are stored as the
 * preset, so they can't be renamed here alone. An empty help text leaves out the help paragraph.
 */
const searchModes = [
  ["custom", "Custom", ""],
  ["respect", "Respect", "Server selects targets optimized for best respect gain"],
  ["level", "Level", "Server selects targets matched to your level"],
] as const;

/** Collapsible form of the FFScouter search: mode, level, fair fight, number of results, and the search button. */
export const TargetSearchForm = observer(({ state }: PageStateProps) => {
  // The update function is taken off its object here, so it must work without it, like
  // toggleFilters below.
  const { areFiltersExpanded, filters, updateFilters, isSearching } = state;
  // A null preset stands for the custom mode, and the toggle group translates it back: choosing
  // "respect" stores "respect", choosing "custom" stores null.
  const searchMode = filters.preset ?? "custom";
  const searchModeHelp = searchModes.find(([id]) => id === searchMode)?.[2];
  // The toggle group reports null when the selected mode is tapped again, and the check on the
  // chosen value ignores that. Without it, a second tap on "Respect" would store a null preset and
  // so switch to the custom mode. Changing the mode updates the preset alone, and the hidden
  // filters aren't reset here.
  return (
    <section className="k-card f-filters">
      <button type="button" className="k-tap k-line" aria-expanded={areFiltersExpanded} onClick={state.toggleFilters}>
        <b className="k-grow">Filters</b>
        <Icon path={areFiltersExpanded ? mdiChevronUp : mdiChevronDown} className="k-quiet" />
      </button>
      {areFiltersExpanded && (
        <div>
          <FilterRow label="Mode:">
            <ToggleButtonGroup
              exclusive
              fullWidth
              aria-label="Mode"
              value={searchMode}
              onChange={(_, chosen) => chosen && updateFilters({ preset: chosen === "custom" ? null : chosen })}
            >
              {searchModes.map(([id, label]) => (
                <ToggleButton key={id} value={id}>
                  {label}
                </ToggleButton>
              ))}
            </ToggleButtonGroup>
          </FilterRow>
          {searchModeHelp && <p className="k-help">{searchModeHelp}</p>}
          {searchMode === "custom" && (
            <>
              <FilterRow label="Level:">
                <FilterNumberField state={state} field="minLevel" label="Min" valueName="level" />
                -
                <FilterNumberField state={state} field="maxLevel" label="Max" valueName="level" />
              </FilterRow>
              <FilterRow label="Fair Fight:">
                <FilterNumberField state={state} field="minFf" label="Min" valueName="fair fight" />
                -
                <FilterNumberField state={state} field="maxFf" label="Max" valueName="fair fight" />
              </FilterRow>
              <FilterRow label="">
                <FormControlLabel
                  label="Inactive only"
                  control={<Checkbox checked={filters.inactiveOnly} />}
                  onChange={(_, inactiveOnly) => updateFilters({ inactiveOnly })}
                />
                <FormControlLabel
                  label="Factionless only"
                  control={<Checkbox checked={filters.factionless} />}
                  onChange={(_, factionless) => updateFilters({ factionless })}
                />
              </FilterRow>
            </>
          )}
          <FilterRow label="Results:">
            <FilterNumberField state={state} field="limit" label="Max" valueName="results" />
            <span className="k-quiet k-grow">(1-50)</span>
          </FilterRow>
          <Button
            fullWidth
            variant="contained"
            loading={isSearching}
            loadingPosition="start"
            startIcon={<Icon path={mdiMagnify} />}
            onClick={() => unawaited(state.searchTargets(), "target finder")}
          >
            {isSearching ? "Searching..." : "Find Targets"}
          </Button>
        </div>
      )}
    </section>
  );
});

const FilterRow = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="k-line">
    <span className="k-quiet">{label}</span>
    {children}
  </div>
);

interface FilterNumberFieldProps extends PageStateProps {
  /**
   * Selects both the text and the validity check in the page state. The field shows the raw text,
   * so a half-typed "2." isn't rewritten while the user is typing.
   */
  field: FilterField;
  /**
   * Shown inside the field and also used to begin its accessible name: "Min" and "level" give "Min
   * level".
   */
  label: "Min" | "Max";
  /**
   * Besides completing the accessible name, this chooses the on-screen keyboard: exactly "fair
   * fight" asks for one with a decimal separator, and other values ask for digits. Rewording it in
   * the form above would therefore change the keyboard too.
   */
  valueName: string;
}

/** Number field of the search filters, shown in red while its text is invalid. */
const FilterNumberField = observer(({ state, field, label, valueName }: FilterNumberFieldProps) => (
  <TextField
    value={state.fieldTexts[field]}
    error={!state.isFieldValid(field)}
    onFocus={state.onFieldFocus}
    onChange={(event) => state.setFieldTextAndSearchFilter(field, event.target.value)}
    onKeyDown={createEnterHandler(() => unawaited(state.searchTargets(), "target finder"))}
    slotProps={{
      htmlInput: {
        "aria-label": `${label} ${valueName}`,
        inputMode: valueName === "fair fight" ? "decimal" : "numeric",
        enterKeyHint: "search",
        autoComplete: "off",
        maxLength: 6,
        style: { textAlign: "right" },
      },
      input: { startAdornment: <InputAdornment position="start">{label}</InputAdornment> },
    }}
  />
));
