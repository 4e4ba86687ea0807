import type { NaturalNerveByPlayerId } from "../../../../providers/natural_nerve/natural_nerve.ts";
import type { PageScriptHelpers } from "../../page/page_script_helpers.ts";

/**
 * Runs in the faction's crimes page. Adds a column with each member's natural nerve, and highlights the user's own
 * crime.
 */
export function addNerveColumnAndHighlightUserCrime(
  helpers: PageScriptHelpers,
  nerves: NaturalNerveByPlayerId,
  playerId: number,
) {
  helpers.addStyles(`.kuvo-highlight-row { background: #f0f7 !important }
    .kuvo-table-row .kuvo-nnb { width: 40px }
    .kuvo-nnb-planning { width: 30px; padding-inline: 0 !important; font-size: 11px; text-align: center }
    @media (min-width: 785px) {
      .kuvo-table-row .level { width: 208px !important }
      .kuvo-table-row-planning .member { width: 230px !important }
    }
    @media (max-width: 386px) { .kuvo-nnb-planning { display: none } }`);

  const addCell = (row: Element, nextCellSelector: string, cellClass: string, value: string) => {
    const cell = document.createElement("li");
    cell.className = `kuvo-nnb ${cellClass}`;
    cell.textContent = value;
    // The cells may be in a list within the row.
    const nextCell = row.querySelector(nextCellSelector);
    (nextCell?.parentElement ?? row).insertBefore(cell, nextCell);
  };
  const getMemberId = (row: Element) => {
    const profileLink = row.querySelector<HTMLAnchorElement>("a[href*='profiles.php?XID=']");
    return /XID=(\d+)/.exec(profileLink?.href ?? "")?.[1];
  };
  const addColumn = (rows: readonly Element[], rowClass: string, nextCellSelector: string, cellClass: string) => {
    rows.forEach((row, index) => {
      if (row.querySelector(".kuvo-nnb")) return;
      row.classList.add(rowClass);
      const id = getMemberId(row);
      if (id !== undefined) addCell(row, nextCellSelector, cellClass, String(nerves[id] ?? "unk"));
      else if (index === 0) addCell(row, nextCellSelector, cellClass, "NNB");
    });
  };

  helpers.runOnChanges(() => {
    for (const table of document.querySelectorAll("ul.crimes-list > li :is(.details-wrap, .plans-wrap)")) {
      if (table.closest(".organize-wrap")) {
        const rows = [...table.querySelectorAll(":scope > ul > li > ul")];
        addColumn(rows, "kuvo-table-row", "li.stat", "stat");
        if (!rows.some((row) => Number(getMemberId(row)) === playerId)) continue;
        table.closest("ul.crimes-list > li")?.querySelector(":scope > ul.item")?.classList.add("kuvo-highlight-row");
      } else {
        // Highlights nothing in the table for planning a crime, as the user may be in several of these tables.
        const rows = [...table.querySelectorAll("div.plans-list > ul, ul.plans-list > li")];
        addColumn(rows, "kuvo-table-row-planning", "li.act", "kuvo-nnb-planning");
      }
    }
  });
  helpers.onEnd(() => {
    for (const cell of document.querySelectorAll(".kuvo-nnb")) cell.remove();
    for (const row of document.querySelectorAll(".kuvo-highlight-row")) row.classList.remove("kuvo-highlight-row");
  });
}
