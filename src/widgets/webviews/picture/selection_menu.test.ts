import { expect, test } from "vitest";
import { getMenuPosition } from "./selection_menu.ts";

const room = { width: 400, height: 600 };
const menu = { width: 270, height: 44 };
const at = (x: number, y: number) => ({ x, y, width: 0, height: 20 });

test.each([
  ["a word in the midst of the page", at(180, 300), at(220, 300)],
  ["a narrow field at the left edge", at(0, 300), at(40, 300)],
  ["a narrow field at the right edge", at(360, 300), at(400, 300)],
  ["the first line", at(0, 5), at(400, 5)],
  ["the whole of a long page", at(10, -200), at(90, 5000)],
])("keeps the menu for selected text inside the picture and beside the text: %s", (_, start, end) => {
  const { left, top, transform } = getMenuPosition({ start, end, editable: true }, room);
  const own = (Number.parseFloat(transform.slice("translateX(".length)) / 100) * menu.width;
  const from = (Number.parseFloat(left) / 100) * room.width + own;
  expect(from).toBeGreaterThanOrEqual(0);
  expect(from + menu.width).toBeLessThanOrEqual(room.width);
  expect(top).toBeGreaterThanOrEqual(0);
  expect(top + menu.height).toBeLessThanOrEqual(room.height);
  expect(top + menu.height <= start.y || top >= Math.min(end.y + end.height, room.height - 54)).toBe(true);
});
