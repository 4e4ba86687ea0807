export interface Position {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}

/** Width and height of the floating button and of each action button, in pixels. */
const buttonSize = 40;
/** Height of the tab bar at the bottom of the screen, which the button must not cover. */
const tabBarHeight = 40;
/** Height of an action's label, with its distance from the button. */
const labelHeightWithGapToButton = 30;

/**
 * Angle in degrees over which the action buttons are spread, by their number: if they open upwards (`center`) or
 * sideways (`aside`).
 */
const fanSpreadDegreesByActionCount: Record<number, { center: number; aside: number }> = {
  2: { center: 60, aside: 60 },
  3: { center: 90, aside: 90 },
};
const defaultFanSpreadDegrees = { center: 140, aside: 120 };

/** Returns the distance between the floating button and its action buttons. */
function getFanRadius(count: number, direction: string): number {
  if (direction === "center") return count === 6 ? 100 : 75;
  return count === 6 ? 120 : count === 5 ? 100 : 90;
}

/**
 * Returns the positions of the action buttons relative to the floating button. They open above it ("center"), to its
 * right or to its left.
 */
export function getActionOffsetsFromFab(count: number, direction: string): Position[] {
  const { center, aside } = fanSpreadDegreesByActionCount[count] ?? defaultFanSpreadDegrees;
  const spreadDegrees = direction === "center" ? center : aside;
  const middleDegrees = direction === "center" ? 270 : direction === "right" ? 0 : 180;
  const fanShift = direction === "center" ? { x: 0, y: 20 } : { x: direction === "right" ? -30 : 30, y: 0 };
  const radius = getFanRadius(count, direction);
  return Array.from({ length: count }, (_, index) => {
    const angle = ((middleDegrees - spreadDegrees / 2 + (spreadDegrees / (count - 1)) * index) * Math.PI) / 180;
    return { x: radius * Math.cos(angle) + fanShift.x, y: radius * Math.sin(angle) + fanShift.y };
  });
}

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max));

/** Returns the nearest position of the button's top left corner that is on the screen and above the tab bar. */
export const clampFabPositionToScreen = ({ x, y }: Position, { width, height }: Size): Position => ({
  x: clamp(x, 0, width - buttonSize),
  y: clamp(y, 0, height - buttonSize - tabBarHeight),
});

/** Returns how far the open fan has to move so that all its buttons are on the screen. */
export function getFanOnScreenOffset(corner: Position, actionPositions: readonly Position[], size: Size): Position {
  const allPositions = [{ x: 0, y: 0 }, ...actionPositions];
  const getAxisOffset = (axis: "x" | "y", areaSize: number) => {
    const coordinates = allPositions.map((spot) => corner[axis] + spot[axis]);
    return Math.max(0, -Math.min(...coordinates)) || Math.min(0, areaSize - buttonSize - Math.max(...coordinates));
  };
  return { x: getAxisOffset("x", size.width), y: getAxisOffset("y", size.height - tabBarHeight) };
}

/**
 * Returns on which side of an action button its label is shown: on the outer side of the fan, or above the middle
 * buttons of a fan that opens upwards.
 */
export function getLabelSide({ x }: Position, direction: string): "left" | "right" | "over" {
  if (direction !== "center") return direction === "right" ? "right" : "left";
  if (Math.abs(x) < buttonSize) return "over";
  return x < 0 ? "left" : "right";
}

/**
 * Returns the position of an imaginary button at the outer end of a label. Keeping that on the screen keeps the label
 * readable.
 */
export function getLabelEndPosition(actionPosition: Position, direction: string, width: number): Position {
  const labelSide = getLabelSide(actionPosition, direction);
  if (labelSide === "over") return { x: actionPosition.x, y: actionPosition.y - labelHeightWithGapToButton };
  return { x: actionPosition.x + (labelSide === "left" ? -width : width), y: actionPosition.y };
}
