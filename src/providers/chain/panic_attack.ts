import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { prefs } from "../../services/prefs.ts";

/** Opens the panic browser on these players, over whatever is on screen. One that is open for the same danger stays. */
export async function attackTargets(targets: readonly PanicTargetModel[], isSameDanger: boolean) {
  if (targets.length === 0 || !hasPage("WebViewPanic")) return;
  const attack = {
    attackIdList: targets.map(({ id }) => String(id)),
    attackNameList: targets.map(({ name }) => name),
    attackNotesList: targets.map(() => ""),
    attackNotesColorList: targets.map(() => "z"),
    showNotes: await prefs.getShowTargetsNotes(),
    showBlankNotes: await prefs.getShowBlankTargetsNotes(),
    showOnlineFactionWarning: await prefs.getShowOnlineFactionWarning(),
  };
  const shell = the("DrawerPageState");
  // The first section closes what lies over it.
  await shell.settingsLoaded;
  const { pages, close, open } = the("Navigation");
  const before = pages.find(({ name }) => name === "WebViewPanic");
  shell.bringAppForward();
  // The player may be in the midst of a fight there.
  if (before && isSameDanger) return;
  // It stays open after an attack, while the chain may run short again.
  close(before?.id ?? -1);
  await open("WebViewPanic", attack, true);
}
