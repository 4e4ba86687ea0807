import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { getAttackUrl } from "../../services/open_link.ts";

interface Opponent {
  playerId: number;
  name: string;
  /** `note` and `noteColor` are shown instead of the user's own note about this opponent. */
  note?: string;
  noteColor?: string;
}

/** Settings for the browser that shows the attacks. Missing ones are the same as for the user's target list. */
interface AttackSeriesOptions extends Partial<Omit<ChainingPayload, `attack${string}`>> {
  /**
   * The tap that started the attacks: short or long. Each kind has its own setting for opening the browser in full
   * screen.
   */
  tapKind?: "chainShort" | "chainLong";
}

/**
 * Opens the browser on the attack page of the first opponent. The browser then leads through all opponents in this
 * order, even if the original list changes.
 */
export async function startAttackSeries(
  opponents: readonly Opponent[],
  { tapKind = "chainShort", ...browserOptions }: AttackSeriesOptions = {},
) {
  const {
    showTargetsNotes: showNotes,
    showBlankTargetsNotes: showBlankNotes,
    showOnlineFactionWarning,
  } = the("SettingsProvider");
  const notes = opponents.map(({ playerId }) => the("PlayerNotesController").getNoteForPlayer(String(playerId)));
  const chainingPayload = {
    attackIdList: opponents.map(({ playerId }) => String(playerId)),
    attackNameList: opponents.map(({ name }) => name),
    attackNotesList: opponents.map(({ note }, index) => note ?? notes[index]?.note ?? null),
    attackNotesColorList: opponents.map(({ noteColor }, index) => noteColor ?? notes[index]?.color ?? null),
    showNotes,
    showBlankNotes,
    showOnlineFactionWarning,
    ...browserOptions,
  };
  const url = getAttackUrl(chainingPayload.attackIdList[0]!);
  await the("WebViewProvider").openBrowserPreference(tapKind, url, { isChainingBrowser: true, chainingPayload });
}

/**
 * Opens an attack that several players have agreed on. The note is about the whole attack and is shown for the first
 * opponent.
 */
export function startJointAttack({ ids, names, note }: { ids: string[]; names: string[]; note: string }) {
  const opponents = ids.map((id, index) => ({
    playerId: Number(id),
    name: names[index] ?? "",
    note: index === 0 ? note : "",
    noteColor: "green",
  }));
  return startAttackSeries(opponents, { showNotes: true, showBlankNotes: false, showOnlineFactionWarning: false });
}
