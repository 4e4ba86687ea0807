import { find, the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { int, mapOf, maybe, type RecordOf, record, text } from "../../models/record.ts";
import { askSite, isConfigured, sendsJson } from "../../services/outside_site.ts";
import { asText, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { refusalIn } from "../strength/ovik_estimate.ts";

const OvikTarget = record({ name: maybe(text), note: maybe(text), color: maybe(int) });
type OvikTarget = RecordOf<typeof OvikTarget>;
const OvikTargets = record({ targets: maybe(mapOf(OvikTarget)) });

interface Noted {
  note: string;
  /** The site's number for it. */
  color: number;
}

/** One player in the list of the site, of the app, or of both. */
export interface SyncRow {
  id: string;
  name: string;
  ovik: Noted | null;
  local: Noted | null;
}

/** The app's names of colours by the site's numbers. */
const colors = ["z", "green", "orange", "red"];
export const colorOfOvik = (code: number): string => colors[code] ?? "";
const ovikColorOf = (color: string | undefined): number => Math.max(0, colors.indexOf(color ?? "z"));

/** The site takes notes up to here. */
const taken = (note: string) => (note.length > 128 ? note.slice(0, 127) : note);

/** The player has changed nothing there since the app sent it: the app's own note may be longer. */
export const isAsSent = ({ ovik, local }: SyncRow): boolean =>
  ovik !== null && local !== null && ovik.note === taken(local.note) && ovik.color === local.color;

export const hasOvik = () => isConfigured("ovik");

const ask = (path: string, request: { body?: string; totalMs: number }) =>
  askSite("ovik", `/api/v1/targets/${path}`, { ...request, headers: sendsJson });

const noContact = "There was a problem contacting Ovik. Try again in a moment.";
const noUser = "We could not find your user in Ovik. Do you have an account there?";

/** The site's list against the app's, or what to tell the player instead. */
export async function compareWithOvik(targets: readonly TargetModel[]): Promise<SyncRow[] | { problem: string }> {
  try {
    const key = encodeURIComponent(the("UserController").alternativeOvikKey);
    const reply = await ask(`export/?key=${key}`, { totalMs: 30_000 });
    if (reply.status !== 200) {
      const isUnknown = reply.text.includes("Player not found");
      return { problem: isUnknown ? noUser : `${noContact}\n\nError code: ${reply.status}` };
    }
    const { targets: listed } = OvikTargets.fromJson(readJsonObject(reply.text));
    return listed ? split(listed, targets) : { problem: noContact };
  } catch (error) {
    log(`Ovik targets: ${errorText(error)}`);
    return { problem: noContact };
  }
}

function split(listed: Map<string, OvikTarget>, targets: readonly TargetModel[]): SyncRow[] {
  const local = new Map(targets.map((target) => [String(target.playerId), target]));
  const noted = (id: string): Noted => {
    const { note = "", color } = find("PlayerNotesController")?.getNoteForPlayer(id) ?? {};
    return { note, color: ovikColorOf(color) };
  };
  const theirs = [...listed]
    // Nobody else's ids are asked about with the player's key.
    .filter(([id]) => isPlayerId(id))
    .map(([id, { name, note, color }]) => ({
      id,
      name: name ?? "",
      ovik: { note: note ?? "", color: color ?? 0 },
      local: local.has(id) ? noted(id) : null,
    }));
  const ours = [...local]
    .filter(([id]) => !listed.has(id))
    .map(([id, { name }]) => ({ id, name: name ?? "", ovik: null, local: noted(id) }));
  return [...theirs, ...ours];
}

/** Sends every target of the app; the site's notes and colours are overwritten. */
export async function sendToOvik(rows: readonly SyncRow[]): Promise<{ success: boolean; text: string }> {
  const failed = (reason: string) => ({ success: false, text: `There was an error exporting!\n\n${reason}` });
  const targets = new Map(
    rows.flatMap(({ id, local }) => (local ? [[id, { note: taken(local.note), color: local.color }]] : [])),
  );
  const body = writeJson({ targets, key: the("UserController").alternativeOvikKey });
  try {
    const reply = await ask("import/", { body, totalMs: 15_000 });
    if (reply.status !== 200) return failed(`Error: ${reply.status}`);
    const json = readJsonObject(reply.text);
    const refusal = refusalIn(json);
    if (refusal) return failed(refusal.error);
    const text = asText([...json.entries.values()][0]);
    if (!text) return failed("Ovik sent no answer that can be read");
    const isTaken = text.includes("No new targets added") || text.includes("You added");
    const more = ". Any existing notes and colors have been exported and overwritten in Ovik";
    return { success: true, text: isTaken ? text + more : text };
  } catch (error) {
    log(`Ovik targets: ${errorText(error)}`);
    return failed("Ovik can't be reached");
  }
}
