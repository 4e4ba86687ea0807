import { int, maybe, type RecordOf, record } from "../record.ts";

/** The player's own lifetime counters that are set beside another player's. */
export const Personalstats = record({
  statenhancersused: maybe(int),
  exttaken: maybe(int),
  lsdtaken: maybe(int),
  xantaken: maybe(int),
  networth: maybe(int),
  energydrinkused: maybe(int),
  refills: maybe(int),
});

export const OwnPersonalStatsModel = record({ personalstats: maybe(Personalstats) });
export type OwnPersonalStatsModel = RecordOf<typeof OwnPersonalStatsModel>;
