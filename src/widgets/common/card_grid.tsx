import "./card_grid.css";
import {
  type ReactNode,
  useCallback,
  useDeferredValue,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from "react";
import { layoutPart } from "../../utils/layout_parts.ts";
import { pixelsInRem } from "../../utils/rem.ts";
import { CardPlaces, lineId, mostCommon, shiftOf } from "./card_places.ts";
import { useAsInHand } from "./use_as_in_hand.ts";

/** How far around the screen cards are drawn, and after which way it is looked again. */
const beyond = 400;
const step = 200;
const glideMs = 200;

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
export function CardGrid<T>({ scroller, items: latest, idOf, apart, leastWidth = 22, children }: Props<T>) {
  const box = useRef<HTMLDivElement>(null);
  const watch = useRef<ResizeObserver>(null);
  const [sizes] = useState(() => new DrawnSizes(scroller));
  const [readings, placeAnew] = useReducer((count: number) => count + 1, 0);
  /** The list's own height at which the screen begins, roughly for drawing and exactly for what has to stay there. */
  const [near, setNear] = useState({ from: 0, to: step });
  const view = useRef(0);
  const order = useAsInHand(scroller, { items: latest, apart: apart?.count });
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item keeps its id
  const items = useMemo(() => {
    if (order.items === latest) return latest;
    const news = new Map(latest.map((item) => [idOf(item), item]));
    return order.items.map((item) => news.get(idOf(item)) ?? item);
  }, [order.items, latest]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item keeps its id
  const ids = useMemo(() => items.map((item) => String(idOf(item))), [items]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading may have found other sizes
  const places = useMemo(() => {
    const { width, rem, heightOf } = sizes;
    return new CardPlaces(ids, { width, leastWidth: leastWidth * rem, heightOf }, order.apart);
  }, [ids, order.apart, sizes, readings, leastWidth]);
  const before = useRef<CardPlaces>(null);

  // What the player sees comes first; what they may scroll to is drawn after it, unless it is there already.
  const isFirstPicture = useDeferredValue(places, null) !== places;
  const drawn = useRef<ReadonlySet<string>>(new Set());
  let cards = places.between(near.from - beyond, near.to + beyond);
  if (isFirstPicture) {
    // The very first card shows how many there is room for.
    const height = sizes.areKnown ? scroller.clientHeight : 1;
    const seen = new Set(places.between(view.current, view.current + height));
    cards = cards.filter((index) => seen.has(index) || drawn.current.has(ids[index]!));
  }

  const look = useCallback(() => {
    // Another page is in front.
    if (scroller.clientHeight === 0) return;
    view.current = scroller.getBoundingClientRect().top - box.current!.getBoundingClientRect().top;
    const from = Math.floor(view.current / step) * step;
    const to = Math.ceil((view.current + scroller.clientHeight) / step) * step;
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
    drawn.current = new Set(cardsIn(list).map(({ dataset }) => dataset.id!));
    if (sizes.read(list)) {
      // Nobody has seen the cards yet where they don't belong.
      placeAnew();
      return;
    }
    const former = before.current;
    before.current = places;
    if (!former || former === places) return;
    const shift = shiftOf(former, places, view.current, scroller.clientHeight);
    if (shift !== 0) {
      const top = scroller.getBoundingClientRect().top - list.getBoundingClientRect().top;
      scroller.scrollTop += view.current + shift - top;
      look();
    }
    glide(list, former, places, shift);
  });

  const shown = cards.map((index) => (
    <div key={ids[index]} data-id={ids[index]} style={{ ...places.at(index), width: places.width }}>
      {children(items[index]!, index)}
    </div>
  ));
  if (apart && places.line !== null) {
    const line = (
      <div key={lineId} data-id={lineId} style={{ top: places.line }}>
        {apart.line}
      </div>
    );
    // Keyboard and screen reader come to it where it stands.
    shown.splice(cards.filter((index) => index < order.apart!).length, 0, line);
  }
  return (
    <div ref={box} className="k-lanes" {...layoutPart("movingItems")} style={{ height: places.total }}>
      {shown}
    </div>
  );
}

const cardsIn = (list: HTMLElement) => [...(list.children as HTMLCollectionOf<HTMLElement>)];

/** How wide the list and how high its cards turned out to be. */
class DrawnSizes {
  width: number;
  rem = 16;
  /** What most have, for cards that were never drawn. */
  private _usual = 134;
  private readonly _heights = new Map<string, number>();

  constructor(scroller: HTMLElement) {
    this.width = scroller.clientWidth;
  }

  get areKnown() {
    return this._heights.size > 0;
  }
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
    for (const card of cardsIn(list)) {
      const id = card.dataset.id!;
      const height = card.offsetHeight;
      if (height !== this.heightOf(id)) isOther = true;
      this._heights.set(id, height);
    }
    if (isOther) [this._usual] = mostCommon(this._heights.values());
    return isOther;
  }
}

function glide(list: HTMLElement, before: CardPlaces, now: CardPlaces, shift: number) {
  if (window.matchMedia("(prefers-reduced-motion: reduce)").matches) return;
  const cards = cardsIn(list);
  const ways = cards.flatMap((card) => {
    const [from, to] = [before, now].map((places) => places.of(card.dataset.id!));
    // Who comes from afar is simply there.
    if (!from || !to || Math.abs(from.top + shift - to.top) > window.innerHeight) return [];
    return [{ card, x: from.left - to.left, y: from.top + shift - to.top }];
  });
  // A search has found others: there is nobody to follow with the eye.
  if (ways.length * 2 < cards.length) return;
  for (const { card, x, y } of ways) {
    if (x === 0 && y === 0) continue;
    const way = [{ transform: `translate(${x}px, ${y}px)` }, { transform: "none" }];
    card.animate?.(way, { duration: glideMs, easing: "ease-out" });
  }
}
