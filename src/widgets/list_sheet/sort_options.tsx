/*
 * Renders the controls for choosing how a list of players is sorted. `SortOptions` splits the
 * orders into favourites and others, pairs opposite directions of the others in wide windows, and
 * puts the caller's hospital options below the row that holds a selected hospital order.
 * `OkayPlayersSortOptions` is a separate box for settings that go with such an order. Neither
 * component keeps the selection itself: values come in through props, and changes go out through
 * callbacks.
 */
import { mdiStar, mdiStarOutline } from "@mdi/js";
import FormControlLabel from "@mui/material/FormControlLabel";
import Radio from "@mui/material/Radio";
import useMediaQuery from "@mui/material/useMediaQuery";
import { Fragment, type ReactNode } from "react";
import { isHospitalSort, replaceHospitalWithNameSort } from "../../providers/sort_players.ts";
import { SelectRow, SwitchRow } from "../common/form.tsx";
import { IconButton } from "../common/icon_button.tsx";

type SortOption<T> = readonly [sort: T, label: string];
type SortOptionList<T> = readonly SortOption<T>[];

/** Returns a sort order without its direction, e.g. "level" for "levelAsc". */
const removeSortDirection = (sort: string) => sort.replace(/(Asc|Desc?)$/, "");

/** Groups both directions of each sort order into one row, except for orders that stand alone. */
function groupSortDirections<T extends string>(
  sorts: SortOptionList<T>,
  needsOwnRow: (sort: T) => boolean,
): SortOptionList<T>[] {
  // Rows hold one or two orders, in the sequence of `sorts`. From "levelDes", "levelAsc",
  // "nameDes", the first opens a row, the second joins it because both shorten to "level", and the
  // third opens the next row.
  const sortRows: SortOption<T>[][] = [];
  for (const one of sorts) {
    // Looks at the last row alone, so two directions are paired just when they are neighbours in
    // `sorts`. For the first order there is no row yet, and `first` is undefined.
    const [first, second] = sortRows.at(-1) ?? [];
    // The check of `second` limits a row to two orders, even if a third one shortened to the same
    // name.
    const isOppositeDirection = first && !second && removeSortDirection(first[0]) === removeSortDirection(one[0]);
    if (isOppositeDirection && !needsOwnRow(one[0])) sortRows.at(-1)!.push(one);
    else sortRows.push([one]);
  }
  return sortRows;
}

interface SortOptionsProps<T extends string> {
  sorts: SortOptionList<T>;
  /**
   * Null leaves all radio buttons unchecked and hides the hospital options.
   */
  selectedSort: T | null;
  sortsMarkedAsFavorite: readonly T[];
  /** Help texts below the labels. */
  helpBySort?: Partial<Record<T, string>>;
  /** Shown below an order by hospital time while that order is selected. */
  elementIfHospitalSortSelected: ReactNode;
  onChoose(sort: T): void;
  onToggleSortAsFavorite(sort: T): void;
}

