/*
 * Renders two lists from the shared `ForeignStockChoices`: stocks hidden in one country and items
 * hidden in all of them. Both go through one row renderer, whose button calls back into that
 * shared object, so the dialog keeps no copy of the choices. Once both lists are empty, it asks
 * its parent to close it.
 */
import { mdiUndo } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { CountryHelper, countriesAndHomeCity } from "../../models/travel/country_name.ts";
import { getShortCountryName } from "../../providers/foreign_stocks/stock_choices.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { Flag } from "../../widgets/travel/flag.tsx";

interface Props {
  /**
   * Used just for the names of blacklisted items. While it is null, those rows show the item's
   * number instead.
   */
  allGameItemsById: ItemsById | null;
  onClose(): void;
}

/** Lists hidden stocks and blacklisted items, each with a button to show it again. */
export const HiddenStocksAndItemsDialog = observer(({ allGameItemsById, onClose }: Props) => {
  const stockChoices = the("ForeignStockChoices");
  const { hiddenStocks, itemIdsHiddenEverywhere } = stockChoices;
  const isNothingHidden = hiddenStocks.length + itemIdsHiddenEverywhere.length === 0;
  // Runs after rendering, because `onClose` may change the parent's state, which React forbids
  // during a render. It also fires if the dialog opens with nothing hidden.
  useEffect(() => {
    if (isNothingHidden) onClose();
  }, [isNothingHidden, onClose]);
  // An undefined `country` becomes "", which leaves out the flag and the country in the label.
  const renderHiddenRow = (key: string, name: string, undo: () => void, country = "") => (
    <li key={key}>
      {/*
       * Includes the country in the label. Otherwise a double tap would also restore the next row with the same item,
       * because accidental taps are recognized by the button's label.
       */}
      <IconButton icon={mdiUndo} label={`Show ${country ? `${name}, ${country}` : name} again`} onTap={undo} />
      <span className="k-grow">{name}</span>
      {country && (
        <span className="fs-from">
          <Flag country={country} width={24} />
          <small>{getShortCountryName(CountryHelper.fromName(country))}</small>
        </span>
      )}
    </li>
  );
  return (
    <KuvoDialog name="What is hidden" onClose={onClose} actions={<Button onClick={onClose}>Close</Button>}>
      {hiddenStocks.length > 0 && (
        <section className="fs-hidden">
          <h2>Hidden stocks</h2>
          <ul>
            {hiddenStocks.map((stock) => {
              // The name and country code may be absent. Without a matching country the row still
              // appears, so the stock can be restored.
              const { id, name, countryCode } = stock;
              const country = countriesAndHomeCity.find(([, code]) => code === countryCode?.toLowerCase())?.[2];
              return renderHiddenRow(
                `${countryCode}-${id}`,
                name ?? `Item #${id}`,
                () => stockChoices.unhideStock(stock),
                country,
              );
            })}
          </ul>
        </section>
      )}
      {itemIdsHiddenEverywhere.length > 0 && (
        <section className="fs-hidden">
          <h2>
            Blacklisted items <small>(ALL COUNTRIES)</small>
          </h2>
          <ul>
            {itemIdsHiddenEverywhere.map((id) => {
              const name = allGameItemsById?.get(String(id))?.name ?? `Item #${id}`;
              // The suffix also ends up in the button's label, e.g. "Show Item #7 (all countries)
              // again", which keeps it distinct from a row for the same item in the upper list.
              return renderHiddenRow(String(id), `${name} (all countries)`, () =>
                stockChoices.setItemHiddenEverywhere(id, false),
              );
            })}
          </ul>
        </section>
      )}
    </KuvoDialog>
  );
});
