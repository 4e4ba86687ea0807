import { mdiArrowDown, mdiArrowUp } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { Icon } from "../../widgets/common/icon.tsx";

interface Props {
  sort: { column: string; isAscending: boolean; choose(column: string): void };
  columns: readonly (readonly [column: string, label: string])[];
  /** Over the buttons at the rows' ends. */
  end?: string;
}

/** The head of a table that sorts by the column that is tapped. */
export const SortHeader = observer(({ sort, columns, end }: Props) => (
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
          onClick={() => sort.choose(column)}
        >
          {label}
          {isChosen && <Icon path={sort.isAscending ? mdiArrowUp : mdiArrowDown} size="s" />}
        </button>
      );
    })}
    {end && <span className="dt-end">{end}</span>}
  </div>
));
