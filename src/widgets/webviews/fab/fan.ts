export interface Spot {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}

/** Width and height of the floating button and of each of its actions. */
const buttonSize = 40;
/** The tab strip keeps the lowest part of the screen. */
const keptBelow = 40;
/** With its distance from the button. */
const wordHeight = 30;

const angles: Record<number, { center: number; aside: number }> = {
  2: { center: 60, aside: 60 },
  3: { center: 90, aside: 90 },
};
const wideAngles = { center: 140, aside: 120 };

/** How far the actions travel. */
function fanRadius(count: number, direction: string): number {
  if (direction === "center") return count === 6 ? 100 : 75;
  return count === 6 ? 120 : count === 5 ? 100 : 90;
}

/** Where the actions stand around the button's middle: above it ("center"), right or left of it. */
export function fanSpots(count: number, direction: string): Spot[] {
  const { center, aside } = angles[count] ?? wideAngles;
  const spread = direction === "center" ? center : aside;
  const middle = direction === "center" ? 270 : direction === "right" ? 0 : 180;
  const shift = direction === "center" ? { x: 0, y: 20 } : { x: direction === "right" ? -30 : 30, y: 0 };
  const radius = fanRadius(count, direction);
  return Array.from({ length: count }, (_, place) => {
    const angle = ((middle - spread / 2 + (spread / (count - 1)) * place) * Math.PI) / 180;
    return { x: radius * Math.cos(angle) + shift.x, y: radius * Math.sin(angle) + shift.y };
  });
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** The nearest place for the button's top left corner that is on the screen and above the tabs. */
export const cornerInside = ({ x, y }: Spot, { width, height }: Size): Spot => ({
  x: clamp(x, 0, width - buttonSize),
  y: clamp(y, 0, height - buttonSize - keptBelow),
});

/** How far a fan that opens at this corner has to move until each of its buttons can be reached. */
export function fanMove(corner: Spot, spots: readonly Spot[], size: Size): Spot {
  const all = [{ x: 0, y: 0 }, ...spots];
  const move = (axis: "x" | "y", room: number) => {
    const places = all.map((spot) => corner[axis] + spot[axis]);
    return Math.max(0, -Math.min(...places)) || Math.min(0, room - buttonSize - Math.max(...places));
  };
  return { x: move("x", size.width), y: move("y", size.height - keptBelow) };
}

/** Where an action's word stands: on the fan's outer side, over the buttons in the middle of one that opens upwards. */
export function wordSide({ x }: Spot, direction: string): "left" | "right" | "over" {
  if (direction !== "center") return direction === "right" ? "right" : "left";
  if (Math.abs(x) < buttonSize) return "over";
  return x < 0 ? "left" : "right";
}

/** Where a button would stand that ends where an action's word does. */
export function wordEnd(spot: Spot, direction: string, width: number): Spot {
  const side = wordSide(spot, direction);
  if (side === "over") return { x: spot.x, y: spot.y - wordHeight };
  return { x: spot.x + (side === "left" ? -width : width), y: spot.y };
}
