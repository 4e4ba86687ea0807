import { int, listOf, maybe, needed, type RecordOf, record, text } from "../../models/record.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { noteColorOf } from "../notes/player_note.ts";

const TargetBackup = record({ id: maybe(int), notes: maybe(text), notes_color: needed(text) });
export type TargetBackup = RecordOf<typeof TargetBackup>;

/** The target list as a text that players keep and share: who, and what they noted. */
const TargetsBackup = record({ target_backup: needed(listOf(TargetBackup)) });

export const writeBackup = (targets: TargetBackup[]): string =>
  writeJson(TargetsBackup.toJson({ targetBackup: targets }));

/** Empty: the text is no backup, or one of nobody. A colour that notes can't have is none. */
export function readBackup(json: string): TargetBackup[] {
  try {
    const { targetBackup } = TargetsBackup.fromJson(readJsonObject(json));
    return targetBackup.map((one) => ({ ...one, notesColor: noteColorOf(one.notesColor) ? one.notesColor : "" }));
  } catch {
    return [];
  }
}
