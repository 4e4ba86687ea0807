import { readJson, toPlainValue } from "../../utils/exact_json.ts";

const layoutStorageKey = "kuvo_cardRooms";

interface SavedHeightsAndVisibleLines {
  columnCount?: number;
  /** Height of each card, by card name. */
  cardHeightsPx?: Readonly<Record<string, number>>;
  /** `data-line` attributes of the lines that were visible in the cards. */
  visibleLineIds?: readonly string[];
}

const loadHeightsAndVisibleLines = () =>
  toPlainValue(readJson(localStorage.getItem(layoutStorageKey) ?? "{}")) as SavedHeightsAndVisibleLines;

/**
 * Returns the height of each card as last saved for this number of columns. The next start reserves these heights, so
 * that cards don't jump when their data arrives.
 */
export function loadCardHeights(columnCount: number): Readonly<Record<string, number>> {
  const { columnCount: savedColumnCount, cardHeightsPx } = loadHeightsAndVisibleLines();
  return savedColumnCount === columnCount ? (cardHeightsPx ?? {}) : {};
}

/**
 * Returns whether the line with this `data-line` was visible when the layout was last saved. True when nothing is saved
 * yet.
 */
export const wasLineShownOrUnknown = (lineId: string): boolean =>
  loadHeightsAndVisibleLines().visibleLineIds?.includes(lineId) ?? true;

export function saveHeightsAndVisibleLines(columnCount: number, page: Element) {
  const cardElements = [...page.querySelectorAll<HTMLElement>("[data-card]")];
  const cardHeightsPx = Object.fromEntries(
    cardElements.map((cardElement) => [cardElement.dataset.card, cardElement.offsetHeight]),
  );
  const visibleLineIds = [...page.querySelectorAll<HTMLElement>("[data-line]")].map((line) => line.dataset.line);
  localStorage.setItem(layoutStorageKey, JSON.stringify({ columnCount, cardHeightsPx, visibleLineIds }));
}
