import { readJson, toPlain } from "../../utils/exact_json.ts";

const key = "kuvo_cardRooms";

interface Kept {
  columns?: number;
  /** By the card's name, in px. */
  rooms?: Readonly<Record<string, number>>;
  lines?: readonly string[];
}

const kept = () => toPlain(readJson(localStorage.getItem(key) ?? "{}")) as Kept;

/** What each card took when this device last showed so many columns: the next start keeps it free for what comes late. */
export function knownRooms(columns: number): Readonly<Record<string, number>> {
  const { columns: last, rooms } = kept();
  return last === columns ? (rooms ?? {}) : {};
}

/** Whether the line with this `data-line` was on the page when this device last showed it. At the first start all were. */
export const stoodThere = (line: string): boolean => kept().lines?.includes(line) ?? true;

export function keepRooms(columns: number, page: Element) {
  const slots = [...page.querySelectorAll<HTMLElement>("[data-card]")];
  const rooms = Object.fromEntries(slots.map((slot) => [slot.dataset.card, slot.offsetHeight]));
  const lines = [...page.querySelectorAll<HTMLElement>("[data-line]")].map((line) => line.dataset.line);
  localStorage.setItem(key, JSON.stringify({ columns, rooms, lines }));
}
