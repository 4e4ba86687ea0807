/*
 * Tests the arithmetic of `CardPlaces` and `shiftOf` on lists written as short strings. The first
 * table fixes where cards stand and how long the list gets, and the last one by how much the view
 * has to follow when a list changes. Both depend on the sizes below, which give one lane for
 * `phone` and two for `desk`.
 */
import { expect, test } from "vitest";
import { CardPlaces, lineId, shiftOf } from "./card_places.ts";

const phone = { width: 412, leastWidth: 352 };
const desk = { width: 800, leastWidth: 352 };
const closed = 92;

/** Cards by their names; a capital one is open. */
function placesOf(cards: string, size = phone, apart?: number, line = 44) {
  // The line has to be recognised first, because its lower-case id would otherwise get the height
  // of a closed card.
  const heightOf = (id: string) => (id === lineId ? line : id === id.toUpperCase() ? closed + 200 : closed);
  return new CardPlaces([...cards], { ...size, heightOf }, apart);
}

// An open first card ends at 292 + 8 = 300, where the third card begins, while the fourth stays at
// 100 in the other lane.
test.each([
  ["below each other on a phone", placesOf("abc"), [0, 100, 200], 300],
  ["across at the desk", placesOf("abc", desk), [0, 0, 100], 200],
  ["in one lane where large text needs the room", placesOf("ab", { ...desk, leastWidth: 458 }), [0, 100], 200],
  ["so that an open one moves only its own lane", placesOf("Abcde", desk), [0, 0, 300, 100, 400], 500],
  // Who stands apart leaves the rest of their row empty.
  ["some apart, above a line", placesOf("abcd", desk, 1, 20), [0, 128, 128, 228], 328],
  ["all below the line", placesOf("ab", phone, 0), [52, 152], 252],
])("cards stand %s", (_, places, tops, total) => {
  expect([places.ids.map((_, index) => places.at(index).top), places.total]).toEqual([tops, total]);
});

test("what reaches into the screen is drawn, however far above it begins", () => {
  // Tops are 0, 100, 200, 500 and 600. The third card ends at 500, below 450, and the fourth
  // begins above 550.
  expect(placesOf("abCde").between(450, 550)).toEqual([2, 3]);
});

/**
 * `opened` passes this same array on, which `shiftOf` takes as the sign that no card came, went or
 * changed its order.
 */
const ids = [..."abcdefgh"];
/** The same list, with this one open. */
const opened = (open: string, size = phone) =>
  new CardPlaces(ids, { ...size, heightOf: (id) => (id === open ? closed + 200 : closed) });
const same = opened("");

// After two cards go, those seen from 250 on all move by -200. In the reversed list the three seen
// move by 100, -100 and -300, so no shift has a majority and the result is 0.
test.each([
  ["one opens above the screen", same, opened("a"), 250, 200],
  ["one opens at its edge", same, opened("c"), 250, 0],
  ["one opens on it", same, opened("d"), 250, 0],
  ["one opens above, in another lane", opened("", desk), opened("a", desk), 250, 0],
  ["two above it go", placesOf("abcdefgh"), placesOf("cdefgh"), 250, -200],
  ["the order is quite another one", placesOf("abcdefgh"), placesOf("hgfedcba"), 250, 0],
  ["others come first, and the player looks at the beginning", placesOf("cd"), placesOf("abcd"), 0, 0],
  [
    "a search finds others, with the line on the screen",
    placesOf("abcdefgh", phone, 2),
    placesOf("abg", phone, 2),
    150,
    0,
  ],
  ["one more stands above that line", placesOf("abcdefgh", phone, 2), placesOf("abecdfgh", phone, 3), 150, 100],
])("what the player looks at stays: %s", (_, former, now, view, shift) => {
  expect(shiftOf(former, now, view, 300)).toBe(shift);
});
