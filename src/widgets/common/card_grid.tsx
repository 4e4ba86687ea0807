import "./card_grid.css";
import { type ReactNode, useCallback, useLayoutEffect, useMemo, useReducer, useRef, useState } from "react";
import { pixelsInRem } from "../../utils/rem.ts";
import { type CardPlace, CardPlaces, commonShift, mostCommon } from "./card_places.ts";

/** How far around the screen cards are drawn, and after which way it is looked again. */
const beyond = 400;
const step = 200;
const glideMs = 200;
/** The line's place among those of the cards. */
const line = "line";

interface Props<T> {
  scroller: HTMLElement;
  items: readonly T[];
  idOf(item: T): string | number;
  /** So many of the first stand apart, above this line. */
  apart?: { count: number; line: ReactNode };
  /** Of a card, in rem: large text needs wider ones. */
  leastWidth?: number;
  children(item: T, index: number): ReactNode;
}

/**
 * A long list of cards, of which only those near the screen are drawn. They may open in place: what the player looks at
 * stays where it is, also when the order changes while they are in the midst of it. Who has moved glides to their new place.
 */
export function CardGrid<T>({ scroller, items, idOf, apart, leastWidth = 22, children }: Props<T>) {
  const box = useRef<HTMLDivElement>(null);
  const watch = useRef<ResizeObserver>(null);
  const [sizes] = useState(() => new Sizes());
  const [readings, placeAnew] = useReducer((count: number) => count + 1, 0);
  /** The list's own height at which the screen begins, roughly for drawing and exactly for what has to stay there. */
  const [near, setNear] = useState({ from: 0, to: step });
  const view = useRef(0);
  const before = useRef<Layout>({ ids: [], places: null, cards: new Map() });
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item keeps its id
  const ids = useMemo(() => items.map((item) => String(idOf(item))), [items]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading may have found other sizes
  const places = useMemo(() => {
    const { width, rem } = sizes;
    const lanes = { width, leastWidth: leastWidth * rem };
    return new CardPlaces(
      ids.map(sizes.heightOf),
      lanes,
      apart && { count: apart.count, height: sizes.heightOf(line) },
    );
  }, [ids, apart?.count, sizes, readings, leastWidth]);

  const look = useCallback(() => {
    // Another page is in front.
    if (scroller.clientHeight === 0) return;
    view.current = scroller.getBoundingClientRect().top - box.current!.getBoundingClientRect().top;
    const from = Math.floor(view.current / step) * step;
    const to = from + Math.ceil(scroller.clientHeight / step + 1) * step;
    setNear((now) => (now.from === from && now.to === to ? now : { from, to }));
  }, [scroller]);

  useLayoutEffect(() => {
    const list = box.current!;
    const observer = new ResizeObserver(() => {
      if (sizes.read(list)) placeAnew();
      look();
    });
    watch.current = observer;
    observer.observe(scroller);
    observer.observe(list);
    scroller.addEventListener("scroll", look, { passive: true });
    look();
    return () => {
      scroller.removeEventListener("scroll", look);
      observer.disconnect();
    };
  }, [scroller, look, sizes]);

  useLayoutEffect(() => {
    const list = box.current!;
    for (const card of list.children) watch.current?.observe(card);
    if (sizes.read(list)) {
      // Nobody has seen the cards yet where they don't belong.
      placeAnew();
      return;
    }
    const former = before.current;
    if (former.places === places) return;
    const now = new Map(ids.map((id, index) => [id, places.of(index)]));
    if (apart) now.set(line, { top: places.divider, left: 0 });
    before.current = { ids, places, cards: now };
    const shift = shiftOf(former, before.current, view.current, scroller.clientHeight);
    if (shift !== 0) {
      const top = scroller.getBoundingClientRect().top - list.getBoundingClientRect().top;
      scroller.scrollTop += view.current + shift - top;
      look();
    }
    glide(list, former.cards, now, shift);
  });

  return (
    <div ref={box} className="k-lanes" style={{ height: places.total }}>
      {apart && (
        <div data-id={line} style={{ top: places.divider }}>
          {apart.line}
        </div>
      )}
      {items.map((item, index) => {
        if (!places.isBetween(index, near.from - beyond, near.to + beyond)) return null;
        const id = ids[index]!;
        return (
          <div key={id} data-id={id} style={{ ...places.of(index), width: places.width }}>
            {children(item, index)}
          </div>
        );
      })}
    </div>
  );
}

/** How wide the list and how high its cards turned out to be. */
class Sizes {
  width = 0;
  rem = 16;
  /** What most have, for cards that were never drawn. */
  private _usual = 134;
  private readonly _heights = new Map<string, number>();

  readonly heightOf = (id: string) => this._heights.get(id) ?? this._usual;

  /** Looks at what is drawn. True: the cards were placed for other sizes. */
  read(list: HTMLElement): boolean {
    const width = list.clientWidth;
    const rem = pixelsInRem();
    if (width === 0) return false;
    if (width !== this.width || rem !== this.rem) {
      this.width = width;
      this.rem = rem;
      // They will be higher or lower, too.
      this._heights.clear();
      return true;
    }
    let isOther = false;
    for (const card of list.children as HTMLCollectionOf<HTMLElement>) {
      const id = card.dataset.id!;
      const height = card.offsetHeight;
      if (height !== this.heightOf(id)) isOther = true;
      this._heights.set(id, height);
    }
    if (isOther) [this._usual] = mostCommon(this._heights.values());
    return isOther;
  }
}

type Cards = ReadonlyMap<string, CardPlace>;

interface Layout {
  ids: readonly string[];
  places: CardPlaces | null;
  cards: Cards;
}

/** By how much the list goes on under the screen, so that what the player looks at stays there. */
function shiftOf(former: Layout, now: Layout, view: number, height: number): number {
  // Who looks at the beginning wants to see who is first.
  if (view <= 0) return 0;
  const common = (ids: Iterable<string>) =>
    commonShift(
      [...ids].filter((id) => now.cards.has(id)).map((id) => now.cards.get(id)!.top - former.cards.get(id)!.top),
    );
  if (former.ids === now.ids) {
    // One that opens stays, and so does what stands above it.
    const atEdge = new Map<number, string>();
    for (const [id, { top, left }] of former.cards) if (top <= view) atEdge.set(left, id);
    return common(atEdge.values());
  }
  const seen = [...former.cards].filter(([, { top }]) => top >= view && top < view + height).map(([id]) => id);
  return common(seen.includes(line) ? [line] : seen);
}

function glide(box: HTMLElement, before: Cards, now: Cards, shift: number) {
  if (window.matchMedia("(prefers-reduced-motion: reduce)").matches) return;
  for (const card of box.children as HTMLCollectionOf<HTMLElement>) {
    const [from, to] = [before.get(card.dataset.id!), now.get(card.dataset.id!)];
    if (!from || !to) continue;
    const [x, y] = [from.left - to.left, from.top + shift - to.top];
    // Who comes from afar is simply there.
    if ((x === 0 && y === 0) || Math.abs(y) > window.innerHeight) continue;
    const way = [{ transform: `translate(${x}px, ${y}px)` }, { transform: "none" }];
    card.animate?.(way, { duration: glideMs, easing: "ease-out" });
  }
}
