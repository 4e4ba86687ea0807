import { int, nullable, type RecordOf, record } from "../record.ts";

/** The user's lifetime statistics, such as how many drugs they have taken. Compared with another player's. */
export const Personalstats = record({
  statenhancersused: nullable(int),
  exttaken: nullable(int),
  lsdtaken: nullable(int),
  xantaken: nullable(int),
  networth: nullable(int),
  energydrinkused: nullable(int),
  refills: nullable(int),
});

export const OwnPersonalStatsModel = record({ personalstats: nullable(Personalstats) });
export type OwnPersonalStatsModel = RecordOf<typeof OwnPersonalStatsModel>;
