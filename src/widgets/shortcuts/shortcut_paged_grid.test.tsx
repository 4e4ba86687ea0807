import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ShortcutPagedGrid } from "./shortcut_paged_grid.tsx";

afterEach(cleanup);

const tiles = (count: number) => Array.from({ length: count }, (_, n) => `tile${n}`).map((name) => <i key={name} />);
const grid = (count: number) => <ShortcutPagedGrid tiles={tiles(count)} tileWidth={4} tileHeight={3} />;

test("shows ten tiles on a page, and is as high as the rows of the visible page", () => {
  const { container, rerender } = render(grid(12));
  const view = container.querySelector<HTMLElement>(".s-pages")!;
  const look = () => ({
    pages: [...view.children].map((page) => page.childElementCount),
    height: view.style.height,
    current: screen.queryAllByRole("button").findIndex((dot) => dot.getAttribute("aria-current") === "true"),
  });
  expect(look()).toEqual({ pages: [10, 2], height: "6rem", current: 0 });

  Object.defineProperty(view, "clientWidth", { value: 300 });
  for (const [scrollLeft, current, height] of [
    [149, 0, "6rem"],
    [151, 1, "3rem"],
  ] as const) {
    view.scrollLeft = scrollLeft;
    fireEvent.scroll(view);
    expect(look()).toMatchObject({ current, height });
  }
  rerender(grid(6));
  expect(look()).toEqual({ pages: [6], height: "6rem", current: -1 });
});
