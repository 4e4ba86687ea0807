/*
 * Checks the card positions and the scroll correction with plain numbers, without a DOM. Strings
 * of letters become layouts whose heights follow from upper or lower case, and two tables of cases
 * compare the results with tops and shifts worked out by hand. A closed card takes 92 + 8 px of
 * gap, so tops in one column advance by 100, and by 300 after an open card.
 */
import { expect, test } from "vitest";
import { CardLayout, dividerBelowTopGroupId, getScrollShift } from "./card_layout.ts";

/**
 * One column: 412 - 16 + 8 = 404 px are available, and a column needs 352 + 8 = 360.
 */
const phoneSize = { listWidth: 412, minCardWidth: 352 };
/**
 * Two columns, as 792 / 360 is 2.2. A minimum of 458 leaves one, as 792 / 466 is 1.7.
 */
const desktopSize = { listWidth: 800, minCardWidth: 352 };
const closedCardHeight = 92;

/** Makes a layout with one card for each letter. A capital letter is an open card. */
function makeLayout(cards: string, size = phoneSize, topGroupSize?: number, dividerHeight = 44) {
  const getHeight = (id: string) =>
    id === dividerBelowTopGroupId ? dividerHeight : id === id.toUpperCase() ? closedCardHeight + 200 : closedCardHeight;
  return new CardLayout([...cards], { ...size, getHeight }, topGroupSize);
}

// With one card above a divider of 20 px, the divider stands at 100 and both columns restart at
// 100 + 20 + 8 = 128. An empty top group puts the divider at 0, so the cards begin at 44 + 8 = 52.
test.each([
  ["below each other on a phone", makeLayout("abc"), [0, 100, 200], 300],
  ["side by side in a wide window", makeLayout("abc", desktopSize), [0, 0, 100], 200],
  [
    "in one column when large text needs the width",
    makeLayout("ab", { ...desktopSize, minCardWidth: 458 }),
    [0, 100],
    200,
  ],
  ["so that an open card moves only its own column", makeLayout("Abcde", desktopSize), [0, 0, 300, 100, 400], 500],
  // The cards after the top group begin below the divider, although there is a free column above it.
  ["with a top group above the divider", makeLayout("abcd", desktopSize, 1, 20), [0, 128, 128, 228], 328],
  ["all below the divider when the top group is empty", makeLayout("ab", phoneSize, 0), [52, 152], 252],
])("positions cards %s", (_, layout, tops, totalHeight) => {
  expect([layout.cardIds.map((_, index) => layout.getPositionByIndex(index).top), layout.totalHeight]).toEqual([
    tops,
    totalHeight,
  ]);
});

test("includes a tall card that begins far above the range", () => {
  // The open card spans 200 to 500 and the next one begins at 500, so both overlap the range. The
  // last one begins at 600 and ends the search.
  expect(makeLayout("abCde").findCardIndexesOverlappingRange(450, 550)).toEqual([2, 3]);
});

/**
 * Layouts must share this very array: `getScrollShift` compares `cardIds` by identity to recognise
 * that only heights have changed. `makeLayout` creates a new array each time and so leads to the
 * other branch.
 */
const ids = [..."abcdefgh"];
/** Returns the same list of cards with one card opened. */
const createLayoutWithOpenCard = (open: string, size = phoneSize) =>
  new CardLayout(ids, { ...size, getHeight: (id) => (id === open ? closedCardHeight + 200 : closedCardHeight) });
const layoutWithoutOpenCard = createLayoutWithOpenCard("");

// In two columns, the cards at offset 250 shift by 200 and 0. Neither shift has a majority, so the
// result is 0. In the last case the divider decides: it moves from 200 to 300.
test.each([
  ["a card opens above the screen", layoutWithoutOpenCard, createLayoutWithOpenCard("a"), 250, 200],
  ["a card opens at the screen's upper edge", layoutWithoutOpenCard, createLayoutWithOpenCard("c"), 250, 0],
  ["a card opens on the screen", layoutWithoutOpenCard, createLayoutWithOpenCard("d"), 250, 0],
  [
    "a card opens above the screen in another column",
    createLayoutWithOpenCard("", desktopSize),
    createLayoutWithOpenCard("a", desktopSize),
    250,
    0,
  ],
  ["two cards above the screen are removed", makeLayout("abcdefgh"), makeLayout("cdefgh"), 250, -200],
  ["the order is reversed (no common shift)", makeLayout("abcdefgh"), makeLayout("hgfedcba"), 250, 0],
  ["new cards come first while the list is at its top (doesn't scroll)", makeLayout("cd"), makeLayout("abcd"), 0, 0],
  [
    "a search removes cards while the divider is visible",
    makeLayout("abcdefgh", phoneSize, 2),
    makeLayout("abg", phoneSize, 2),
    150,
    0,
  ],
  [
    "a card moves above the visible divider",
    makeLayout("abcdefgh", phoneSize, 2),
    makeLayout("abecdfgh", phoneSize, 3),
    150,
    100,
  ],
])("keeps the visible cards in place when %s", (_, formerLayout, newLayout, scrollOffset, shift) => {
  expect(getScrollShift(formerLayout, newLayout, scrollOffset, 300)).toBe(shift);
});
