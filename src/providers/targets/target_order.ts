import type { TargetModel } from "../../models/chaining/target_model.ts";
import type { PlayerNote } from "../notes/player_note.ts";

/** The orders of the target list, by the names and in the places that they are stored under. */
export const targetSorts = [
  ["levelDes", "Sort by level (des)"],
  ["levelAsc", "Sort by level (asc)"],
  ["respectDes", "Sort by respect (des)"],
  ["respectAsc", "Sort by respect (asc)"],
  ["ffDes", "Sort by fair fight (des)"],
  ["ffAsc", "Sort by fair fight (asc)"],
  ["nameDes", "Sort by name (des)"],
  ["nameAsc", "Sort by name (asc)"],
  ["lifeDes", "Sort by life (des)"],
  ["lifeAsc", "Sort by life (asc)"],
  ["hospitalDes", "Sort by hosp. time (des)"],
  ["hospitalAsc", "Sort by hosp. time (asc)"],
  ["colorAsc", "Sort by color (G-Y-R-#)"],
  ["colorDes", "Sort by color (#-R-Y-G)"],
  ["onlineDes", "Sort online"],
  ["onlineAsc", "Sort offline"],
  ["notesDes", "Sort by note (des)"],
  ["notesAsc", "Sort by note (asc)"],
  ["bounty", "Sort by bounty amount"],
  ["timeAddedAsc", "Sort by time added (asc)"],
  ["timeAddedDes", "Sort by time added (des)"],
] as const;

export type TargetSortType = (typeof targetSorts)[number][0];

export const isHospitalSort = (sort: TargetSortType) => sort === "hospitalAsc" || sort === "hospitalDes";

/** What an order looks at beside the targets themselves. */
export interface OrderBy {
  noteOf(target: TargetModel): PlayerNote | undefined;
  fairFightOf(target: TargetModel): number;
  /** In the two hospital orders, who is free to attack comes first. */
  okayAtTop: boolean;
  /** How those stand among themselves. */
  okayOrder: TargetSortType;
}

type Compare = (one: TargetModel, other: TargetModel) => number;
type Value = (target: TargetModel, by: OrderBy) => number | string;

const nameOf: Value = ({ name }) => (name ?? "").toLowerCase();
const noteOf: Value = (target, by) => by.noteOf(target)?.note.toLowerCase() ?? "";

const values: Record<string, Value> = {
  level: ({ level }) => level ?? 0,
  respect: ({ respectGain }) => respectGain,
  ff: (target, by) => by.fairFightOf(target),
  name: nameOf,
  life: ({ life }) => life?.current ?? 0,
  hospital: ({ hospitalSort }) => hospitalSort,
  color: (target, by) => by.noteOf(target)?.color.toLowerCase() ?? "",
  online: ({ lastAction }) => lastAction?.timestamp ?? 0,
  notes: noteOf,
  bounty: ({ bountyAmount }) => bountyAmount ?? 0,
  timeAdded: ({ timeAdded }) => timeAdded,
};

const compare = (one: number | string, other: number | string) => (one < other ? -1 : one > other ? 1 : 0);

function plainOrder(sort: TargetSortType, by: OrderBy): Compare {
  const value = values[sort.replace(/(Asc|Des)$/, "")]!;
  const direction = sort.endsWith("Asc") ? 1 : -1;
  const byValue: Compare = (one, other) => direction * compare(value(one, by), value(other, by));
  if (sort !== "notesAsc") return byValue;
  // Whoever has no note comes last either way.
  return (one, other) =>
    compare(noteOf(one, by) === "" ? 1 : 0, noteOf(other, by) === "" ? 1 : 0) || byValue(one, other);
}

export const isOkay = ({ status }: TargetModel) => (status?.state ?? "Okay") === "Okay";

function hospitalOrder(sort: TargetSortType, by: OrderBy): Compare {
  const amongOkay = plainOrder(by.okayOrder, by);
  const byTime = plainOrder(sort, by);
  if (sort === "hospitalDes" && !by.okayAtTop) return byTime;
  const hasNoTime = ({ hospitalSort }: TargetModel) => (hospitalSort > 0 ? 0 : 1);
  return (one, other) => {
    const [first, second] = [isOkay(one), isOkay(other)];
    if (first !== second) return first === by.okayAtTop ? -1 : 1;
    if (first) return amongOkay(one, other);
    if (sort === "hospitalDes") return byTime(one, other);
    return hasNoTime(one) - hasNoTime(other) || byTime(one, other) || compare(nameOf(one, by), nameOf(other, by));
  };
}

export const orderOf = (sort: TargetSortType, by: OrderBy): Compare =>
  isHospitalSort(sort) ? hospitalOrder(sort, by) : plainOrder(sort, by);
