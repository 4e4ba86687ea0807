const key = "kuvo_cardRooms";

/** By the card's name, in px. */
type Rooms = Readonly<Record<string, number>>;

/** What each card took when this device last showed so many columns: the next start keeps it free for what comes late. */
export function knownRooms(columns: number): Rooms {
  const kept = JSON.parse(localStorage.getItem(key) ?? "{}") as { columns?: number; rooms?: Rooms };
  return kept.columns === columns ? (kept.rooms ?? {}) : {};
}

export function keepRooms(columns: number, page: Element) {
  const slots = [...page.querySelectorAll<HTMLElement>("[data-card]")];
  const rooms = Object.fromEntries(slots.map((slot) => [slot.dataset.card, slot.offsetHeight]));
  localStorage.setItem(key, JSON.stringify({ columns, rooms }));
}
