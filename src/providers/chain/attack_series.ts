import { the } from "../../config/registry.ts";
import { gameUrl } from "../../services/open_link.ts";

interface Opponent {
  playerId: number;
  name: string;
}

interface Options {
  /** A long press opens the browser the other way. */
  tap?: "chainShort" | "chainLong";
  /** They are of the war roster, not of the target list. */
  warMembers?: boolean;
  skipUpdateAfterAttacks?: boolean;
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
    attackNotesList: notes.map((note) => note?.note ?? null),
    attackNotesColorList: notes.map((note) => note?.color ?? null),
    showNotes,
    showBlankNotes,
    showOnlineFactionWarning,
    ...rest,
  };
  const url = gameUrl(`page.php?sid=attack&user2ID=${chainingPayload.attackIdList[0]}`);
  await the("WebViewProvider").openBrowserPreference(tap, url, { isChainingBrowser: true, chainingPayload });
}
