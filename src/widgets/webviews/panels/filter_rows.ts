import type { PageKit } from "../page/page_kit.ts";

type Range = readonly [least: number, most: number];

export interface RowFilter {
  /** CSS selector for the rows of the list. */
  rowSelector: string;
  levelRange: Range;
  hoursRange?: Range;
  /** Allowed scores. A score is the level times the remaining minutes. */
  scoreRange?: Range;
  /** A player name whose row is always shown. */
  alwaysShownName?: string;
  /** CSS selector: rows that contain a match are hidden. */
  hiddenSelector?: string;
}

/**
 * Runs in the game's web pages. Hides the rows of a list that don't match the filter, also rows that are added later. A
 * missing value never hides a row.
 */
export function filterRows(
  kit: PageKit,
  { rowSelector, levelRange, hoursRange, scoreRange, alwaysShownName, hiddenSelector }: RowFilter,
) {
  const findRows = () => document.querySelectorAll<HTMLElement>(rowSelector);
  const isOutside = (value: number, [least, most]: Range = [0, Number.POSITIVE_INFINITY]) =>
    value < least || value > most;
  const isWanted = (row: HTMLElement) => {
    const text = (of: string) => row.querySelector(of)?.textContent?.trim() ?? "";
    if (alwaysShownName && text(".user.name").toLowerCase() === alwaysShownName.toLowerCase()) return true;
    const level = Number.parseInt(text(".level").replace(/\D+/, ""), 10);
    const time = text(".time");
    const count = (unit: string) => Number(new RegExp(`(\\d+)\\s*${unit}`, "i").exec(time)?.[1] ?? 0);
    const seconds = time === "" ? Number.NaN : count("h") * 3600 + count("m") * 60 + count("s");
    if (
      isOutside(level, levelRange) ||
      isOutside(seconds / 3600, hoursRange) ||
      isOutside((level * seconds) / 60, scoreRange)
    )
      return false;
    return !hiddenSelector || !row.querySelector(hiddenSelector);
  };
  const filter = () => {
    for (const row of findRows()) row.style.display = isWanted(row) ? "" : "none";
  };
  // Also observes text changes, as the page may reuse a row for another entry.
  kit.runOnChanges(filter, { characterData: true });
  kit.onEnd(() => {
    for (const row of findRows()) row.style.display = "";
  });
}
