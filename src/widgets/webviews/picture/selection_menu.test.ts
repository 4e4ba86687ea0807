import { expect, test } from "vitest";
import { getMenuPositionStyle } from "./selection_menu.ts";

const pictureSize = { width: 400, height: 600 };
const menuSize = { width: 270, height: 44 };
const at = (x: number, y: number) => ({ x, y, width: 0, height: 20 });

test.each([
  ["a word in the midst of the page", at(180, 300), at(220, 300)],
  ["a narrow field at the left edge", at(0, 300), at(40, 300)],
  ["a narrow field at the right edge", at(360, 300), at(400, 300)],
  ["the first line", at(0, 5), at(400, 5)],
  ["the whole of a long page", at(10, -200), at(90, 5000)],
])("keeps the menu for selected text inside the picture and beside the text: %s", (_, start, end) => {
  const { left, top, transform } = getMenuPositionStyle({ start, end, editable: true }, pictureSize);
  const menuOffset = (Number.parseFloat(transform.slice("translateX(".length)) / 100) * menuSize.width;
  const menuLeft = (Number.parseFloat(left) / 100) * pictureSize.width + menuOffset;
  expect(menuLeft).toBeGreaterThanOrEqual(0);
  expect(menuLeft + menuSize.width).toBeLessThanOrEqual(pictureSize.width);
  expect(top).toBeGreaterThanOrEqual(0);
  expect(top + menuSize.height).toBeLessThanOrEqual(pictureSize.height);
  expect(top + menuSize.height <= start.y || top >= Math.min(end.y + end.height, pictureSize.height - 54)).toBe(true);
});
