import "./shortcuts.css";
import { type ReactNode, type UIEvent, useRef, useState } from "react";

const columns = 5;
const tilesPerPage = 2 * columns;

interface Props {
  /** Elements with a React key each. */
  tiles: readonly ReactNode[];
  /** Width of a tile in rem. */
  tileWidth: number;
  tileHeight: number;
}

/** Shows tiles on pages of two rows with five tiles each. The user scrolls sideways from page to page. */
export function ShortcutPagedGrid({ tiles, tileWidth, tileHeight }: Props) {
  const [visiblePage, setVisiblePage] = useState(0);
  const view = useRef<HTMLDivElement>(null);
  const pages = Array.from({ length: Math.ceil(tiles.length / tilesPerPage) }, (_, page) =>
    tiles.slice(page * tilesPerPage, (page + 1) * tilesPerPage),
  );
  const current = Math.min(visiblePage, pages.length - 1);
  const rows = (pages[current]?.length ?? 0) > columns ? 2 : 1;
  const updateVisiblePage = ({ currentTarget: { scrollLeft, clientWidth } }: UIEvent) => {
    if (clientWidth > 0) setVisiblePage(Math.round(scrollLeft / clientWidth));
  };
  const scrollToPage = (page: number) =>
    view.current?.scrollTo({ left: page * view.current.clientWidth, behavior: "smooth" });
  return (
    <div>
      <div ref={view} className="s-pages" style={{ height: `${rows * tileHeight}rem` }} onScroll={updateVisiblePage}>
        {pages.map((page, place) => (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: a page is identified only by its position
            key={place}
            className="s-leaf"
            style={{
              gridTemplateColumns: `repeat(${Math.min(page.length, columns)}, minmax(0, ${tileWidth}rem))`,
              gridAutoRows: `${tileHeight}rem`,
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
              onClick={() => scrollToPage(place)}
            >
              <i />
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
