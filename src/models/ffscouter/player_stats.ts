import { JsonObject, Real } from "../../utils/exact_json.ts";
import { int, type Kind, maybe, or, type RecordOf, real, record, text, tolerant } from "../record.ts";

const rounded = (value: number) => Math.sign(value) * Math.round(Math.abs(value));

/** Shares by the stat's name, in whole percent; what isn't a number is left out. */
const shares: Kind<Map<string, number>> = {
  kind: "shares by stat",
  read(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const numbers = [...value].flatMap(([stat, share]): [string, number][] => {
      const number = share instanceof Real ? share.value : int.read(share);
      return number === undefined ? [] : [[stat, rounded(number)]];
    });
    return numbers.length > 0 ? new Map(numbers) : undefined;
  },
  write: (value) => value,
};

/** How a player's strength is shared out among the four stats. */
export const FFScouterDistribution = record({
  last_updated: maybe(int),
  distribution_human: maybe(text),
  stats_percentage: tolerant(shares),
});
export type FFScouterDistribution = RecordOf<typeof FFScouterDistribution>;

export const hasDistribution = ({ distributionHuman, statsPercentage }: FFScouterDistribution): boolean =>
  Boolean(distributionHuman) || (statsPercentage?.size ?? 0) > 0;

const estimate = {
  bs_estimate: maybe(int),
  bs_estimate_human: maybe(text),
  /** How fair a fight against that player is, for whose key has asked. */
  fair_fight: maybe(real),
};
const source = {
  bss_public: maybe(int),
  source: maybe(text),
  distribution: maybe(FFScouterDistribution),
};

/** What the service thinks of one player. */
export const FFScouterPlayerStats = record({
  player_id: maybe(int),
  ...estimate,
  last_updated: maybe(int),
  ...source,
});
export type FFScouterPlayerStats = RecordOf<typeof FFScouterPlayerStats>;

/** The same as it is kept between two runs. */
export const StoredEstimate = record({
  player_id: or(int, 0),
  ...estimate,
  last_updated_by_ffscouter: maybe(int),
  cached_at: or(int, 0),
  ...source,
});
export type StoredEstimate = RecordOf<typeof StoredEstimate>;
