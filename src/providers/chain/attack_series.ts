import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { getAttackUrl } from "../../services/open_link.ts";

interface Opponent {
  playerId: number;
  name: string;
  /** Text about this opponent, which the browser shows in front of the user's own note. */
  text?: string;
  /** Colour of the text. If set, the browser shows the text without the user's own note. */
  textColor?: string;
}

/** Settings for the browser that shows the attacks. Missing ones are the same as for the user's target list. */
interface AttackBrowserOptions extends Partial<Omit<ChainingPayload, `attack${string}`>> {
  /**
   * The tap that started the attacks: short or long. Each kind has its own setting for opening the browser in full
   * screen.
   */
  tapKind?: "chainShort" | "chainLong";
}

/**
 * Opens the browser on the attack page of the first opponent. The browser then leads through all opponents in this
 * order, even if the original list changes. Resolves to false if the user stays on a web page that asked before being
 * left.
 */
export async function startAttackSeries(
  opponents: readonly Opponent[],
  { tapKind = "chainShort", ...browserOptions }: AttackBrowserOptions = {},
) {
  const {
    showTargetsNotes: showNotes,
    showBlankTargetsNotes: showBlankNotes,
    showOnlineFactionWarning,
  } = the("SettingsProvider");
  const chainingPayload = {
    attackIdList: opponents.map(({ playerId }) => String(playerId)),
    attackNameList: opponents.map(({ name }) => name),
    attackNotesList: opponents.map(({ text }) => text ?? null),
    attackNotesColorList: opponents.map(({ textColor }) => textColor ?? null),
    showNotes,
    showBlankNotes,
    showOnlineFactionWarning,
    ...browserOptions,
  };
  const url = getAttackUrl(chainingPayload.attackIdList[0]!);
  return the("WebViewProvider").openBrowserPreference(tapKind, url, { chainingPayload });
}

/**
 * Starts an attack series on the bosses that the Loot Rangers, a group of players, attack together at a fixed time. The
 * note is about the whole attack and is shown for the first boss.
 */
export function startAttackWithLootRangers({ ids, names, note }: { ids: string[]; names: string[]; note: string }) {
  const opponents = ids.map(
    (id, index): Opponent => ({
      playerId: Number(id),
      name: names[index] ?? "",
      text: index === 0 ? note : "",
      textColor: "green",
    }),
  );
  return startAttackSeries(opponents, { showNotes: true, showBlankNotes: false, showOnlineFactionWarning: false });
}
