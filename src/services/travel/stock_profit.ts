/** Halves away from zero. */
const rounded = (value: number) => Math.sign(value) * Math.round(Math.abs(value));

/** What one item brings at home, in dollars. The fee is in percent of what it sells for. */
export const profitOf = (marketValue: number, cost: number, feePercent: number): number =>
  rounded(marketValue - (marketValue * feePercent) / 100 - cost);

/** The same for each hour of the way there and back. */
export const profitPerHourOf = (value: number, minutesOneWay: number): number =>
  rounded(value / ((2 * minutesOneWay) / 60));
