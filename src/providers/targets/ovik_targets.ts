import { find, the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { int, mapOf, nullable, type RecordOf, record, text } from "../../models/record.ts";
import { hasServiceAddress, jsonHeaders, requestService } from "../../services/outside_service.ts";
import { readJsonObject, textOrUndefined, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { findErrorResultInReply } from "../strength/ovik_estimate.ts";

const TargetSavedAtOvik = record({ name: nullable(text), note: nullable(text), color: nullable(int) });
type TargetSavedAtOvik = RecordOf<typeof TargetSavedAtOvik>;
const TargetsSavedAtOvikResponse = record({ targets: nullable(mapOf(TargetSavedAtOvik)) });

interface ColoredNote {
  note: string;
  /** Colour of the note, as one of Ovik's colour numbers (see `colorsByOvikNumber`). */
  ovikColor: number;
}

/** A player who is in Ovik's list, in the app's list, or in both. */
export interface OvikTargetComparisonRow {
  id: string;
  name: string;
  ovikNote: ColoredNote | null;
  localNote: ColoredNote | null;
}

/** The app's names for the colours of notes, indexed by Ovik's colour numbers. "z" means "no colour". */
const colorsByOvikNumber = ["z", "green", "orange", "red"];
export const toNoteColor = (ovikColor: number): string => colorsByOvikNumber[ovikColor] ?? "";
const toOvikColor = (color: string | undefined): number => Math.max(0, colorsByOvikNumber.indexOf(color ?? "z"));

/** Shortens a note to the length that Ovik accepts. */
const shortenNote = (note: string) => (note.length > 128 ? note.slice(0, 127) : note);

/** Returns whether Ovik has another text about a target than the user, not only the beginning of the same one. */
export const hasOtherTextAtOvik = ({ ovikNote, localNote }: OvikTargetComparisonRow): boolean =>
  Boolean(localNote?.note && !localNote.note.startsWith(ovikNote?.note ?? ""));

/** Returns whether the host's configuration contains an address of the Ovik site. */
export const hasOvikAddress = () => hasServiceAddress("ovik");

const sendOvikTargetsRequest = (path: string, request: { body?: string; timeoutMs: number }) =>
  requestService("ovik", `/api/v1/targets/${path}`, { ...request, headers: jsonHeaders });

/** Messages for the user. */
const ovikContactError = "There was a problem contacting Ovik. Try again in a moment.";
const unknownUserError = "We could not find your user in Ovik. Do you have an account there?";

/** Compares Ovik's target list with the app's. Resolves to an error text for the user if that fails. */
export async function compareTargetsWithOvik(
  targets: readonly TargetModel[],
): Promise<OvikTargetComparisonRow[] | { problem: string }> {
  try {
    const key = encodeURIComponent(the("UserController").alternativeOvikKey);
    const reply = await sendOvikTargetsRequest(`export/?key=${key}`, { timeoutMs: 30_000 });
    if (reply.status !== 200) {
      const isUnknownUser = reply.text.includes("Player not found");
      return { problem: isUnknownUser ? unknownUserError : `${ovikContactError}\n\nError code: ${reply.status}` };
    }
    const { targets: ovikTargets } = TargetsSavedAtOvikResponse.fromJson(readJsonObject(reply.text));
    return ovikTargets ? createOvikComparisonRows(ovikTargets, targets) : { problem: ovikContactError };
  } catch (error) {
    log(`Ovik targets: ${errorText(error)}`);
    return { problem: ovikContactError };
  }
}

function createOvikComparisonRows(
  ovikTargets: Map<string, TargetSavedAtOvik>,
  targets: readonly TargetModel[],
): OvikTargetComparisonRow[] {
  const localTargetsById = new Map(targets.map((target) => [String(target.playerId), target]));
  const getNote = (id: string): ColoredNote => {
    const { note = "", color } = find("PlayerNotesController")?.getNoteForPlayer(id) ?? {};
    return { note, ovikColor: toOvikColor(color) };
  };
  const ovikRows = [...ovikTargets]
    // Drops invalid ids, because they would become part of later requests with the user's API key.
    .filter(([id]) => isPlayerId(id))
    .map(([id, { name, note, color }]) => ({
      id,
      name: name ?? "",
      ovikNote: { note: note ?? "", ovikColor: color ?? 0 },
      localNote: localTargetsById.has(id) ? getNote(id) : null,
    }));
  const localRows = [...localTargetsById]
    .filter(([id]) => !ovikTargets.has(id))
    .map(([id, { name }]) => ({ id, name: name ?? "", ovikNote: null, localNote: getNote(id) }));
  return [...ovikRows, ...localRows];
}

/** Sends all targets of the app to Ovik, where they overwrite notes and colours. */
export async function sendTargetsToOvik(
  rows: readonly OvikTargetComparisonRow[],
): Promise<{ success: boolean; text: string }> {
  const createFailure = (reason: string) => ({ success: false, text: `There was an error exporting!\n\n${reason}` });
  const targets = new Map(
    rows.flatMap(({ id, localNote }) =>
      localNote ? [[id, { note: shortenNote(localNote.note), color: localNote.ovikColor }]] : [],
    ),
  );
  const body = writeJson({ targets, key: the("UserController").alternativeOvikKey });
  try {
    const reply = await sendOvikTargetsRequest("import/", { body, timeoutMs: 15_000 });
    if (reply.status !== 200) return createFailure(`Error: ${reply.status}`);
    const json = readJsonObject(reply.text);
    const errorReply = findErrorResultInReply(json);
    if (errorReply) return createFailure(errorReply.error);
    const text = textOrUndefined([...json.entries.values()][0]);
    if (!text) return createFailure("Ovik sent no answer that can be read");
    const hasImportedTargets = text.includes("No new targets added") || text.includes("You added");
    const overwriteWarning = ". Any existing notes and colors have been exported and overwritten in Ovik";
    return { success: true, text: hasImportedTargets ? text + overwriteWarning : text };
  } catch (error) {
    log(`Ovik targets: ${errorText(error)}`);
    return createFailure("Ovik can't be reached");
  }
}
