import "./player_card.css";
import { type ReactNode, useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { type CardPlace, CardPlaces, commonShift } from "./card_places.ts";

/** How far around the screen cards are drawn, and after which way it is looked again. */
const beyond = 400;
const step = 200;
/** Until the first card was measured. */
const usualHeight = 134;
const glideMs = 200;

interface Props<T> {
  scroller: HTMLElement;
  items: readonly T[];
  idOf(item: T): number;
  /** So many of the first stand apart, above this word. */
  apart?: { count: number; word: string };
  children(item: T, index: number): ReactNode;
}

/**
 * A long list of cards of one height, of which only those near the screen are drawn. When the order changes while the
 * player is in the midst of it, what they look at stays where it is; who has moved glides to their new place.
 */
export function CardGrid<T>({ scroller, items, idOf, apart, children }: Props<T>) {
  const box = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: 0, height: usualHeight, rem: 16 });
  /** The list's own height at which the screen begins, roughly for drawing and exactly for what has to stay there. */
  const [near, setNear] = useState({ from: 0, to: 0 });
  const view = useRef(0);
  const before = useRef<ReadonlyMap<number, CardPlace>>(new Map());
  const places = useMemo(
    () => new CardPlaces(items.length, apart?.count ?? 0, size),
    [items.length, apart?.count, size],
  );

  const look = useCallback(() => {
    view.current = scroller.getBoundingClientRect().top - box.current!.getBoundingClientRect().top;
    const from = Math.floor(view.current / step) * step;
    const to = from + Math.ceil(scroller.clientHeight / step + 1) * step;
    setNear((now) => (now.from === from && now.to === to ? now : { from, to }));
  }, [scroller]);

  const isEmpty = items.length === 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first card that comes is measured
  useLayoutEffect(() => {
    const list = box.current!;
    const measure = () => {
      const height = list.querySelector("article")?.offsetHeight || usualHeight;
      const width = list.clientWidth;
      const rem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16;
      setSize((now) =>
        now.width === width && now.height === height && now.rem === rem ? now : { width, height, rem },
      );
      look();
    };
    measure();
    scroller.addEventListener("scroll", look, { passive: true });
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    observer.observe(list);
    return () => {
      scroller.removeEventListener("scroll", look);
      observer.disconnect();
    };
  }, [scroller, look, isEmpty]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another order or layout moves the cards
  useLayoutEffect(() => {
    const former = before.current;
    const now = new Map(items.map((item, index) => [idOf(item), places.of(index)]));
    before.current = now;
    const seen = [...former].filter(
      ([id, { top }]) => now.has(id) && top >= view.current && top < view.current + scroller.clientHeight,
    );
    // Who looks at the beginning wants to see who is first.
    const shift = view.current > 0 ? commonShift(seen.map(([id, { top }]) => now.get(id)!.top - top)) : 0;
    if (shift !== 0) {
      const top = scroller.getBoundingClientRect().top - box.current!.getBoundingClientRect().top;
      scroller.scrollTop += view.current + shift - top;
      look();
    }
    glide(box.current!, former, now, shift);
  }, [items, places]);

  return (
    <div ref={box} className="pc-grid" style={{ height: places.total }}>
      {apart && places.divider !== null && (
        <p className="pc-divider" style={{ top: places.divider }}>
          {apart.word}
        </p>
      )}
      {items.map((item, index) => {
        const place = places.of(index);
        if (place.top < near.from - beyond || place.top > near.to + beyond) return null;
        const id = idOf(item);
        return (
          <div key={id} data-id={id} style={{ ...place, width: places.width }}>
            {children(item, index)}
          </div>
        );
      })}
    </div>
  );
}

type Places = ReadonlyMap<number, CardPlace>;

function glide(box: HTMLElement, before: Places, now: Places, shift: number) {
  if (window.matchMedia("(prefers-reduced-motion: reduce)").matches) return;
  for (const card of box.querySelectorAll<HTMLElement>("[data-id]")) {
    const [from, to] = [before.get(Number(card.dataset.id)), now.get(Number(card.dataset.id))];
    if (!from || !to) continue;
    const [x, y] = [from.left - to.left, from.top + shift - to.top];
    // Who comes from afar is simply there.
    if ((x === 0 && y === 0) || Math.abs(y) > window.innerHeight) continue;
    const way = [{ transform: `translate(${x}px, ${y}px)` }, { transform: "none" }];
    card.animate?.(way, { duration: glideMs, easing: "ease-out" });
  }
}
