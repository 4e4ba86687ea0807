/*
 * Renders the paged grid with 12 and then 6 tiles, and checks page sizes, height and the current
 * dot after scrolling and after tiles disappear.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ShortcutPagedGrid } from "./shortcut_paged_grid.tsx";

afterEach(cleanup);

const createTiles = (count: number) =>
  Array.from({ length: count }, (_, n) => `tile${n}`).map((name) => <i key={name} />);
const createGrid = (count: number) => (
  <ShortcutPagedGrid tiles={createTiles(count)} maxTileWidthRem={4} tileHeightRem={3} />
);

test("shows ten tiles on a page, and is as high as the rows of the visible page", () => {
  const { container, rerender } = render(createGrid(12));
  const pagesElement = container.querySelector<HTMLElement>(".s-pages")!;
  const getVisibleLayout = () => ({
    pages: [...pagesElement.children].map((page) => page.childElementCount),
    height: pagesElement.style.height,
    current: screen.queryAllByRole("button").findIndex((dot) => dot.getAttribute("aria-current") === "true"),
  });
  expect(getVisibleLayout()).toEqual({ pages: [10, 2], height: "6rem", current: 0 });

  // The grid ignores scroll events while clientWidth is 0, so the test supplies a width.
  Object.defineProperty(pagesElement, "clientWidth", { value: 300 });
  // The page changes at half the width: 149 / 300 rounds to 0, 151 / 300 to 1. Page 1 holds two
  // tiles, hence one row of 3rem.
  for (const [scrollLeft, current, height] of [
    [149, 0, "6rem"],
    [151, 1, "3rem"],
  ] as const) {
    pagesElement.scrollLeft = scrollLeft;
    fireEvent.scroll(pagesElement);
    expect(getVisibleLayout()).toMatchObject({ current, height });
  }
  // Page 1 is gone, so the index falls back to 0. A single page has no dots, hence -1.
  rerender(createGrid(6));
  expect(getVisibleLayout()).toEqual({ pages: [6], height: "6rem", current: -1 });
});
