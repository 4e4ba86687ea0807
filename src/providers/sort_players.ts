/** Sorts lists of other players. Each player's sort value is computed only once, not for every comparison. */
import type { Status } from "../models/profile/shared_blocks.ts";

type SortValue = number | string;

interface SortCriterion<P> {
  value(player: P): SortValue;
  /**
   * Players of a lower group come first in ascending and descending order. For example, players without a note are
   * always last.
   */
  group?(player: P): number;
}

interface SortCriteria<P> {
  /** Sort criteria by the name of the sort order without its "Asc" or "Des". */
  criterionBySort: Readonly<Record<string, SortCriterion<P>>>;
  name(player: P): string | null;
}

/** Criteria for lists that can be sorted by the end of a hospital stay. */
interface HospitalCriteria<P> extends SortCriteria<P> {
  /** Whether the player is free to attack. Hospital sort orders list these players separately. */
  isOkay(player: P): boolean;
  okayAtTop: boolean;
  okayOrder: string;
}

interface SortRank {
  block: number;
  group: number;
  value: SortValue;
  direction: 1 | -1;
  name: string;
}

/** Returns the end of the player's hospital stay in epoch seconds; 0: not in hospital. */
export const getHospitalEndSeconds = (status: Status | null): number =>
  status?.state === "Hospital" ? (status.until ?? 0) : 0;

export const isHospitalSort = (sort: string) => sort === "hospitalAsc" || sort === "hospitalDes";

/**
 * Returns the sort order for players who are free to attack. Their hospital times are all 0, so a hospital sort order
 * is replaced by their names.
 */
export const getSortAmongOkay = <T extends string>(chosen: T) => (isHospitalSort(chosen) ? "nameAsc" : chosen);

const compare = (one: SortValue, other: SortValue) => (one < other ? -1 : one > other ? 1 : 0);

const compareRanks = (one: SortRank, other: SortRank) =>
  one.block - other.block ||
  one.group - other.group ||
  one.direction * compare(one.value, other.value) ||
  compare(one.name, other.name);

function createRanking<P>(
  sort: string,
  { criterionBySort: by, name }: SortCriteria<P>,
  block = 0,
): (player: P) => SortRank {
  const { value, group } = by[sort.replace(/(Asc|Desc?)$/, "")]!;
  const direction = sort.endsWith("Asc") ? 1 : -1;
  return (player) => ({
    block,
    group: group?.(player) ?? 0,
    value: value(player),
    direction,
    name: (name(player) ?? "").toLowerCase(),
  });
}

function createHospitalRanking<P>(sort: string, criteria: HospitalCriteria<P>): (player: P) => SortRank {
  const { okayAtTop, okayOrder, isOkay } = criteria;
  const byTime = createRanking(sort, criteria, 1);
  if (sort === "hospitalDes" && !okayAtTop) return byTime;
  const amongOkay = createRanking(getSortAmongOkay(okayOrder), criteria, okayAtTop ? 0 : 2);
  return (player) => (isOkay(player) ? amongOkay : byTime)(player);
}

/** Returns the players in this sort order. Players with equal values are sorted by name. */
export function sortPlayers<P>(
  players: readonly P[],
  sort: string,
  criteria: SortCriteria<P> | HospitalCriteria<P>,
): P[] {
  const rank =
    "isOkay" in criteria && isHospitalSort(sort)
      ? createHospitalRanking(sort, criteria)
      : createRanking(sort, criteria);
  return players
    .map((player) => ({ player, rank: rank(player) }))
    .sort((one, other) => compareRanks(one.rank, other.rank))
    .map(({ player }) => player);
}
