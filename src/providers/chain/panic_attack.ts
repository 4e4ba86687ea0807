import { the } from "../../config/registry.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { prefs } from "../../services/prefs.ts";

/**
 * Opens the panic browser on these players, above everything on screen. If it is already open for the same danger, it
 * stays unchanged.
 */
export async function openPanicAttack(targets: readonly PanicTargetModel[], isSameDanger: boolean) {
  if (targets.length === 0) return;
  const panicPageProps = {
    attackIdList: targets.map(({ id }) => String(id)),
    attackNameList: targets.map(({ name }) => name),
    attackNotesList: targets.map(() => ""),
    attackNotesColorList: targets.map(() => "z"),
    showNotes: await prefs.getShowTargetsNotes(),
    showBlankNotes: await prefs.getShowBlankTargetsNotes(),
    showOnlineFactionWarning: await prefs.getShowOnlineFactionWarning(),
  };
  const shell = the("DrawerPageState");
  // Waits until the app has opened its start section, which closes all open pages.
  await shell.whenAppLoaded;
  const { pages, closePage, openPage } = the("Navigation");
  const openPanicPage = pages.find(({ name }) => name === "WebViewPanic");
  shell.bringAppInFrontOfBrowser();
  // Keeps the open panic browser, because the user may be fighting in it.
  if (openPanicPage && isSameDanger) return;
  // Closes the panic browser that was opened for an earlier danger.
  closePage(openPanicPage?.id ?? -1);
  await openPage("WebViewPanic", panicPageProps, true);
}
