/*
 * Checks the geometry of the floating button's fan: where the button may stand, where its actions
 * and labels go, and how far an open fan must shift to stay on the screen. Action and label
 * positions are offsets from the button, with negative y pointing up.
 */
import { expect, test } from "vitest";
import {
  clampFabPositionToScreen,
  getActionOffsetsFromFab,
  getFanOnScreenOffset,
  getLabelEndPosition,
} from "./fan_layout.ts";

const phoneSize = { width: 400, height: 800 };

// The limits leave 40 at the right edge and 80 at the bottom: 400 - 40 = 360 and 800 - 80 = 720.
// The last case turns the phone, so y drops to 400 - 80 = 320.
test.each([
  [{ x: 5000, y: 5000 }, phoneSize, { x: 360, y: 720 }],
  [{ x: -3, y: 40 }, phoneSize, { x: 0, y: 40 }],
  [
    { x: 360, y: 720 },
    { width: 800, height: 400 },
    { x: 360, y: 320 },
  ],
])("keeps the button at %j on the screen", (corner, size, expected) => {
  expect(clampFabPositionToScreen(corner, size)).toEqual(expected);
});

test.each([
  ["center", 2, [-37.5, -45], [37.5, -45]],
  ["center", 6, [-94, -14], [94, -14]],
  ["right", 4, [15, -78], [15, 78]],
  ["left", 5, [-20, 87], [-20, -87]],
])("direction %s, %i actions: places the first and last one", (direction, count, first, last) => {
  const positions = getActionOffsetsFromFab(count, direction);
  expect(positions).toHaveLength(count);
  for (const [spot, [x, y]] of [
    [positions[0], first],
    [positions.at(-1), last],
  ] as const) {
    // Compares with a tolerance of half a unit, as the expected numbers are rounded.
    expect(spot!.x).toBeCloseTo(x!, 0);
    expect(spot!.y).toBeCloseTo(y!, 0);
  }
});

test("keeps all buttons and labels of the open fan on the screen", () => {
  for (const direction of ["center", "left", "right"]) {
    const buttonPositions = getActionOffsetsFromFab(6, direction);
    const positions = [...buttonPositions, ...buttonPositions.map((spot) => getLabelEndPosition(spot, direction, 80))];
    for (const x of [0, 180, 360]) {
      for (const y of [0, 360, 720]) {
        const fanOffset = getFanOnScreenOffset({ x, y }, positions, phoneSize);
        for (const spot of [{ x: 0, y: 0 }, ...positions]) {
          const at = { x: x + spot.x + fanOffset.x, y: y + spot.y + fanOffset.y };
          // Clamping leaves a position on the screen unchanged, so a distance near zero proves
          // that it was inside already.
          const nearestPosition = clampFabPositionToScreen(at, phoneSize);
          expect(Math.hypot(nearestPosition.x - at.x, nearestPosition.y - at.y), `${direction} ${x} ${y}`).toBeLessThan(
            0.01,
          );
        }
        // In the middle there is room on all sides, so the fan mustn't move.
        if (x === 180 && y === 360) expect(fanOffset).toEqual({ x: 0, y: 0 });
      }
    }
  }
});
