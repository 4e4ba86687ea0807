import type { TargetModel } from "../../models/chaining/target_model.ts";
import type { PlayerNote } from "../notes/player_note.ts";
import { inOrder } from "../player_order.ts";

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

/** What an order looks at beside the targets themselves. */
export interface OrderBy {
  noteOf(target: TargetModel): PlayerNote | undefined;
  fairFightOf(target: TargetModel): number;
  /** In the two hospital orders, who is free to attack comes first. */
  okayAtTop: boolean;
  /** How those stand among themselves. */
  okayOrder: TargetSortType;
}

export function sortTargets(targets: readonly TargetModel[], sort: TargetSortType, by: OrderBy): TargetModel[] {
  const { noteOf, fairFightOf, okayAtTop, okayOrder } = by;
  const note = (target: TargetModel) => noteOf(target)?.note.toLowerCase() ?? "";
  return inOrder(targets, sort, {
    okayAtTop,
    okayOrder,
    name: ({ name }) => name,
    isOkay: ({ status }) => (status?.state ?? "Okay") === "Okay",
    by: {
      level: { value: ({ level }) => level ?? 0 },
      respect: { value: ({ respectGain }) => respectGain },
      ff: { value: fairFightOf },
      name: { value: ({ name }) => (name ?? "").toLowerCase() },
      life: { value: ({ life }) => life?.current ?? 0 },
      hospital: { value: ({ hospitalSort }) => hospitalSort, group: ({ hospitalSort }) => (hospitalSort > 0 ? 0 : 1) },
      color: { value: (target) => noteOf(target)?.color.toLowerCase() ?? "" },
      online: { value: ({ lastAction }) => lastAction?.timestamp ?? 0 },
      notes: { value: note, group: (target) => (note(target) === "" ? 1 : 0) },
      bounty: { value: ({ bountyAmount }) => bountyAmount ?? 0 },
      timeAdded: { value: ({ timeAdded }) => timeAdded },
    },
  });
}
