import { readJson, toPlainValue } from "../../utils/exact_json.ts";

const storageKey = "kuvo_cardRooms";

interface SavedLayout {
  columns?: number;
  /** Card heights in px, by card name. */
  rooms?: Readonly<Record<string, number>>;
  lines?: readonly string[];
}

const loadLayout = () => toPlainValue(readJson(localStorage.getItem(storageKey) ?? "{}")) as SavedLayout;

/**
 * Returns the height of each card as last saved for this number of columns. The next start reserves these heights, so
 * that cards don't jump when their data arrives.
 */
export function loadCardHeights(columns: number): Readonly<Record<string, number>> {
  const { columns: savedColumns, rooms } = loadLayout();
  return savedColumns === columns ? (rooms ?? {}) : {};
}

/**
 * Returns whether the line with this `data-line` was visible when the layout was last saved. True when nothing is saved
 * yet.
 */
export const wasLineShown = (line: string): boolean => loadLayout().lines?.includes(line) ?? true;

export function saveLayout(columns: number, page: Element) {
  const cards = [...page.querySelectorAll<HTMLElement>("[data-card]")];
  const rooms = Object.fromEntries(cards.map((slot) => [slot.dataset.card, slot.offsetHeight]));
  const lines = [...page.querySelectorAll<HTMLElement>("[data-line]")].map((line) => line.dataset.line);
  localStorage.setItem(storageKey, JSON.stringify({ columns, rooms, lines }));
}
