/** Slider positions and their scores. Low scores get more room, as most inmates have one. */
const scalePoints = [
  [0, 0],
  [0.5, 40_000],
  [0.9, 175_000],
  [1, 250_000],
] as const;

function interpolate(value: number, fromColumn: 0 | 1, toColumn: 0 | 1): number {
  const nextIndex = Math.max(
    1,
    scalePoints.findIndex((point) => value <= point[fromColumn]),
  );
  const [low, high] = [scalePoints[nextIndex - 1]!, scalePoints[nextIndex]!];
  return (
    low[toColumn] +
    ((value - low[fromColumn]) * (high[toColumn] - low[toColumn])) / (high[fromColumn] - low[fromColumn])
  );
}

export const positionToScore = (position: number): number => Math.round(interpolate(position, 0, 1));
export const scoreToPosition = (score: number): number => interpolate(score, 1, 0);
