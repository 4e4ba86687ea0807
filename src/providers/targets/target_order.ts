import type { TargetModel } from "../../models/chaining/target_model.ts";
import type { PlayerNote } from "../notes/player_note.ts";
import { sortPlayers } from "../sort_players.ts";

/** The orders of the target list. Their names and their positions in this array are stored in the user's settings. */
export const targetSortOptions = [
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

export type TargetSortType = (typeof targetSortOptions)[number][0];

/** Data and settings for sorting that aren't part of the targets themselves. */
export interface TargetSortContext {
  getNote(target: TargetModel): PlayerNote | undefined;
  getFairFight(target: TargetModel): number;
  /** Whether players who aren't in hospital come first when the list is sorted by hospital time. */
  showsOkayFirstInHospitalSort: boolean;
  /** Order of the players who aren't in hospital among themselves. */
  sortOrderAmongOkayPlayers: TargetSortType;
}

export function sortTargets(
  targets: readonly TargetModel[],
  sort: TargetSortType,
  context: TargetSortContext,
): TargetModel[] {
  const {
    getNote,
    getFairFight,
    showsOkayFirstInHospitalSort: okayAtTop,
    sortOrderAmongOkayPlayers: okayOrder,
  } = context;
  const getNoteText = (target: TargetModel) => getNote(target)?.note.toLowerCase() ?? "";
  return sortPlayers(targets, sort, {
    showsOkayFirstInHospitalSort: okayAtTop,
    sortOrderAmongOkayPlayers: okayOrder,
    getPlayerName: ({ name }) => name,
    isPlayerFreeToAttack: ({ status }) => (status?.state ?? "Okay") === "Okay",
    criterionBySortField: {
      level: { getValue: ({ level }) => level ?? 0 },
      respect: { getValue: ({ respectGain }) => respectGain },
      ff: { getValue: getFairFight },
      name: { getValue: ({ name }) => (name ?? "").toLowerCase() },
      life: { getValue: ({ life }) => life?.current ?? 0 },
      hospital: {
        getValue: ({ hospitalSort }) => hospitalSort,
        getGroup: ({ hospitalSort }) => (hospitalSort > 0 ? 0 : 1),
      },
      color: { getValue: (target) => getNote(target)?.color.toLowerCase() ?? "" },
      online: { getValue: ({ lastAction }) => lastAction?.timestamp ?? 0 },
      notes: { getValue: getNoteText, getGroup: (target) => (getNoteText(target) === "" ? 1 : 0) },
      bounty: { getValue: ({ bountyAmount }) => bountyAmount ?? 0 },
      timeAdded: { getValue: ({ timeAdded }) => timeAdded },
    },
  });
}
