import { readJson, toPlainValue } from "../../utils/exact_json.ts";

const layoutStorageKey = "kuvo_cardRooms";

interface SavedLayout {
  columns?: number;
  /** Card heights in px, by card name. */
  rooms?: Readonly<Record<string, number>>;
  /** `data-line` names of the lines that were visible. */
  lines?: readonly string[];
}

const loadLayout = () => toPlainValue(readJson(localStorage.getItem(layoutStorageKey) ?? "{}")) as SavedLayout;

/**
 * Returns the height of each card as last saved for this number of columns. The next start reserves these heights, so
 * that cards don't jump when their data arrives.
 */
export function loadCardHeights(columnCount: number): Readonly<Record<string, number>> {
  const { columns: savedColumns, rooms } = loadLayout();
  return savedColumns === columnCount ? (rooms ?? {}) : {};
}

/**
 * Returns whether the line with this `data-line` was visible when the layout was last saved. True when nothing is saved
 * yet.
 */
export const wasLineShown = (line: string): boolean => loadLayout().lines?.includes(line) ?? true;

export function saveLayout(columnCount: number, page: Element) {
  const cardElements = [...page.querySelectorAll<HTMLElement>("[data-card]")];
  const rooms = Object.fromEntries(
    cardElements.map((cardElement) => [cardElement.dataset.card, cardElement.offsetHeight]),
  );
  const lines = [...page.querySelectorAll<HTMLElement>("[data-line]")].map((line) => line.dataset.line);
  localStorage.setItem(layoutStorageKey, JSON.stringify({ columns: columnCount, rooms, lines }));
}
