/*
 * Orders war members by describing every sort field to the shared `sortPlayers` as a value to
 * compare and, for some fields, a group. The group outranks the value in both directions, so that
 * members who lack a note or a hospital stay don't move to the front when the direction changes.
 * The smart score and the current time come from the caller.
 */
import type { WarSettings, WarSortType } from "../../models/chaining/war_settings.ts";
import { sortPlayers } from "../sort_players.ts";
import { getSourceRankForSorting } from "../strength/strength.ts";
import { getFlightMinutesFromHomeToMember, type MemberData } from "./member_data.ts";
import { isReleasedSinceUpdate } from "./release_reminders.ts";

/**
 * A missing note and an empty one both give "", which puts their members into the last group
 * below.
 */
const getLowerCaseNote = ({ note }: MemberData) => note?.note.toLowerCase() ?? "";

/** Returns the members in the given order. Calls `score` only for the order by smart score. */
export function sortMembers(
  members: readonly MemberData[],
  sort: WarSortType,
  { okayTargetsAtTop: okayAtTop, secondarySortForOkay: okayOrder }: WarSettings,
  { score, now }: { score(member: MemberData): number; now: number },
): MemberData[] {
  return sortPlayers(members, sort, {
    showsOkayFirstInHospitalSort: okayAtTop,
    sortOrderAmongOkayPlayers: okayOrder,
    getPlayerName: ({ member }) => member.name,
    // A missing state counts as Okay. The check against `now` also covers members whose stored
    // state is older than their release.
    isPlayerFreeToAttack: ({ member }) =>
      (member.status.state ?? "Okay") === "Okay" || isReleasedSinceUpdate(member, now),
    criterionBySortField: {
      level: { getValue: ({ member }) => member.level ?? 0 },
      respect: { getValue: ({ member }) => member.respectGain },
      name: { getValue: ({ member }) => (member.name ?? "").toLowerCase() },
      color: { getValue: ({ note }) => note?.color.toLowerCase() ?? "" },
      // Spied members come first in both directions, members with unknown stats last.
      stats: {
        getValue: ({ strengthAndSource }) => strengthAndSource.totalStats,
        getGroup: ({ strengthAndSource }) => getSourceRankForSorting(strengthAndSource),
      },
      online: { getValue: ({ member }) => member.lastAction.timestamp ?? 0 },
      life: { getValue: ({ member }) => member.lifeCurrent },
      hospital: {
        getValue: ({ member }) => member.hospitalSort,
        // An end time of 0 means no stay. Without the group, it would precede every real end time
        // in ascending order.
        getGroup: ({ member }) => (member.hospitalSort > 0 ? 0 : 1),
      },
      notes: { getValue: getLowerCaseNote, getGroup: (member) => (getLowerCaseNote(member) === "" ? 1 : 0) },
      bounty: { getValue: ({ member }) => member.bountyAmount ?? 0 },
      travelDistance: { getValue: getFlightMinutesFromHomeToMember },
      smartScore: { getValue: score },
    },
  });
}
