/** Orders lists of other players. What an order looks at is read once for each of them, not once a comparison. */
import type { Status } from "../models/profile/shared_blocks.ts";

type Value = number | string;

interface Criterion<P> {
  value(player: P): Value;
  /** Whichever way the order runs, lower ones come first: whoever has no note is last both ways. */
  group?(player: P): number;
}

interface Criteria<P> {
  /** By the name of an order without its "Asc" or "Des". */
  by: Readonly<Record<string, Criterion<P>>>;
  name(player: P): string | null;
}

/** For lists with the hospital orders. */
interface HospitalCriteria<P> extends Criteria<P> {
  /** Free to attack: those orders have a place of its own for them. */
  isOkay(player: P): boolean;
  okayAtTop: boolean;
  okayOrder: string;
}

interface Rank {
  block: number;
  group: number;
  value: Value;
  direction: 1 | -1;
  name: string;
}

/** What the hospital orders go by, in seconds since the epoch; 0: not in hospital. */
export const hospitalEndOf = (status: Status | null): number =>
  status?.state === "Hospital" ? (status.until ?? 0) : 0;

export const isHospitalSort = (sort: string) => sort === "hospitalAsc" || sort === "hospitalDes";

/** Among those who are okay a hospital order would say nothing: they stand by their names. */
export const orderAmongOkay = <T extends string>(chosen: T) => (isHospitalSort(chosen) ? "nameAsc" : chosen);

const compare = (one: Value, other: Value) => (one < other ? -1 : one > other ? 1 : 0);

const compareRanks = (one: Rank, other: Rank) =>
  one.block - other.block ||
  one.group - other.group ||
  one.direction * compare(one.value, other.value) ||
  compare(one.name, other.name);

function rankBy<P>(sort: string, { by, name }: Criteria<P>, block = 0): (player: P) => Rank {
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

function hospitalRank<P>(sort: string, criteria: HospitalCriteria<P>): (player: P) => Rank {
  const { okayAtTop, okayOrder, isOkay } = criteria;
  const byTime = rankBy(sort, criteria, 1);
  if (sort === "hospitalDes" && !okayAtTop) return byTime;
  const amongOkay = rankBy(orderAmongOkay(okayOrder), criteria, okayAtTop ? 0 : 2);
  return (player) => (isOkay(player) ? amongOkay : byTime)(player);
}

/** Equal ones stand by their names. */
export function inOrder<P>(players: readonly P[], sort: string, criteria: Criteria<P> | HospitalCriteria<P>): P[] {
  const rank = "isOkay" in criteria && isHospitalSort(sort) ? hospitalRank(sort, criteria) : rankBy(sort, criteria);
  return players
    .map((player) => ({ player, rank: rank(player) }))
    .sort((one, other) => compareRanks(one.rank, other.rank))
    .map(({ player }) => player);
}
