/*
 * Holds what the userscripts page shows beyond the list itself: the opened dialog and two progress
 * flags. Its actions call the scripts provider, which owns the scripts, and report the outcome in
 * toasts. An import runs in three steps: picking and parsing a file, choosing scripts in a
 * selection dialog, and handing the chosen ones to the provider. An export goes from a selection
 * to a shared or saved file. Since a single field holds the dialog, opening one replaces the
 * previous one. A separate function closes the page and brings the browser back.
 */
import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { showDialog } from "../../providers/navigation.ts";
import { pickScriptFileText, shareOrSaveScriptsFile } from "../../providers/userscripts/script_files.ts";
import { isSafeScriptUrl, type UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { parseScripts } from "../../providers/userscripts/user_scripts_provider.ts";
import { errorText } from "../../utils/log.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ScriptSelection } from "./script_selection.ts";

/**
 * The field "is" tells which other data exists, so check it before reading the script, selection
 * or error. A selection lives in its dialog and is dropped when that dialog closes.
 */
type OpenedScriptsDialog =
  | { is: "caution" | "disclaimer" | "wipe" | "disableAll" | "examples" | "aboutExport" | "aboutImport" }
  | { is: "remove"; script: UserScriptModel }
  | { is: "export" | "import"; selection: ScriptSelection }
  | { is: "invalidFile"; error: string };

/**
 * Two seconds suit short messages. Longer explanations pass their own duration.
 */
const showInfoToast = (text: string, seconds = 2) => void showToast({ text, seconds });
const showErrorToast = (text: string, error: unknown) =>
  void showToast({ text: `${text}: ${errorText(error)}`, color: toastPalette.red, seconds: 5 });

/** Formats a count and what happened, e.g. "3 scripts removed". */
const formatCountAndOutcome = (count: number, outcomeText: string) =>
  `${formatCountWithUnit(count, "script")} ${outcomeText}`;
/**
 * Takes the last four characters and pads them back to the original length, so "abcdefgh1234"
 * becomes "********1234".
 */
const maskKeyExceptEnd = (key: string) => key.slice(-4).padStart(key.length, "*");

/** State and actions of the userscripts page. */
export class UserScriptsPageState {
  /**
   * Null means that no dialog is open. Dialogs opened through showDialog, such as the one for
   * adding scripts, aren't tracked here.
   */
  openedDialog: OpenedScriptsDialog | null = null;
  /**
   * Disables the button for the update check, and makes checkForUpdates ignore a second call.
   */
  isCheckingForUpdates = false;
  /**
   * Covers restoreExamples alone. The examples added after accepting the caution don't set it.
   */
  isRestoringExamples = false;
  readonly #returnFromScriptsPage: () => void;

  constructor(leavePage: () => void) {
    this.#returnFromScriptsPage = leavePage;
    // The flag is read when the state is created, so the caution appears on each visit until
    // acceptCautionAndAddExamples clears it.
    if (the("UserScriptsProvider").scriptsFirstTime) this.openedDialog = { is: "caution" };
    // The dialog is observed by reference, so the scripts and selection inside aren't converted. A
    // change must therefore assign a new object, as mutating the current one wouldn't notify
    // observers. Binding the methods lets components pass them directly as click handlers without
    // losing "this".
    makeAutoObservable(this, { openedDialog: observableRef }, { autoBind: true });
  }

  setOpenedDialog(dialog: OpenedScriptsDialog) {
    this.openedDialog = dialog;
  }
  closeDialog() {
    this.openedDialog = null;
  }

  // First visit

  /** Remembers that the user has accepted the caution, and adds the example scripts to an empty list. */
  acceptCautionAndAddExamples() {
    const scriptsProvider = the("UserScriptsProvider");
    scriptsProvider.changeScriptsFirstTime(false);
    // Not awaited, so the dialog closes at once while the examples are still loading. A list that
    // already has scripts is left as it is.
    if (scriptsProvider.userScriptList.length === 0) unawaited(scriptsProvider.addDefaultScripts(), "example scripts");
    this.openedDialog = null;
  }
  /**
   * Doesn't clear the first-time flag, so the caution returns on the next visit.
   */
  leavePageWithoutAccepting() {
    showToast({ text: "Returning...!", color: toastPalette.orange });
    this.openedDialog = null;
    this.#returnFromScriptsPage();
  }

  // Actions for all scripts

  async checkForUpdates() {
    if (this.isCheckingForUpdates) return;
    this.isCheckingForUpdates = true;
    // The flag is reset even if the check rejects, or the button would stay disabled. This happens
    // after an asynchronous step, outside the original action, hence runInAction. A rejection then
    // goes on to the caller and skips the toasts below.
    const updateCount = await the("UserScriptsProvider")
      .checkForUpdates()
      .finally(() => runInAction(() => (this.isCheckingForUpdates = false)));
    // The returned number covers available updates, so failures are counted from the status that
    // the check left on the scripts.
    const failedScripts = the("UserScriptsProvider").userScriptList.filter(
      ({ updateStatus }) => updateStatus === "error",
    );
    const failureText =
      failedScripts.length > 0 ? formatCountAndOutcome(failedScripts.length, "couldn't be checked") : "";
    // With no updates and two failures, this shows "2 scripts couldn't be checked" in orange. With
    // neither, it shows the grey "No updates found".
    if (updateCount < 1)
      showToast({ text: failureText || "No updates found", color: toastPalette[failureText ? "orange" : "grey"] });
    else {
      // One update and two failures give "1 script is ready to update, 2 scripts couldn't be
      // checked".
      const text = `${updateCount} script${updateCount === 1 ? " is" : "s are"} ready to update`;
      showToast({ text: failureText ? `${text}, ${failureText}` : text, color: toastPalette.green });
    }
  }

  /** Restores disabled scripts immediately, or shows an explanation before disabling all scripts. */
  reenableScriptsOrAskToDisable() {
    // The same toggle disables and restores, so this check decides its direction: here it can only
    // restore.
    if (the("UserScriptsProvider").globalDisableState) the("UserScriptsProvider").toggleGlobalDisable();
    else this.openedDialog = { is: "disableAll" };
  }
  /**
   * Call this while no global disable is in effect, as the toggle would otherwise restore the
   * scripts.
   */
  disableAllAndRememberStates() {
    the("UserScriptsProvider").toggleGlobalDisable();
    this.openedDialog = null;
  }
  removeAllScripts() {
    the("UserScriptsProvider").wipe();
    this.openedDialog = null;
  }

  /** Adds the example scripts that the user has deleted. `overwriteExisting`: resets the others too. */
  async restoreExamples(overwriteExisting: boolean) {
    this.isRestoringExamples = true;
    // Has no catch: failed downloads arrive as a count in the result, and an exception reaches the
    // caller after the cleanup below.
    try {
      const { removed, added, failed } = await the("UserScriptsProvider").addDefaultScripts(overwriteExisting);
      showInfoToast(
        `${formatCountAndOutcome(removed, "removed")}\n${formatCountAndOutcome(added, "added")}\n\n${formatCountAndOutcome(failed, "failed to load")}`,
      );
    } finally {
      runInAction(() => {
        this.isRestoringExamples = false;
        // The user may have opened another dialog during the downloads, and that one must stay
        // open.
        if (this.openedDialog?.is === "examples") this.openedDialog = null;
      });
    }
  }

  // Actions for one script

  openAddDialog() {
    showDialog("UserScriptsAddDialog", {});
  }
  openEditDialog(script: UserScriptModel) {
    showDialog("UserScriptsAddDialog", { script });
  }
  removeScript(script: UserScriptModel) {
    the("UserScriptsProvider").removeUserScript(script);
    this.openedDialog = null;
  }

  showApiKeySourceToast({ customApiKey }: UserScriptModel) {
    const text =
      customApiKey === ""
        ? "This script does not have a dedicated API key.\n\nIt will use the default Zendra Kuvo API key.\n\nIf you want to use a dedicated API key, please edit the script and add it there."
        : `This script  has a dedicated API key:\n\n${maskKeyExceptEnd(customApiKey)}\n\nThis key will be used instead of the default Zendra Kuvo API key.`;
    showInfoToast(text, 10);
  }

  /** Explains the script's update status in a toast, and opens the dialog that installs an available update. */
  showStatusOrOfferUpdate(script: UserScriptModel) {
    const { updateStatus, isExample, version, url } = script;
    switch (updateStatus) {
      // This status covers two situations. Without a usable URL, such as null or "none", there is
      // nowhere to look for updates. With one, the script was added by hand, and loading it anew
      // turns updates on.
      case "noRemote":
        showInfoToast(
          url === null || !isSafeScriptUrl(url)
            ? "This is a custom script without an update URL.\n\nIt will not be updated automatically."
            : "You have added this script by hand, so it will not update.\n\nTo enable updates, edit it, choose 'Configure' and load it anew.",
          5,
        );
        break;
      case "localModified":
        showInfoToast(
          `This is a${isExample ? "n example" : ""} script that you have edited, so it will not update.\n\nTo enable updates again, edit it, choose 'Configure' and load it anew.`,
        );
        break;
      case "upToDate":
        showInfoToast(`This ${isExample ? "example " : ""}script is up-to-date (v${version})`);
        break;
      case "updateAvailable":
        showInfoToast(`An update is available (currently on v${version})`);
        // Passing the URL along with the script tells the dialog where the new version is. The URL
        // may be null by type, so an empty text replaces it.
        showDialog("UserScriptsAddDialog", { script, url: url ?? "" });
        break;
      case "error":
        showInfoToast("An error occurred while checking for updates. Please try again later.");
        break;
      case "updating":
        showInfoToast("Checking for updates...");
        break;
    }
  }

  // Export and import

  openExportSelection() {
    // A new selection is built on each opening, so choices from an earlier export aren't carried
    // over.
    this.openedDialog = { is: "export", selection: new ScriptSelection(the("UserScriptsProvider").userScriptList) };
  }

  async exportSelectedScriptsAsFile(scripts: readonly UserScriptModel[]) {
    // Closing the dialog drops its selection, so the caller passes the chosen scripts as an
    // argument.
    this.openedDialog = null;
    try {
      await shareOrSaveScriptsFile(scripts);
    } catch (error) {
      showErrorToast("Error exporting scripts", error);
    }
  }

  async pickImportFile() {
    this.openedDialog = null;
    let text: string | null;
    try {
      text = await pickScriptFileText();
    } catch (error) {
      showErrorToast("Error picking file", error);
      return;
    }
    // Null means the user cancelled, which needs no message. Parsing stays outside the try block
    // above, so an invalid file opens its own dialog instead of being reported as a picking error.
    if (text !== null) this._openImportSelection(text);
  }

  /**
   * Changes state after an await in pickImportFile. That is allowed because makeAutoObservable
   * also turns this method into an action: "private" exists at compile time only.
   */
  private _openImportSelection(text: string) {
    let scripts: UserScriptModel[];
    try {
      scripts = parseScripts(text);
    } catch (error) {
      this.openedDialog = { is: "invalidFile", error: errorText(error) };
      return;
    }
    // A valid but empty list gets a toast, as a selection dialog would have nothing to offer.
    if (scripts.length === 0) showInfoToast("No scripts found in file.");
    else this.openedDialog = { is: "import", selection: new ScriptSelection(scripts) };
  }

  /**
   * Without overwriting, a script whose name is taken is added under a new one, such as "One (1)".
   * The success toast waits until the provider has finished.
   */
  async importSelectedScripts(scripts: readonly UserScriptModel[], shouldOverwrite: boolean) {
    this.openedDialog = null;
    try {
      await the("UserScriptsProvider").importScriptsFromList(shouldOverwrite, scripts);
      showToast({ text: "Scripts imported successfully!", color: toastPalette.green });
    } catch (error) {
      showErrorToast("Error importing scripts", error);
    }
  }
}

/** Closes the userscripts page, and returns to the in-app browser if it was opened from there. */
export function returnFromScriptsPage(closePage: () => void, openedFromBrowser: boolean) {
  closePage();
  // Uses find and checks the result, since a browser provider may not be registered. Closing the
  // page doesn't depend on it.
  const browser = find("WebViewProvider");
  if (openedFromBrowser && browser) browser.browserShowInForeground = true;
}