/** Radio buttons for the sort orders of a list, with the user's favourites first. */
export function SortOptions<T extends string>(props: SortOptionsProps<T>) {
  const {
    sorts,
    selectedSort,
    sortsMarkedAsFavorite,
    helpBySort,
    elementIfHospitalSortSelected,
    onChoose,
    onToggleSortAsFavorite,
  } = props;
  // With `noSsr` the first render already uses the real window width. Otherwise it would start
  // with the narrow layout and then switch.
  const isWide = useMediaQuery("(min-width: 700px)", { noSsr: true });
  const renderOption = ([sort, label]: SortOption<T>) => {
    const isFavorite = sortsMarkedAsFavorite.includes(sort);
    return (
      <div key={sort} className="k-line">
        <FormControlLabel
          className="k-grow"
          control={<Radio checked={sort === selectedSort} onChange={() => onChoose(sort)} />}
          label={
            <>
              {label}
              {helpBySort?.[sort] && <small className="k-t11 k-quiet ls-more">{helpBySort[sort]}</small>}
            </>
          }
        />
        <IconButton
          icon={isFavorite ? mdiStar : mdiStarOutline}
          label={`Favorite: ${label}`}
          isPressed={isFavorite}
          className={isFavorite ? "k-orange" : ""}
          onTap={() => onToggleSortAsFavorite(sort)}
        />
      </div>
    );
  };
  // Takes a row of one or two orders, never an empty one, since the key comes from the first. The
  // hospital options follow the whole row rather than the selected order, so they don't come
  // between its two halves.
  const renderSortRow = (sorts: SortOptionList<T>) => (
    <Fragment key={sorts[0]![0]}>
      {sorts.length > 1 ? <div className="ls-two">{sorts.map(renderOption)}</div> : sorts.map(renderOption)}
      {sorts.some(([sort]) => sort === selectedSort && isHospitalSort(sort)) && elementIfHospitalSortSelected}
    </Fragment>
  );
  const renderSeparately = (sorts: SortOptionList<T>) => sorts.map((sort) => renderSortRow([sort]));
  // Filtering `sorts` keeps the favourites in the list's own sequence, not in the one in which
  // they were marked.
  const favoriteOptions = sorts.filter(([sort]) => sortsMarkedAsFavorite.includes(sort));
  // Favourites are taken out before the grouping, so the other direction of a favourite stands
  // alone, and no order gets two radio buttons.
  const otherSorts = sorts.filter(([sort]) => !sortsMarkedAsFavorite.includes(sort));
  const otherOptions = isWide
    ? groupSortDirections(otherSorts, (sort) => helpBySort?.[sort] !== undefined).map(renderSortRow)
    : renderSeparately(otherSorts);
  // Without favourites the first heading and the divider would have nothing to separate, so a
  // single group with another heading is shown.
  if (favoriteOptions.length === 0) {
    return (
      <>
        <h2>Main sort criteria</h2>
        {otherOptions}
      </>
    );
  }
  return (
    <>
      <h2>Favorites</h2>
      {renderSeparately(favoriteOptions)}
      <hr />
      <h2>All sort criteria</h2>
      {otherOptions}
    </>
  );
}

interface OkayPlayersSortProps<T extends string> {
  sorts: SortOptionList<T>;
  okayPlayersFirstLabel: string;
  okayPlayersFirstHelp: string;
  sortWithinOkayPlayersLabel: string;
  sortWithinOkayPlayersHelp: string;
  areOkayPlayersFirst: boolean;
  selectedSortWithinOkayPlayers: T;
  onOkayPlayersFirstChange(isAtTop: boolean): void;
  onSortWithinOkayPlayersChange(order: T): void;
}

/**
 * Options for an order by hospital time: whether players who aren't in hospital come first, and how these are sorted.
 */
export function OkayPlayersSortOptions<T extends string>(props: OkayPlayersSortProps<T>) {
  const {
    sorts,
    okayPlayersFirstLabel,
    okayPlayersFirstHelp,
    sortWithinOkayPlayersLabel,
    sortWithinOkayPlayersHelp,
    areOkayPlayersFirst,
    selectedSortWithinOkayPlayers,
    onOkayPlayersFirstChange,
    onSortWithinOkayPlayersChange,
  } = props;
  // The inner order matters just while okay players come first, so its field is hidden otherwise.
  // Hospital orders are missing from its options; the selected value therefore goes through
  // `replaceHospitalWithNameSort`, so that the field isn't given an order it doesn't offer. This
  // changes what is displayed; the callback still runs on the user's choice alone.
  return (
    <section className="ls-box">
      <SwitchRow
        label={okayPlayersFirstLabel}
        help={okayPlayersFirstHelp}
        value={areOkayPlayersFirst}
        onChange={onOkayPlayersFirstChange}
      />
      {areOkayPlayersFirst && (
        <SelectRow
          label={sortWithinOkayPlayersLabel}
          help={sortWithinOkayPlayersHelp}
          value={replaceHospitalWithNameSort(selectedSortWithinOkayPlayers) as T}
          options={sorts.filter(([sort]) => !isHospitalSort(sort))}
          onChange={onSortWithinOkayPlayersChange}
        />
      )}
    </section>
  );
}
