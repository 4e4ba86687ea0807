/** Slider positions and their scores. Low scores get more room, as most inmates have one. */
const marks = [
  [0, 0],
  [0.5, 40_000],
  [0.9, 175_000],
  [1, 250_000],
] as const;

function between(value: number, from: 0 | 1, to: 0 | 1): number {
  const next = Math.max(
    1,
    marks.findIndex((mark) => value <= mark[from]),
  );
  const [low, high] = [marks[next - 1]!, marks[next]!];
  return low[to] + ((value - low[from]) * (high[to] - low[to])) / (high[from] - low[from]);
}

export const scoreAt = (position: number): number => Math.round(between(position, 0, 1));
export const positionOf = (score: number): number => between(score, 1, 0);
