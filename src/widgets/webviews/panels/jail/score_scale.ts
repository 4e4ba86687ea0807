/** Slider positions and their scores. Low scores get more room, as most inmates have one. */
const scalePoints = [
  [0, 0],
  [0.5, 40_000],
  [0.9, 175_000],
  [1, 250_000],
] as const;

function interpolate(value: number, from: 0 | 1, to: 0 | 1): number {
  const nextIndex = Math.max(
    1,
    scalePoints.findIndex((point) => value <= point[from]),
  );
  const [low, high] = [scalePoints[nextIndex - 1]!, scalePoints[nextIndex]!];
  return low[to] + ((value - low[from]) * (high[to] - low[to])) / (high[from] - low[from]);
}

export const positionToScore = (position: number): number => Math.round(interpolate(position, 0, 1));
export const scoreToPosition = (score: number): number => interpolate(score, 1, 0);
