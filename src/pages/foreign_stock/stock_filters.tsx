import {
  mdiDotsHorizontal,
  mdiFlower,
  mdiPill,
  mdiSelectAll,
  mdiSortAlphabeticalAscending,
  mdiSortClockAscendingOutline,
  mdiTeddyBear,
  mdiTools,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { countriesAndHomeCity } from "../../models/travel/country_name.ts";
import { getShortCountryName, type StockKind, stockKinds } from "../../providers/foreign_stocks/stock_choices.ts";
import { showToast } from "../../utils/toasts.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { ShowItemsToggle } from "../../widgets/list_sheet/filter_toggle.tsx";
import { Flag } from "../../widgets/travel/flag.tsx";

const stockKindIcons: Record<StockKind, string> = {
  Flowers: mdiFlower,
  Plushies: mdiTeddyBear,
  Drugs: mdiPill,
  "OC Items": mdiTools,
  Others: mdiDotsHorizontal,
};
const displayNamesByCountry = new Map(countriesAndHomeCity.map(([country, , name]) => [country, name]));

/** Toggles that choose which countries and kinds of items the stock list shows. */
export const StockFilters = observer(() => {
  const stockChoices = the("ForeignStockChoices");
  const { areCountriesAlphabetical, hiddenCountries, hiddenKinds } = stockChoices;
  const toggleCountriesAlphabetical = () => {
    stockChoices.toggleCountriesAlphabetical();
    const toastText = areCountriesAlphabetical
      ? "Showing countries by flight time"
      : "Showing countries alphabetically";
    showToast({ text: toastText, subject: "order of countries" });
  };
  return (
    <div className="fs-filters">
      <div className="k-line">
        <h2 className="k-grow">Countries</h2>
        <button type="button" className="k-tap fs-turn" onClick={toggleCountriesAlphabetical}>
          <Icon path={areCountriesAlphabetical ? mdiSortAlphabeticalAscending : mdiSortClockAscendingOutline} />
          {areCountriesAlphabetical ? "Alphabetical" : "By flight time"}
        </button>
      </div>
      <div className="fs-picks fs-flags">
        {stockChoices.allCountriesInChosenOrder.map((country) => (
          <ShowItemsToggle
            key={country}
            areItemsShown={!hiddenCountries.includes(country)}
            onChange={(isShown) => stockChoices.setCountryShown(country, isShown)}
          >
            <Flag country={displayNamesByCountry.get(country)!} width={26} />
            {getShortCountryName(country)}
          </ShowItemsToggle>
        ))}
        <ShowItemsToggle
          areItemsShown={hiddenCountries.length === 0}
          onChange={(isShown) => stockChoices.setCountryShown(null, isShown)}
        >
          <Icon path={mdiSelectAll} />
          ALL
        </ShowItemsToggle>
      </div>
      <h2>Items</h2>
      <div className="fs-picks">
        {stockKinds.map((kind) => (
          <ShowItemsToggle
            key={kind}
            areItemsShown={!hiddenKinds.includes(kind)}
            onChange={(isShown) => stockChoices.setKindShown(kind, isShown)}
          >
            <Icon path={stockKindIcons[kind]} />
            {kind}
          </ShowItemsToggle>
        ))}
      </div>
    </div>
  );
});
