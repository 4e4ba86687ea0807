/*
 * Renders the sort orders of a list as radio buttons with a star each, and a box with the settings
 * for a hospital order. `SortTiles` divides the orders by their stars and draws both groups with
 * the same `tile` function, one order to a row. The choice, the stars and the box's settings
 * belong to the caller: a tap just runs a callback, and new props bring the result.
 */
import { mdiStar, mdiStarOutline } from "@mdi/js";
import FormControlLabel from "@mui/material/FormControlLabel";
import Radio from "@mui/material/Radio";
import { Fragment, type ReactNode } from "react";
import { isHospitalSort, orderAmongOkay } from "../../providers/player_order.ts";
import { SelectRow, SwitchRow } from "../common/form.tsx";
import { IconButton } from "../common/icon_button.tsx";

type Sorts<T> = readonly (readonly [sort: T, label: string])[];

interface TilesProps<T extends string> {
  sorts: Sorts<T>;
  /**
   * Null means that no order is chosen: no radio button is checked, and `hospitalOptions` stays
   * hidden.
   */
  chosen: T | null;
  favorites: readonly T[];
  /** Second lines. */
  help?: Partial<Record<T, string>>;
  /** Stands below a hospital order while it is the chosen one. */
  hospitalOptions: ReactNode;
  onChoose(sort: T): void;
  onFavorite(sort: T): void;
}

/** The orders of a list to choose from, the player's favourites first. */
export function SortTiles<T extends string>(props: TilesProps<T>) {
  const { sorts, chosen, favorites, help, hospitalOptions, onChoose, onFavorite } = props;
  // The fragment carries the key because a tile can have two parts, its row and the hospital
  // options. The options need both conditions: being chosen, and being a hospital order.
  const tile = ([sort, label]: Sorts<T>[number]) => {
    const isFavorite = favorites.includes(sort);
    return (
      <Fragment key={sort}>
        <div className="k-line">
          <FormControlLabel
            className="k-grow"
            control={<Radio checked={sort === chosen} onChange={() => onChoose(sort)} />}
            label={
              <>
                {label}
                {help?.[sort] && <small className="k-t11 k-quiet ls-more">{help[sort]}</small>}
              </>
            }
          />
          <IconButton
            path={isFavorite ? mdiStar : mdiStarOutline}
            label={`Favorite: ${label}`}
            pressed={isFavorite}
            className={isFavorite ? "k-orange" : ""}
            onTap={() => onFavorite(sort)}
          />
        </div>
        {sort === chosen && isHospitalSort(sort) && hospitalOptions}
      </Fragment>
    );
  };
  // Both filters run over `sorts`, so each group keeps that sequence, whatever the order of
  // `favorites`. The two conditions are opposites, which puts an order into exactly one group and
  // gives it one radio button.
  const preferred = sorts.filter(([sort]) => favorites.includes(sort));
  const others = sorts.filter(([sort]) => !favorites.includes(sort)).map(tile);
  // With no favourites, the plain list gets a heading of its own instead of an empty group above
  // it.
  if (preferred.length === 0) {
    return (
      <>
        <h2>Main sort criteria</h2>
        {others}
      </>
    );
  }
  return (
    <>
      <h2>Favorites</h2>
      {preferred.map(tile)}
      <hr />
      <h2>All sort criteria</h2>
      {others}
    </>
  );
}

interface OkayProps<T extends string> {
  sorts: Sorts<T>;
  label: string;
  help: string;
  orderLabel: string;
  orderHelp: string;
  isAtTop: boolean;
  order: T;
  onAtTop(isAtTop: boolean): void;
  onOrder(order: T): void;
}

/** Where those stand in a hospital order who aren't there. */
export function OkayAtTop<T extends string>(props: OkayProps<T>) {
  // The second field appears just while `isAtTop` is on. It offers no hospital orders, so `order`
  // first passes through `orderAmongOkay`, which keeps the shown value in step with the options.
  // `onOrder` isn't called for that replacement, but when the user picks an order.
  const { sorts, label, help, orderLabel, orderHelp, isAtTop, order, onAtTop, onOrder } = props;
  return (
    <section className="ls-box">
      <SwitchRow label={label} help={help} value={isAtTop} onChange={onAtTop} />
      {isAtTop && (
        <SelectRow
          label={orderLabel}
          help={orderHelp}
          value={orderAmongOkay(order) as T}
          options={sorts.filter(([sort]) => !isHospitalSort(sort))}
          onChange={onOrder}
        />
      )}
    </section>
  );
}
