/*
 * Renders a row of header buttons that pass the tapped column to `sort.sortBy` and mark the
 * current sort column with an arrow. It keeps no state: `sort` holds the column and direction, and
 * sorting the rows is left to the parent.
 */
import { mdiArrowDown, mdiArrowUp } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { Icon } from "../../widgets/common/icon.tsx";

interface Props {
  sort: { columnName: string; isAscending: boolean; sortBy(column: string): void };
  /**
   * Column names must be unique, as they serve as React keys and are compared with
   * `sort.columnName`.
   */
  columns: readonly (readonly [column: string, label: string])[];
  /** Label above the buttons at the end of the rows. */
  rowButtonsHeading?: string;
}

/** Table header that sorts by the tapped column. */
export const SortHeader = observer(({ sort, columns, rowButtonsHeading }: Props) => (
  <div className="dt-row dt-head">
    {columns.map(([column, label]) => {
      const isSortColumn = column === sort.columnName;
      return (
        <button
          key={column}
          type="button"
          className="k-tap"
          aria-pressed={isSortColumn}
          aria-label={isSortColumn ? `${label}, ${sort.isAscending ? "ascending" : "descending"}` : label}
          onClick={() => sort.sortBy(column)}
        >
          {label}
          {isSortColumn && <Icon path={sort.isAscending ? mdiArrowUp : mdiArrowDown} size="s" />}
        </button>
      );
    })}
    {rowButtonsHeading && <span className="dt-end">{rowButtonsHeading}</span>}
  </div>
));
