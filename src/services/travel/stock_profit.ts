/** Rounds to the nearest integer, and halves away from zero. */
const roundHalfAwayFromZero = (value: number) => Math.sign(value) * Math.round(Math.abs(value));

/**
 * Returns the profit in dollars for one item that is bought abroad and sold at home. The fee is in percent of the
 * selling price.
 */
export const getProfitPerItem = (marketValue: number, cost: number, feePercent: number): number =>
  roundHalfAwayFromZero(marketValue - (marketValue * feePercent) / 100 - cost);

/** Returns the profit per hour of flight, for the way there and back. */
export const getProfitPerHour = (profit: number, minutesOneWay: number): number =>
  roundHalfAwayFromZero(profit / ((2 * minutesOneWay) / 60));
