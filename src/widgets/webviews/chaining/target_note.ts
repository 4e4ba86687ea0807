import { find } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { OtherProfileKuvo } from "../../../models/profile/other_profile_kuvo.ts";
import { clock } from "../../../utils/clock.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { type ToastRequest, toastPalette } from "../../../utils/toasts.ts";
import { getTargetName } from "./next_target.ts";

const toastColorByNoteColor: Record<string, number> = {
  red: 0xffb71c1c,
  orange: toastPalette.orange,
  green: 0xff1b5e20,
};

/** Describes when a player was last online. Empty if that was a week ago or longer. */
function describeLastOnlineIfRecent(timestamp: number): string {
  const hoursAgo = Math.floor((clock.now() / 1000 - timestamp) / 3600);
  const daysAgo = Math.floor(hoursAgo / 24);
  if (timestamp <= 0 || daysAgo >= 7) return "";
  if (hoursAgo <= 0) return "Online less than an hour ago!";
  if (hoursAgo === 1) return "Online 1 hour ago!";
  if (hoursAgo < 24) return `Online ${hoursAgo} hours ago!`;
  return daysAgo === 1 ? "Online yesterday!" : `Online ${daysAgo} days ago!`;
}

/** Returns the text about a target and its colour, with the user's current note unless the series excludes that. */
function getNoteAndColor({ attackIdList, attackNotesList, attackNotesColorList }: ChainingPayload, index: number) {
  const [text, color] = [attackNotesList[index], attackNotesColorList[index]];
  if (color) return { note: text ?? "", color };
  const userNote = find("PlayerNotesController")?.getNoteForPlayer(attackIdList[index]!);
  return { note: [text, userNote?.note].filter(Boolean).join(" | "), color: userNote?.color ?? "" };
}

/**
 * Creates the toast for a target whose page opens: the user's note, when the target was last online, and their faction.
 */
export function createTargetInfoToast(
  series: ChainingPayload,
  index: number,
  profile: OtherProfileKuvo | null,
): ToastRequest | null {
  const { note, color } = getNoteAndColor(series, index);
  const noteLines = note === "" ? [] : [note];
  const lastOnlineText = series.warMembers ? "" : describeLastOnlineIfRecent(profile?.lastActionTimestamp ?? 0);
  if (lastOnlineText !== "") {
    const factionName = HtmlParser.fix(profile?.factionName ?? "");
    const isInFaction = factionName !== "" && factionName !== "None";
    noteLines.push(isInFaction ? `${lastOnlineText}\nBelongs to faction ${factionName}` : lastOnlineText);
  }
  const name = getTargetName(series, index);
  if (noteLines.length === 0 && !series.showBlankNotes) return null;
  return {
    title: `${note === "" ? name : `Note for ${name}`}\n`,
    text: noteLines.length === 0 ? "No note" : noteLines.join("\n\n"),
    color: toastColorByNoteColor[color] ?? toastPalette.grey,
    seconds: 8,
  };
}
