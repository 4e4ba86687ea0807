/*
 * Draws the page that lists the user's scripts, with import, export, examples and disclaimer
 * controls in the app bar and bulk actions above the cards. The outer component checks once
 * whether the scripts loaded, then either leaves the page or renders the content. The content
 * creates a single page state and hands it to the action buttons, the cards and the dialogs.
 * Buttons for import, export and removal merely set the opened dialog there, and the dialogs
 * component rendered last receives the same state. The scripts are read from the provider during
 * render, so the observers redraw when it changes.
 */
import "../../widgets/userscripts/user_scripts.css";
import {
  mdiAlertCircle,
  mdiBackupRestore,
  mdiDeleteOutline,
  mdiDownload,
  mdiFileUploadOutline,
  mdiMinusCircleOutline,
  mdiPlus,
  mdiRefresh,
  mdiScriptTextOutline,
  mdiSwapVertical,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { hasServiceAddress } from "../../services/outside_service.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoBrowserIcon } from "../../widgets/common/kuvo_browser_icon.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { EmptyMessage } from "../../widgets/common/status_messages.tsx";
import { ScriptCard } from "./script_card.tsx";
import { ScriptsPageDialogs } from "./scripts_page_dialogs.tsx";
import { returnFromScriptsPage, UserScriptsPageState } from "./user_scripts_page_state.ts";

/** Lists the user's scripts, which run in the in-app browser. */
const UserScriptsPage = observer(({ openedFromBrowser = false }: Pages["UserScriptsPage"]) => {
  const { close } = usePageHandle();
  // The back button and a refused caution both leave through this function, so the in-app browser
  // comes back to the front in either case if the page was opened from it.
  const leavePage = () => returnFromScriptsPage(close, openedFromBrowser);
  const scriptsProvider = the("UserScriptsProvider");
  // If the scripts couldn't be loaded, closes the page again and shows a warning.
  const [hasLoadingFailed] = useState(!scriptsProvider.scriptsLoadedCorrectly);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only once, when the page opens
  useEffect(() => {
    // A failed load isn't logged as a screen view. The value returned here becomes the effect's
    // result, which React would call as cleanup if it is a function.
    if (!hasLoadingFailed) return analytics.logScreenView("userscripts");
    // The page is closed before the warning starts. The warning's promise isn't awaited, as an
    // effect can't wait for it.
    leavePage();
    unawaited(scriptsProvider.showSafeModeWarning(), "scripts warning");
  }, []);
  // Rendering nothing on failure also means that no page state is created, so its constructor
  // can't open the caution on a page that is closing.
  return hasLoadingFailed ? null : <UserScriptsContent leave={leavePage} openedFromBrowser={openedFromBrowser} />;
});
export default UserScriptsPage;

/**
 * Split from the page component so that the state below comes into being after the loading check
 * has passed.
 */
const UserScriptsContent = observer(
  ({ leave: leavePage, openedFromBrowser }: { leave(): void; openedFromBrowser: boolean }) => {
    // The initializer function makes React build the state once per mount. Building it on each
    // render would drop the opened dialog and the progress flags, and would show the caution again
    // until it is accepted.
    const [state] = useState(() => new UserScriptsPageState(leavePage));
    const { userScriptList } = the("UserScriptsProvider");
    return (
      <PageFrame
        title="User scripts"
        onBackInsteadOfClosing={leavePage}
        appBarButtons={
          <>
            {!openedFromBrowser && <KuvoBrowserIcon />}
            <MenuButton
              icon={mdiSwapVertical}
              label="Export and import"
              captionIfRoom
              actions={[
                {
                  icon: mdiFileUploadOutline,
                  label: "Export to JSON",
                  // Opens the explanation first. The selection of scripts isn't built until
                  // openExportSelection runs, so it reflects the list at that later moment.
                  run: () => state.setOpenedDialog({ is: "aboutExport" }),
                },
                {
                  icon: mdiDownload,
                  label: "Import from JSON",
                  // No file is picked yet at this point: pickImportFile does that, and replaces
                  // this dialog with a selection or an error.
                  run: () => state.setOpenedDialog({ is: "aboutImport" }),
                },
              ]}
            />
            {hasServiceAddress("userscripts") && (
              <IconButton
                icon={mdiBackupRestore}
                label="Restore the example scripts"
                captionIfRoom="Examples"
                onTap={() => state.setOpenedDialog({ is: "examples" })}
              />
            )}
            <IconButton
              icon={mdiAlertCircle}
              color="#FF9800"
              label="Disclaimer"
              captionIfRoom
              onTap={() => state.setOpenedDialog({ is: "disclaimer" })}
            />
          </>
        }
      >
        <ScriptListActions state={state} />
        <p className="k-help" style={{ margin: "0 auto", padding: "0 12px", maxWidth: 640, textAlign: "center" }}>
          Preexisting scripts might require modifications to work with Zendra Kuvo. Please ensure that you use scripts
          responsibly and understand the hazards. Tap the exclamation mark for more information.
        </p>
        {userScriptList.length === 0 ? (
          <EmptyMessage icon={mdiScriptTextOutline} text="You have no user scripts yet" />
        ) : (
          <div className="k-cards k-wide">
            {userScriptList.map((script) => (
              <ScriptCard key={script.name} script={script} state={state} />
            ))}
          </div>
        )}
        <ScriptsPageDialogs state={state} />
      </PageFrame>
    );
  },
);

type PageStateProps = { state: UserScriptsPageState };

/**
 * Buttons that act on the whole list. With an empty list only "Add" stays enabled, because the
 * other three would have nothing to work on. The update check is also blocked while one is
 * running. Methods such as openAddDialog are passed without a wrapper, which works because the
 * state binds them.
 */
const ScriptListActions = observer(({ state }: PageStateProps) => {
  const { userScriptList, globalDisableState } = the("UserScriptsProvider");
  const isListEmpty = userScriptList.length === 0;
  // Null means that no global disable is in effect. Otherwise the button is shown as pressed and
  // offers "Restore all", and tapping it restores without a dialog.
  const areScriptsDisabled = globalDisableState !== null;
  return (
    <div className="u-keys">
      <button type="button" className="k-tap" onClick={state.openAddDialog}>
        <Icon path={mdiPlus} />
        Add
      </button>
      <button
        type="button"
        className="k-tap"
        disabled={isListEmpty || state.isCheckingForUpdates}
        onClick={() => unawaited(state.checkForUpdates(), "script updates")}
      >
        <Icon path={mdiRefresh} />
        Update check
      </button>
      <button
        type="button"
        className="k-tap"
        disabled={isListEmpty}
        aria-pressed={areScriptsDisabled}
        onClick={state.reenableScriptsOrAskToDisable}
      >
        <Icon path={mdiMinusCircleOutline} />
        {areScriptsDisabled ? "Restore all" : "Disable all"}
      </button>
      <button
        type="button"
        className="k-tap"
        disabled={isListEmpty}
        onClick={() => state.setOpenedDialog({ is: "wipe" })}
      >
        <Icon path={mdiDeleteOutline} />
        Remove all
      </button>
    </div>
  );
});
