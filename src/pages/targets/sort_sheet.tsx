import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { type TargetRangeFilterName, targetRangeFilterNames } from "../../providers/targets/target_filters.ts";
import { type TargetSortType, targetSortOptions } from "../../providers/targets/target_order.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Sheet, SheetTabs } from "../../widgets/common/sheet.tsx";
import { useTabSwipe } from "../../widgets/common/use_tab_swipe.ts";
import "../../widgets/list_sheet/list_sheet.css";
import { hospitalMinutesScale, type RangeScale, SwitchableRangeRow } from "../../widgets/list_sheet/range_row.tsx";
import { OkayPlayersSortOptions, SortOptions } from "../../widgets/list_sheet/sort_options.tsx";

const sortAndFilterSheetTabs = [
  ["sorting", "Sorting"],
  ["filters", "Filters"],
] as const;
type SheetTabName = (typeof sortAndFilterSheetTabs)[number][0];

/** Sheet with the sort order and filters of the target list. Changes apply at once, while the sheet is open. */
export function SortAndFilterSheet({ open, onClose }: { open: boolean; onClose(): void }) {
  const [selectedTab, setTab] = useState<SheetTabName>("sorting");
  useEffect(() => {
    const loadLastTab = async () => setTab((await prefs.getTargetsSortTabIndex()) > 0 ? "filters" : "sorting");
    unawaited(loadLastTab, "last tab");
  }, []);
  const selectTab = (newTab: SheetTabName) => {
    setTab(newTab);
    unawaited(prefs.setTargetsSortTabIndex(newTab === "filters" ? 1 : 0), "last tab");
  };
  const swipeHandlers = useTabSwipe(["sorting", "filters"], selectedTab, selectTab);
  return (
    <Sheet open={open} onClose={onClose} height="80%" accessibleName="Sorting and filters">
      <SheetTabs value={selectedTab} tabs={sortAndFilterSheetTabs} onChange={selectTab} />
      <div className="ls-pane" {...swipeHandlers}>
        {selectedTab === "sorting" ? <SortingTab /> : <FiltersTab />}
      </div>
    </Sheet>
  );
}

const SortingTab = observer(() => {
  const { listSettings, sortTargets } = the("TargetsProvider");
  const sortBy = (sort: TargetSortType) => unawaited(sortTargets(sort), "sort targets");
  const sortAgain = () => listSettings.currentSort && sortBy(listSettings.currentSort);
  return (
    <SortOptions
      sorts={targetSortOptions}
      selectedSort={listSettings.currentSort}
      sortsMarkedAsFavorite={targetSortOptions.map(([sort]) => sort).filter(listSettings.isFavoriteSort)}
      onChoose={sortBy}
      onToggleSortAsFavorite={listSettings.toggleFavoriteSort}
      elementIfHospitalSortSelected={
        <OkayPlayersSortOptions
          sorts={targetSortOptions}
          okayPlayersFirstLabel="Show non-hospital at top"
          okayPlayersFirstHelp="Okay targets appear first when sorting by hospital."
          sortWithinOkayPlayersLabel="Secondary sort for non-hospital"
          sortWithinOkayPlayersHelp="Used to sort targets that are NOT in hospital when 'Okay at top' is active."
          areOkayPlayersFirst={listSettings.hospitalOkayAtTop}
          selectedSortWithinOkayPlayers={listSettings.secondarySortForOkay}
          onOkayPlayersFirstChange={(isAtTop) => {
            listSettings.setHospitalOkayAtTop(isAtTop);
            sortAgain();
          }}
          onSortWithinOkayPlayersChange={(newOrder) => {
            listSettings.setSecondarySortForOkay(newOrder);
            sortAgain();
          }}
        />
      }
    />
  );
});

const rangeFilterScales: Record<TargetRangeFilterName, RangeScale & { label: string }> = {
  levelRange: {
    label: "Level",
    minPosition: 1,
    maxPosition: 100,
    positionStep: 1,
    format: (value) => value.toFixed(0),
  },
  lifeRange: {
    label: "Life",
    minPosition: 0,
    maxPosition: 10_000,
    positionStep: 100,
    format: (value) => value.toFixed(0),
  },
  fairFightRange: {
    label: "Fair Fight",
    minPosition: 1,
    maxPosition: 3,
    positionStep: 0.1,
    format: (value) => value.toFixed(2),
  },
  hospitalTimeRange: {
    label: "Hospital Time",
    ...hospitalMinutesScale,
    positionStep: 0.05,
    rangeWhenSwitchedOn: { start: 0, end: 1 },
  },
};

const FiltersTab = observer(() => {
  const { filters, setFilters } = the("TargetsProvider").listSettings;
  return (
    <>
      <SwitchRow
        label={<b>Enable Filters</b>}
        help="Only show targets matching these criteria"
        value={filters.enabled}
        onChange={(enabled) => setFilters({ ...filters, enabled })}
      />
      {filters.enabled ? (
        <>
          <h2>Range Filters</h2>
          <p className="k-t12 k-quiet ls-hint">Filter targets based on specific ranges.</p>
          {targetRangeFilterNames.map((name) => (
            <SwitchableRangeRow
              key={name}
              label={rangeFilterScales[name].label}
              scale={rangeFilterScales[name]}
              range={filters[name]}
              onChange={(range) => setFilters({ ...filters, [name]: range })}
            />
          ))}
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
