/*
 * Offers the sort orders of the war list, lets the user mark favorites and sets how 'Okay' targets
 * are ordered when a hospital sort is selected. One table of orders and titles supplies both the
 * main menu and the secondary one. The selected order and the settings are read from the war
 * controller, and every choice goes back to it, so the tab keeps no state of its own.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { type WarSortType, warSortTypes } from "../../models/chaining/war_settings.ts";
import { OkayPlayersSortOptions, SortOptions } from "../../widgets/list_sheet/sort_options.tsx";

/** The orders in which members can be sorted, each with its title in the menu. */
const warSortsWithTitles: readonly (readonly [WarSortType, string])[] = [
  ["levelDes", "Sort by level (des)"],
  ["levelAsc", "Sort by level (asc)"],
  ["respectDes", "Sort by respect (des)"],
  ["respectAsc", "Sort by respect (asc)"],
  ["nameDes", "Sort by name (des)"],
  ["nameAsc", "Sort by name (asc)"],
  ["colorAsc", "Sort by color (G-Y-R-#)"],
  ["colorDes", "Sort by color (#-R-Y-G)"],
  ["statsDes", "Sort by stats (des)"],
  ["statsAsc", "Sort by stats (asc)"],
  ["onlineDes", "Sort online"],
  ["onlineAsc", "Sort offline"],
  ["lifeDes", "Sort by life (des)"],
  ["lifeAsc", "Sort by life (asc)"],
  ["hospitalDes", "Sort by hosp. time (des)"],
  ["hospitalAsc", "Sort by hosp. time (asc)"],
  ["notesDes", "Sort by note (des)"],
  ["notesAsc", "Sort by note (asc)"],
  ["bounty", "Sort by bounty amount"],
  ["travelDistanceAsc", "Sort by travel distance (asc)"],
  ["travelDistanceDesc", "Sort by travel distance (des)"],
  ["smartScore", "Sort by Smart Score"],
];

/**
 * Used for both directions so that the two texts differ only in the order of the values; unknown
 * stats come last in both.
 */
const formatStatsSortHelp = (direction: string) => `Spied/FFS ${direction}, then estimates ${direction}, then unknown`;
/**
 * Keyed by sort order; orders without an entry have no help text.
 */
const statsSortHelpTexts = {
  statsDes: formatStatsSortHelp("high to low"),
  statsAsc: formatStatsSortHelp("low to high"),
};

/** Returns the name under which a sort order is stored when the user marks it as a favorite. */
const getStoredSortName = (sort: WarSortType) => `WarSortType.${sort}`;

/**
 * Takes the controller's functions out of the object and passes them on as plain callbacks, so
 * they must work without being called on the controller.
 */
export const SortingTab = observer(() => {
  const { currentSort, sortTargets, warSettings, changeSettings } = the("WarController");
  const { favoriteSorts, okayTargetsAtTop, secondarySortForOkay } = warSettings;
  const toggleFavorite = (sort: WarSortType) => {
    // Removes every copy of the name, so a duplicate in the stored list also disappears.
    const otherFavorites = favoriteSorts.filter((storedName) => storedName !== getStoredSortName(sort));
    // A shorter list means that the order was a favorite. With only levelDes stored, toggling
    // levelDes leaves 0 of 1 entries, so it is removed; toggling nameAsc leaves 1 of 1, so it is
    // appended.
    const isFavorite = otherFavorites.length < favoriteSorts.length;
    changeSettings({ favoriteSorts: isFavorite ? otherFavorites : [...otherFavorites, getStoredSortName(sort)] });
  };
  // Favorites are found by going through the known orders, so a stored name that matches none of
  // them isn't shown, yet it stays in the setting when another order is toggled.
  return (
    <SortOptions
      sorts={warSortsWithTitles}
      selectedSort={currentSort}
      sortsMarkedAsFavorite={warSortTypes.filter((sort) => favoriteSorts.includes(getStoredSortName(sort)))}
      helpBySort={statsSortHelpTexts}
      onChoose={sortTargets}
      onToggleSortAsFavorite={toggleFavorite}
      elementIfHospitalSortSelected={
        <OkayPlayersSortOptions
          sorts={warSortsWithTitles}
          okayPlayersFirstLabel="Show 'Okay' targets at top"
          okayPlayersFirstHelp="Targets not in hospital will appear first."
          sortWithinOkayPlayersLabel="Secondary sort:"
          sortWithinOkayPlayersHelp="Used to sort targets that are NOT in hospital when 'Okay at top' is active. If Smart Score is selected, it uses the configured weights even if not active globally."
          areOkayPlayersFirst={okayTargetsAtTop}
          selectedSortWithinOkayPlayers={secondarySortForOkay}
          onOkayPlayersFirstChange={(isAtTop) => changeSettings({ okayTargetsAtTop: isAtTop })}
          onSortWithinOkayPlayersChange={(order) => changeSettings({ secondarySortForOkay: order })}
        />
      }
    />
  );
});
