/** Sorts lists of other players. Each player's sort value is computed only once, not for every comparison. */
import type { Status } from "../models/profile/shared_blocks.ts";

type SortValue = number | string;

interface SortCriterion<P> {
  getValue(player: P): SortValue;
  /**
   * Returns the player's group. Lower groups always come first, whether the order is ascending or descending. For
   * example, players without a note are always last.
   */
  getGroup?(player: P): number;
}

interface SortCriteria<P> {
  /** Sort criteria by the name of the sort order without its "Asc" or "Des". */
  criterionBySortField: Readonly<Record<string, SortCriterion<P>>>;
  getPlayerName(player: P): string | null;
}

/** Criteria for lists that can be sorted by the end of a hospital stay. */
interface SortCriteriaIncludingHospital<P> extends SortCriteria<P> {
  /**
   * Whether the player is free to attack, e.g. not in hospital, in jail or abroad. Hospital sort orders list these
   * players separately.
   */
  isPlayerFreeToAttack(player: P): boolean;
  showsOkayFirstInHospitalSort: boolean;
  sortOrderAmongOkayPlayers: string;
}

/** Determines a player's position in the sorted list. Players are compared by the first field that differs. */
interface SortRankParts {
  /** Used by hospital sort orders: 0 or 2 for okay players, who come first or last; 1 for all others. */
  section: number;
  /** The result of `getGroup`. */
  group: number;
  value: SortValue;
  direction: 1 | -1;
  playerName: string;
}

/** Returns the end of the player's hospital stay in epoch seconds; 0: not in hospital. */
export const getHospitalEndSeconds = (status: Status | null): number =>
  status?.state === "Hospital" ? (status.until ?? 0) : 0;

export const isHospitalSort = (sort: string) => sort === "hospitalAsc" || sort === "hospitalDes";

/**
 * Returns the sort order for players who aren't in hospital. Their hospital times are all 0, so a hospital sort order
 * is replaced by sorting by name.
 */
export const replaceHospitalWithNameSort = <T extends string>(chosen: T) =>
  isHospitalSort(chosen) ? "nameAsc" : chosen;

const compareSortValues = (one: SortValue, other: SortValue) => (one < other ? -1 : one > other ? 1 : 0);

const compareRanks = (one: SortRankParts, other: SortRankParts) =>
  one.section - other.section ||
  one.group - other.group ||
  one.direction * compareSortValues(one.value, other.value) ||
  compareSortValues(one.playerName, other.playerName);

function createRankFunction<P>(
  sort: string,
  { criterionBySortField, getPlayerName }: SortCriteria<P>,
  section = 0,
): (player: P) => SortRankParts {
  const { getValue, getGroup } = criterionBySortField[sort.replace(/(Asc|Desc?)$/, "")]!;
  const direction = sort.endsWith("Asc") ? 1 : -1;
  return (player) => ({
    section,
    group: getGroup?.(player) ?? 0,
    value: getValue(player),
    direction,
    playerName: (getPlayerName(player) ?? "").toLowerCase(),
  });
}

function createHospitalRankFunction<P>(
  sort: string,
  criteria: SortCriteriaIncludingHospital<P>,
): (player: P) => SortRankParts {
  const { showsOkayFirstInHospitalSort, sortOrderAmongOkayPlayers, isPlayerFreeToAttack } = criteria;
  const rankByHospitalTime = createRankFunction(sort, criteria, 1);
  if (sort === "hospitalDes" && !showsOkayFirstInHospitalSort) return rankByHospitalTime;
  const rankOkayPlayer = createRankFunction(
    replaceHospitalWithNameSort(sortOrderAmongOkayPlayers),
    criteria,
    showsOkayFirstInHospitalSort ? 0 : 2,
  );
  return (player) => (isPlayerFreeToAttack(player) ? rankOkayPlayer : rankByHospitalTime)(player);
}

/** Returns the players in the given sort order, such as "levelAsc". Players with equal values are sorted by name. */
export function sortPlayers<P>(
  players: readonly P[],
  sort: string,
  criteria: SortCriteria<P> | SortCriteriaIncludingHospital<P>,
): P[] {
  const rank =
    "isPlayerFreeToAttack" in criteria && isHospitalSort(sort)
      ? createHospitalRankFunction(sort, criteria)
      : createRankFunction(sort, criteria);
  return players
    .map((player) => ({ player, rank: rank(player) }))
    .sort((one, other) => compareRanks(one.rank, other.rank))
    .map(({ player }) => player);
}
