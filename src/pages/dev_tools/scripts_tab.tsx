/*
 * Renders one card for each userscript active at the page's current URL, plus the dialogs opened
 * from the cards and the manage button. A single `opened` state holds the shown dialog with its
 * data, so at most one is open at a time. Cards only request a dialog through a callback; the tab
 * disables a script once the user confirms. The manage button hides the developer tools, opens the
 * scripts page, and then compares the active scripts with a snapshot taken before, to tell the
 * user what changed.
 */
import {
  mdiCheck,
  mdiCodeTags,
  mdiCog,
  mdiDeleteOutline,
  mdiFilterVariant,
  mdiInformationOutline,
  mdiLanguageJavascript,
  mdiSkipNext,
  mdiSkipPrevious,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { flushSync } from "react-dom";
import { the } from "../../config/registry.ts";
import type { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { ExpandableText } from "./expandable_text.tsx";
import {
  type ChangedUserScriptCounts,
  countChangedUserScripts,
  guessMatchingPatternForDisplay,
} from "./script_changes.ts";
import type { ToolTabProps } from "./tool_tab_props.ts";

/**
 * Shared by the disable dialog and the message about removed scripts. `PleaseNoteList` uses each
 * text as a React key, so no two may be equal.
 */
const scriptRemovalNotes = [
  "Changes might only fully take effect on the next page load if the script has modified the page memory.",
  "It is recommended to open a new tab or restart the app to ensure a clean state.",
  "On iOS, this might not work if this tab was opened from another tab.",
];
const disableScriptDialogNotes = ["This will disable the script globally.", ...scriptRemovalNotes];

/**
 * The `is` tag tells TypeScript which data exists: "changes" comes with the counts, the other two
 * with the script concerned.
 */
type OpenedDialog =
  { is: "source" | "disable"; script: UserScriptModel } | { is: "changes"; changes: ChangedUserScriptCounts };

/** Lists the userscripts that run in the web page. */
export const ActiveUserScriptsTab = observer(({ page, setDevToolsHidden }: ToolTabProps) => {
  const [opened, setOpened] = useState<OpenedDialog | null>(null);
  const closeDialog = () => setOpened(null);
  const userscripts = the("UserScriptsProvider");
  const url = page.currentUrl;
  // Stays below the `useState` call, because React needs the same hooks in the same order on each
  // render.
  if (url === "") return <LoadingMessage />;
  const scripts = userscripts.getActiveScriptsForUrl(url);

  // Ends without a dialog if the set of active scripts and their source code are the same as
  // before.
  const openScriptManager = async () => {
    // After this warning the tools stay visible, and neither the scripts page nor the comparison
    // follows.
    if (!userscripts.scriptsLoadedCorrectly) {
      await userscripts.showSafeModeWarning();
      return;
    }
    // Asks the provider again at each call, so the second call sees the user's changes. `url`
    // stays the one from the render in which the button was tapped, so both snapshots concern the
    // same address.
    const getSourcesByName = () =>
      new Map(userscripts.getActiveScriptsForUrl(url).map(({ name, source }) => [name, source]));
    // Has to be taken before the scripts page opens. It holds the source strings themselves, so
    // later edits to a script can't alter it.
    const sourcesBefore = getSourcesByName();
    setDevToolsHidden(true);
    the("WebViewProvider").browserShowInForeground = false;
    // The comparison below is only meaningful if this promise settles after the user has finished
    // on the scripts page.
    await the("Navigation").openPage("UserScriptsPage", { openedFromBrowser: true });
    // Shows the tools again before the next dialog, which would otherwise be hidden with them.
    flushSync(() => setDevToolsHidden(false));
    // For example, with sources a=1, b=2 before and a=3, c=4 after, two scripts count as added or
    // changed (a and c) and one as removed (b). A script that is disabled but still installed also
    // counts as removed if it is no longer active for the URL.
    const changes = countChangedUserScripts(sourcesBefore, getSourcesByName());
    if (changes.addedOrChangedScriptCount + changes.removedScriptCount > 0) setOpened({ is: "changes", changes });
  };
  return (
    <div className="dt-scripts">
      <header>
        <p className="k-t12">
          <Icon path={mdiInformationOutline} size="s" />
          <i>These scripts are currently injected because they match the criteria for this page.</i>
        </p>
        <div className="k-line">
          <h2 className="k-grow">Active Scripts</h2>
          <span className="dt-running">
            <Icon path={mdiCheck} size="s" />
            {scripts.length} running
          </span>
          <IconButton icon={mdiCog} label="Manage Scripts" onTap={() => unawaited(openScriptManager, "scripts")} />
        </div>
      </header>
      {scripts.length === 0 && <EmptyMessage icon={mdiLanguageJavascript} text="No active scripts for this page" />}
      {scripts.map((script) => (
        <UserScriptCard
          key={script.name}
          script={script}
          pageUrl={url}
          openDialog={(is) => setOpened({ is, script })}
        />
      ))}
      {opened?.is === "source" && (
        <KuvoDialog
          title={opened.script.name}
          maxWidth={720}
          onClose={closeDialog}
          actions={<Button onClick={closeDialog}>Close</Button>}
        >
          <pre className="dt-source">
            <ExpandableText text={opened.script.source} />
          </pre>
        </KuvoDialog>
      )}
      {opened?.is === "disable" && (
        <ConfirmDialog
          title="Disable & Remove"
          confirmLabel="Disable & Remove"
          cancelLabel="Cancel"
          isDestructive
          closesOnOutsideTap
          onCancel={closeDialog}
          onConfirm={() => {
            // Closing first is fine: `opened` in this closure still refers to the dialog of this
            // render, so `opened.script` remains available below.
            closeDialog();
            // Disables the script everywhere, so that it doesn't run in the next documents of open tabs either.
            userscripts.changeUserScriptEnabled(opened.script, false);
          }}
        >
          <p>Are you sure you want to disable '{opened.script.name}'?</p>
          <PleaseNoteList texts={disableScriptDialogNotes} />
        </ConfirmDialog>
      )}
      {opened?.is === "changes" && (
        <KuvoDialog
          title="Scripts Changed"
          onClose={closeDialog}
          actions={<Button onClick={closeDialog}>Close</Button>}
        >
          <ChangedUserScriptCountsText changes={opened.changes} />
        </KuvoDialog>
      )}
    </div>
  );
});

function PleaseNoteList({ texts }: { texts: readonly string[] }) {
  return (
    <div>
      <b>Please note:</b>
      {texts.map((text) => (
        <p key={text} className="dt-note">
          • {text}
        </p>
      ))}
    </div>
  );
}

/**
 * Shows a part only if its count is above 0. The tab opens this dialog only when the sum is above
 * 0, so at least one part appears.
 */
const ChangedUserScriptCountsText = ({
  changes: { addedOrChangedScriptCount, removedScriptCount },
}: {
  changes: ChangedUserScriptCounts;
}) => (
  <div style={{ display: "grid", gap: 16 }}>
    {addedOrChangedScriptCount > 0 && (
      <div>
        <b>{addedOrChangedScriptCount} script(s) added or updated.</b>
        <p>These changes will apply on the next page load.</p>
      </div>
    )}
    {removedScriptCount > 0 && (
      <div>
        <b>{removedScriptCount} script(s) disabled/removed.</b>
        <PleaseNoteList texts={scriptRemovalNotes} />
      </div>
    )}
  </div>
);

interface UserScriptCardProps {
  script: UserScriptModel;
  pageUrl: string;
  /**
   * The tab adds the script to the request, so the card passes only the kind of dialog.
   */
  openDialog(is: "source" | "disable"): void;
}

/**
 * Is an observer of its own, so observable values read here rerender this card without the whole
 * list.
 */
const UserScriptCard = observer(({ script, pageUrl, openDialog }: UserScriptCardProps) => {
  const { name, version, time } = script;
  // `matches` are tried before `includes`, and the first that fits is shown. The guess drops the
  // stars and looks for the rest in the URL: `*a.test*` becomes `a.test`, which fits each URL
  // containing that text.
  const { matches, includes } = script.urlPatterns;
  // Any other value of `time` is shown as "Document End".
  const runsAtDocumentStart = time === "start";
  return (
    <section className="k-card dt-script">
      <div className="k-line">
        <Icon path={mdiLanguageJavascript} size="l" color="#4CAF50" />
        <span className="k-grow">
          <b className="dt-name">{name}</b>
          <span className="k-t12 k-quiet">v{version}</span>
        </span>
        <IconButton icon={mdiCodeTags} label="View Source" onTap={() => openDialog("source")} />
        <IconButton
          icon={mdiDeleteOutline}
          color="var(--red)"
          label="Disable & Remove"
          onTap={() => openDialog("disable")}
        />
      </div>
      <p className="k-line">
        <Icon path={mdiFilterVariant} size="s" className="k-quiet" />
        <span className="k-quiet">Match Rule: </span>
        <code className="k-cut">{guessMatchingPatternForDisplay([...matches, ...includes], pageUrl)}</code>
      </p>
      <p className="k-line">
        <Icon path={runsAtDocumentStart ? mdiSkipPrevious : mdiSkipNext} size="s" className="k-quiet" />
        <span className="k-quiet">Injection: </span>
        <b className={runsAtDocumentStart ? "k-orange" : "k-blue"}>
          {runsAtDocumentStart ? "Document Start" : "Document End"}
        </b>
      </p>
    </section>
  );
});
