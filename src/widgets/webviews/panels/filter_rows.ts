import type { PageKit } from "../page/page_kit.ts";

type Range = readonly [least: number, most: number];

export interface RowFilter {
  /** Selects the list's rows. */
  rows: string;
  levels: Range;
  hours?: Range;
  /** Level times minutes left. */
  scores?: Range;
  /** The row of this name always shows. */
  spared?: string;
  /** Rows that have one of these don't show. */
  unwanted?: string;
}

/**
 * Runs in the game's pages: shows only some rows of a list, also of those that come later. What a row doesn't tell
 * never hides it.
 */
export function filterRows(kit: PageKit, { rows, levels, hours, scores, spared, unwanted }: RowFilter) {
  const all = () => document.querySelectorAll<HTMLElement>(rows);
  const isOut = (value: number, [least, most]: Range = [0, Number.POSITIVE_INFINITY]) => value < least || value > most;
  const isWanted = (row: HTMLElement) => {
    const text = (of: string) => row.querySelector(of)?.textContent?.trim() ?? "";
    if (spared && text(".user.name").toLowerCase() === spared.toLowerCase()) return true;
    const level = Number.parseInt(text(".level").replace(/\D+/, ""), 10);
    const time = text(".time");
    const count = (unit: string) => Number(new RegExp(`(\\d+)\\s*${unit}`, "i").exec(time)?.[1] ?? 0);
    const seconds = time === "" ? Number.NaN : count("h") * 3600 + count("m") * 60 + count("s");
    if (isOut(level, levels) || isOut(seconds / 3600, hours) || isOut((level * seconds) / 60, scores)) return false;
    return !unwanted || !row.querySelector(unwanted);
  };
  const filter = () => {
    for (const row of all()) row.style.display = isWanted(row) ? "" : "none";
  };
  // The page may write others into the rows that are there.
  kit.runOnChanges(filter, { characterData: true });
  kit.atEnd(() => {
    for (const row of all()) row.style.display = "";
  });
}
