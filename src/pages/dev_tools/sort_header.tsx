import { mdiArrowDown, mdiArrowUp } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { Icon } from "../../widgets/common/icon.tsx";

interface Props {
  sort: { column: string; isAscending: boolean; sortBy(column: string): void };
  columns: readonly (readonly [column: string, label: string])[];
  /** Label above the buttons at the end of the rows. */
  endLabel?: string;
}

/** Table header that sorts by the tapped column. */
export const SortHeader = observer(({ sort, columns, endLabel }: Props) => (
  <div className="dt-row dt-head">
    {columns.map(([column, label]) => {
      const isChosen = column === sort.column;
      return (
        <button
          key={column}
          type="button"
          className="k-tap"
          aria-pressed={isChosen}
          aria-label={isChosen ? `${label}, ${sort.isAscending ? "ascending" : "descending"}` : label}
          onClick={() => sort.sortBy(column)}
        >
          {label}
          {isChosen && <Icon path={sort.isAscending ? mdiArrowUp : mdiArrowDown} size="s" />}
        </button>
      );
    })}
    {endLabel && <span className="dt-end">{endLabel}</span>}
  </div>
));
