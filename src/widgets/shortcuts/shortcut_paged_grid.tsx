import "./shortcuts.css";
import { type ReactNode, type UIEvent, useRef, useState } from "react";

const columnCount = 5;
const tilesPerPage = 2 * columnCount;

interface Props {
  /** Elements with a React key each. */
  tiles: readonly ReactNode[];
  /** Tiles become narrower if the grid has no room for this width. */
  maxTileWidthRem: number;
  tileHeightRem: number;
}

/** Shows tiles on pages of two rows with five tiles each. The user scrolls sideways from page to page. */
export function ShortcutPagedGrid({ tiles, maxTileWidthRem, tileHeightRem }: Props) {
  const [visiblePageIndex, setVisiblePageIndex] = useState(0);
  const scrollerRef = useRef<HTMLDivElement>(null);
  const pages = Array.from({ length: Math.ceil(tiles.length / tilesPerPage) }, (_, pageIndex) =>
    tiles.slice(pageIndex * tilesPerPage, (pageIndex + 1) * tilesPerPage),
  );
  const currentPageIndex = Math.min(visiblePageIndex, pages.length - 1);
  const rowCount = (pages[currentPageIndex]?.length ?? 0) > columnCount ? 2 : 1;
  const updateVisiblePage = ({ currentTarget: { scrollLeft, clientWidth } }: UIEvent) => {
    if (clientWidth > 0) setVisiblePageIndex(Math.round(scrollLeft / clientWidth));
  };
  const scrollToPage = (pageIndex: number) =>
    scrollerRef.current?.scrollTo({ left: pageIndex * scrollerRef.current.clientWidth, behavior: "smooth" });
  return (
    <div>
      <div
        ref={scrollerRef}
        className="s-pages"
        style={{ height: `${rowCount * tileHeightRem}rem` }}
        onScroll={updateVisiblePage}
      >
        {pages.map((page, index) => (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: a page is identified only by its position
            key={index}
            className="s-leaf"
            style={{
              gridTemplateColumns: `repeat(${Math.min(page.length, columnCount)}, minmax(0, ${maxTileWidthRem}rem))`,
              gridAutoRows: `${tileHeightRem}rem`,
            }}
          >
            {page}
          </div>
        ))}
      </div>
      {pages.length > 1 && (
        <div className="s-dots">
          {pages.map((_, index) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: a page is identified only by its position
              key={index}
              type="button"
              className="k-tap"
              aria-label={`Page ${index + 1} of ${pages.length}`}
              aria-current={index === currentPageIndex}
              onClick={() => scrollToPage(index)}
            >
              <i />
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
