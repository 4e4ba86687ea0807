import { JsonObject, RealNumber } from "../../utils/exact_json.ts";
import {
  int,
  nullable,
  nullIfInvalid,
  type RecordOf,
  real,
  record,
  text,
  type ValueType,
  withDefault,
} from "../record.ts";

const roundHalfAwayFromZero = (value: number) => Math.sign(value) * Math.round(Math.abs(value));

/** Whole percentages by the name of the battle stat. Entries that aren't numbers are left out. */
const statPercentagesType: ValueType<Map<string, number>> = {
  typeName: "shares by stat",
  readValueOrUndefined(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const statPercentages = [...value].flatMap(([stat, share]): [string, number][] => {
      const parsedNumber = share instanceof RealNumber ? share.value : int.readValueOrUndefined(share);
      return parsedNumber === undefined ? [] : [[stat, roundHalfAwayFromZero(parsedNumber)]];
    });
    return statPercentages.length > 0 ? new Map(statPercentages) : undefined;
  },
  writeValue: (value) => value,
};

/** How the total of a player's battle stats is divided among the four stats. */
export const FFScouterDistribution = record({
  last_updated: nullable(int),
  distribution_human: nullable(text),
  stats_percentage: nullIfInvalid(statPercentagesType),
});
export type FFScouterDistribution = RecordOf<typeof FFScouterDistribution>;

export const hasDistributionValues = ({ distributionHuman, statsPercentage }: FFScouterDistribution): boolean =>
  Boolean(distributionHuman) || (statsPercentage?.size ?? 0) > 0;

const estimateFields = {
  bs_estimate: nullable(int),
  bs_estimate_human: nullable(text),
  /** The fair-fight factor for a fight between this player and the owner of the API key. */
  fair_fight: nullable(real),
};
const estimateDetailFields = {
  bss_public: nullable(int),
  source: nullable(text),
  distribution: nullable(FFScouterDistribution),
};

/** The estimate of a player's battle stats in FFScouter's response. */
export const FFScouterPlayerStats = record({
  player_id: nullable(int),
  ...estimateFields,
  last_updated: nullable(int),
  ...estimateDetailFields,
});
export type FFScouterPlayerStats = RecordOf<typeof FFScouterPlayerStats>;

/** FFScouter's estimate of a player's battle stats, as the app stores it. */
export const StoredBattleStatsEstimate = record({
  player_id: withDefault(int, 0),
  ...estimateFields,
  last_updated_by_ffscouter: nullable(int),
  cached_at: withDefault(int, 0),
  ...estimateDetailFields,
});
export type StoredBattleStatsEstimate = RecordOf<typeof StoredBattleStatsEstimate>;
