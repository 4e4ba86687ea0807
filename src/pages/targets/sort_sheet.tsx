import { mdiStar, mdiStarOutline } from "@mdi/js";
import FormControlLabel from "@mui/material/FormControlLabel";
import Radio from "@mui/material/Radio";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { Range } from "../../models/chaining/range.ts";
import { isHospitalSort } from "../../providers/player_order.ts";
import type { RangeName } from "../../providers/targets/target_filters.ts";
import { type TargetSortType, targetSorts } from "../../providers/targets/target_order.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { Sheet, SheetTabs } from "../../widgets/common/sheet.tsx";
import { SliderRow } from "../../widgets/common/slider_row.tsx";

const tabs = [
  ["sorting", "Sorting"],
  ["filters", "Filters"],
] as const;
type Tab = (typeof tabs)[number][0];

/** The order of the target list and who is in it; both change behind the open sheet. */
export function SortSheet({ open, onClose }: { open: boolean; onClose(): void }) {
  const [tab, setTab] = useState<Tab>("sorting");
  useEffect(() => {
    const recall = async () => setTab((await prefs.getTargetsSortTabIndex()) > 0 ? "filters" : "sorting");
    unawaited(recall, "last tab");
  }, []);
  const choose = (next: Tab) => {
    setTab(next);
    unawaited(prefs.setTargetsSortTabIndex(next === "filters" ? 1 : 0), "last tab");
  };
  return (
    <Sheet open={open} onClose={onClose} height="80%" label="Sorting and filters">
      <SheetTabs value={tab} tabs={tabs} onChange={choose} />
      <div className="t-sheet">{tab === "sorting" ? <Sorting /> : <Filters />}</div>
    </Sheet>
  );
}

const Sorting = observer(() => {
  const { choices } = the("TargetsProvider");
  const favorites = targetSorts.filter(([sort]) => choices.isFavorite(sort));
  const others = targetSorts.filter(([sort]) => !choices.isFavorite(sort));
  const tiles = (sorts: typeof others) => sorts.map(([sort, label]) => <Tile key={sort} sort={sort} label={label} />);
  if (favorites.length === 0) {
    return (
      <>
        <h2>Main sort criteria</h2>
        {tiles(others)}
      </>
    );
  }
  return (
    <>
      <h2>Favorites</h2>
      {tiles(favorites)}
      <hr />
      <h2>All sort criteria</h2>
      {tiles(others)}
    </>
  );
});

const Tile = observer(({ sort, label }: { sort: TargetSortType; label: string }) => {
  const { choices, sortTargets } = the("TargetsProvider");
  const isChosen = choices.currentSort === sort;
  const isFavorite = choices.isFavorite(sort);
  return (
    <>
      <div className="k-line">
        <FormControlLabel
          className="k-grow"
          control={<Radio checked={isChosen} onChange={() => unawaited(sortTargets(sort), "sort targets")} />}
          label={label}
        />
        <IconButton
          path={isFavorite ? mdiStar : mdiStarOutline}
          label={`Favorite: ${label}`}
          pressed={isFavorite}
          className={isFavorite ? "k-orange" : ""}
          onTap={() => choices.toggleFavoriteSort(sort)}
        />
      </div>
      {isChosen && isHospitalSort(sort) && <HospitalOptions sort={sort} />}
    </>
  );
});

const HospitalOptions = observer(({ sort }: { sort: TargetSortType }) => {
  const { choices, sortTargets } = the("TargetsProvider");
  const change = (work: () => void) => {
    work();
    unawaited(sortTargets(sort), "sort targets");
  };
  return (
    <section className="t-box">
      <SwitchRow
        label="Show non-hospital at top"
        help="Okay targets appear first when sorting by hospital."
        value={choices.hospitalOkayAtTop}
        onChange={(on) => change(() => choices.setHospitalOkayAtTop(on))}
      />
      {choices.hospitalOkayAtTop && (
        <SelectRow
          label="Secondary sort for non-hospital"
          help="Used to sort targets that are NOT in hospital when 'Okay at top' is active."
          value={choices.secondarySortForOkay}
          options={targetSorts.filter(([one]) => !isHospitalSort(one))}
          onChange={(next) => change(() => choices.setSecondarySortForOkay(next))}
        />
      )}
    </section>
  );
});

interface Scale {
  label: string;
  min: number;
  max: number;
  step: number;
  /** What the switch sets; else the whole scale. */
  first?: Range;
  show(value: number): string;
  /** The slider's own position of a value and back, where its steps aren't even. */
  position?(value: number): number;
  value?(position: number): number;
}

const mostMinutes = 6000;
/** "0m", "6h 15m", "100h" */
export function minutesText(minutes: number): string {
  const whole = Math.round(minutes);
  const [hours, rest] = [Math.floor(whole / 60), whole % 60];
  if (hours < 1) return `${rest}m`;
  return rest === 0 ? `${hours}h` : `${hours}h ${rest}m`;
}

const scales: Record<RangeName, Scale> = {
  levelRange: { label: "Level", min: 1, max: 100, step: 1, show: (value) => value.toFixed(0) },
  lifeRange: { label: "Life", min: 0, max: 10_000, step: 100, show: (value) => value.toFixed(0) },
  fairFightRange: { label: "Fair Fight", min: 1, max: 3, step: 0.1, show: (value) => value.toFixed(2) },
  // Minutes matter at its beginning, days at its end.
  hospitalTimeRange: {
    label: "Hospital Time",
    min: 0,
    max: 1,
    step: 0.05,
    first: { start: 0, end: 1 },
    show: minutesText,
    position: (minutes) => (minutes / mostMinutes) ** 0.25,
    value: (position) => mostMinutes * position ** 4,
  },
};

const Filters = observer(() => {
  const { filters, setFilters } = the("TargetsProvider").choices;
  return (
    <>
      <SwitchRow
        label={<b>Enable Filters</b>}
        help="Only show targets matching these criteria"
        value={filters.enabled}
        onChange={(enabled) => setFilters({ ...filters, enabled })}
      />
      {filters.enabled ? (
        (Object.keys(scales) as RangeName[]).map((name) => <RangeRows key={name} name={name} />)
      ) : (
        <p className="k-quiet" style={{ textAlign: "center", padding: 24 }}>
          Filters are disabled.
          <br />
          All targets will be shown.
        </p>
      )}
    </>
  );
});

const same = (value: number) => value;

const RangeRows = observer(({ name }: { name: RangeName }) => {
  const { filters, setFilters } = the("TargetsProvider").choices;
  const { label, min, max, step, show, position = same, value = same, first } = scales[name];
  const range = filters[name];
  const set = (next: Range | null) => setFilters({ ...filters, [name]: next });
  const onScale = (one: number) => Math.min(max, Math.max(min, position(one)));
  const [from, to] = range ? [onScale(range.start), onScale(range.end)] : [min, max];
  return (
    <>
      <SwitchRow
        label={label}
        value={range !== null}
        onChange={(on) => set(on ? (first ?? { start: min, end: max }) : null)}
      />
      {range && (
        <SliderRow
          inner
          label={`${show(value(from))} to ${show(value(to))}`}
          name={label}
          value={[from, to]}
          min={min}
          max={max}
          step={step}
          shown=""
          onChange={([start, end]) => set({ start: value(start!), end: value(end!) })}
        />
      )}
    </>
  );
});
