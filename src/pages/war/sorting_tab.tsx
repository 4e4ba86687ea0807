import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { type WarSortType, warSortTypes } from "../../models/chaining/war_settings.ts";
import { warSorts } from "../../providers/war/war_order.ts";
import { OkayPlayersOptions, SortOptions } from "../../widgets/list_sheet/sort_options.tsx";

const statsHelp = (direction: string) => `Spied/FFS ${direction}, then estimates ${direction}, then unknown`;
const sortHelp = { statsDes: statsHelp("high to low"), statsAsc: statsHelp("low to high") };

/** Returns the name under which a sort order is stored in the favorites. */
const toStoredSort = (sort: WarSortType) => `WarSortType.${sort}`;

export const SortingTab = observer(() => {
  const { currentSort, sortTargets, warSettings, changeSettings } = the("WarController");
  const { favoriteSorts, okayTargetsAtTop, secondarySortForOkay } = warSettings;
  const toggleFavorite = (sort: WarSortType) => {
    const others = favoriteSorts.filter((one) => one !== toStoredSort(sort));
    const isFavorite = others.length < favoriteSorts.length;
    changeSettings({ favoriteSorts: isFavorite ? others : [...others, toStoredSort(sort)] });
  };
  return (
    <SortOptions
      sorts={warSorts}
      selectedSort={currentSort}
      favoriteSorts={warSortTypes.filter((sort) => favoriteSorts.includes(toStoredSort(sort)))}
      help={sortHelp}
      onChoose={sortTargets}
      onFavorite={toggleFavorite}
      hospitalOptions={
        <OkayPlayersOptions
          sorts={warSorts}
          label="Show 'Okay' targets at top"
          help="Targets not in hospital will appear first."
          orderLabel="Secondary sort:"
          orderHelp="Used to sort targets that are NOT in hospital when 'Okay at top' is active. If Smart Score is selected, it uses the configured weights even if not active globally."
          isAtTop={okayTargetsAtTop}
          order={secondarySortForOkay}
          onAtTopChange={(isAtTop) => changeSettings({ okayTargetsAtTop: isAtTop })}
          onOrderChange={(order) => changeSettings({ secondarySortForOkay: order })}
        />
      }
    />
  );
});
