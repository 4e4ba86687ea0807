import "./shortcuts.css";
import { type ReactNode, type UIEvent, useRef, useState } from "react";

const columns = 5;
const tilesOfPage = 2 * columns;

interface Props {
  /** Elements with a React key each. */
  tiles: readonly ReactNode[];
  /** Width of a tile in rem. */
  width: number;
  height: number;
}

/** Shows tiles on pages of two rows with five tiles each. The user scrolls sideways from page to page. */
export function ShortcutPagedGrid({ tiles, width, height }: Props) {
  const [seen, setSeen] = useState(0);
  const view = useRef<HTMLDivElement>(null);
  const pages = Array.from({ length: Math.ceil(tiles.length / tilesOfPage) }, (_, page) =>
    tiles.slice(page * tilesOfPage, (page + 1) * tilesOfPage),
  );
  const current = Math.min(seen, pages.length - 1);
  const rows = (pages[current]?.length ?? 0) > columns ? 2 : 1;
  const follow = ({ currentTarget: { scrollLeft, clientWidth } }: UIEvent) => {
    if (clientWidth > 0) setSeen(Math.round(scrollLeft / clientWidth));
  };
  const show = (page: number) => view.current?.scrollTo({ left: page * view.current.clientWidth, behavior: "smooth" });
  return (
    <div>
      <div ref={view} className="s-pages" style={{ height: `${rows * height}rem` }} onScroll={follow}>
        {pages.map((page, place) => (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: a page is identified only by its position
            key={place}
            className="s-leaf"
            style={{
              gridTemplateColumns: `repeat(${Math.min(page.length, columns)}, minmax(0, ${width}rem))`,
              gridAutoRows: `${height}rem`,
            }}
          >
            {page}
          </div>
        ))}
      </div>
      {pages.length > 1 && (
        <div className="s-dots">
          {pages.map((_, place) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: a page is identified only by its position
              key={place}
              type="button"
              className="k-tap"
              aria-label={`Page ${place + 1} of ${pages.length}`}
              aria-current={place === current}
              onClick={() => show(place)}
            >
              <i />
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
