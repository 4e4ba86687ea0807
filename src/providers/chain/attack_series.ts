import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { attackUrl } from "../../services/open_link.ts";

interface Opponent {
  playerId: number;
  name: string;
  /** Both in place of what the player noted. */
  note?: string;
  noteColor?: string;
}

/** What isn't said here is as for the target list. */
interface Options extends Partial<Omit<ChainingPayload, `attack${string}`>> {
  /** A long press opens the browser the other way. */
  tap?: "chainShort" | "chainLong";
}

/** Opens the browser on the first of them; it leads from each to the next, in this order, whatever becomes of the list. */
export async function attackInTurn(opponents: readonly Opponent[], { tap = "chainShort", ...rest }: Options = {}) {
  const {
    showTargetsNotes: showNotes,
    showBlankTargetsNotes: showBlankNotes,
    showOnlineFactionWarning,
  } = the("SettingsProvider");
  const notes = opponents.map(({ playerId }) => the("PlayerNotesController").getNoteForPlayer(String(playerId)));
  const chainingPayload = {
    attackIdList: opponents.map(({ playerId }) => String(playerId)),
    attackNameList: opponents.map(({ name }) => name),
    attackNotesList: opponents.map(({ note }, place) => note ?? notes[place]?.note ?? null),
    attackNotesColorList: opponents.map(({ noteColor }, place) => noteColor ?? notes[place]?.color ?? null),
    showNotes,
    showBlankNotes,
    showOnlineFactionWarning,
    ...rest,
  };
  const url = attackUrl(chainingPayload.attackIdList[0]!);
  await the("WebViewProvider").openBrowserPreference(tap, url, { isChainingBrowser: true, chainingPayload });
}

/** An attack that many have agreed on: the note is about all of them, and stands at the first. */
export function attackTogether({ ids, names, note }: { ids: string[]; names: string[]; note: string }) {
  const opponents = ids.map((id, place) => ({
    playerId: Number(id),
    name: names[place] ?? "",
    note: place === 0 ? note : "",
    noteColor: "green",
  }));
  return attackInTurn(opponents, { showNotes: true, showBlankNotes: false, showOnlineFactionWarning: false });
}
