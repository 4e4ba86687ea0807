import type { PageScriptHelpers } from "../../page/page_script_helpers.ts";

type NumberRange = readonly [min: number, max: number];

export interface RowFilterConditions {
  /** CSS selector for the rows of the list. */
  rowSelector: string;
  levelRange: NumberRange;
  remainingHoursRange?: NumberRange;
  /** Allowed scores. A score is the level times the remaining minutes. */
  scoreRange?: NumberRange;
  /** A player name whose row is always shown. */
  alwaysShownName?: string;
  /** CSS selector: rows that contain a match are hidden. */
  disqualifyingContentSelector?: string;
}

/**
 * Runs in the game's web pages. Hides the rows of a list that don't match the filter, also rows that are added later. A
 * missing value never hides a row.
 */
export function filterRows(
  helpers: PageScriptHelpers,
  {
    rowSelector,
    levelRange,
    remainingHoursRange,
    scoreRange,
    alwaysShownName,
    disqualifyingContentSelector,
  }: RowFilterConditions,
) {
  const findRows = () => document.querySelectorAll<HTMLElement>(rowSelector);
  const isOutsideRange = (value: number, [min, max]: NumberRange = [0, Number.POSITIVE_INFINITY]) =>
    value < min || value > max;
  const matchesFilter = (row: HTMLElement) => {
    const readText = (selector: string) => row.querySelector(selector)?.textContent?.trim() ?? "";
    if (alwaysShownName && readText(".user.name").toLowerCase() === alwaysShownName.toLowerCase()) return true;
    const level = Number.parseInt(readText(".level").replace(/\D+/, ""), 10);
    const timeText = readText(".time");
    const readTimeUnit = (unit: string) => Number(new RegExp(`(\\d+)\\s*${unit}`, "i").exec(timeText)?.[1] ?? 0);
    const seconds =
      timeText === "" ? Number.NaN : readTimeUnit("h") * 3600 + readTimeUnit("m") * 60 + readTimeUnit("s");
    if (
      isOutsideRange(level, levelRange) ||
      isOutsideRange(seconds / 3600, remainingHoursRange) ||
      isOutsideRange((level * seconds) / 60, scoreRange)
    )
      return false;
    return !disqualifyingContentSelector || !row.querySelector(disqualifyingContentSelector);
  };
  const filterAllRows = () => {
    for (const row of findRows()) row.style.display = matchesFilter(row) ? "" : "none";
  };
  // Also observes text changes, as the page may reuse a row for another entry.
  helpers.runOnChanges(filterAllRows, { characterData: true });
  helpers.onEnd(() => {
    for (const row of findRows()) row.style.display = "";
  });
}
