/*
 * Builds the rows for diagnosis and for resets, some of them switches bound to a setting by name,
 * others buttons that act or open a dialog. The row for the browser's memory display is left out
 * where no browser provider is registered. The ping and the reset of the chaining settings need
 * state of their own, so they are components, while the section function itself uses no hooks.
 */
import { mdiMemory } from "@mdi/js";
import Button from "@mui/material/Button";
import { useState } from "react";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { showDialog } from "../../providers/navigation.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { FormRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

/** Diagnostic tools and resets. */
export function troubleshootingSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const rows: SearchableRow[] = [
    {
      label: "Memory menu",
      view: (
        <SettingSwitchRow
          settingName="showMemoryInDrawer"
          label={<LabelWithMemoryIcon text="Show memory in drawer menu" />}
          help="This will show a small memory usage bar at the top of the main drawer menu, with real-time count of the app's memory usage"
        />
      ),
    },
  ];
  // Uses `find` instead of `the`, because the result may be missing here and is tested before use.
  const browser = find("WebViewProvider");
  if (browser) {
    // The red note only explains why the switch has no visible effect in the other browser style.
    // The switch itself stays usable, so the setting can be prepared before the style is changed.
    rows.push({
      label: "Memory browser",
      view: (
        <SettingSwitchRow
          settingName="showMemoryInWebview"
          label={<LabelWithMemoryIcon text="Show memory in browser" />}
          help={
            <>
              <TextWithMoreButton text="This will show an icon in the browser's appbar with which you can toggle real-time information of the app's memory usage where the page title normally goes" />
              {browser.bottomBarStyleEnabled && (
                <span className="k-red" style={{ display: "block" }}>
                  NOTE: this option only works in the 'default' browser style. You have currently selected a different
                  style!
                </span>
              )}
            </>
          }
        />
      ),
    });
  }
  // Added in a second step to keep these rows below the optional browser row. The button for the
  // tutorials is disabled while `showCases` is empty, as there is nothing to clear then.
  rows.push(
    {
      label: "Test API",
      view: (
        <ApiPingRow help="In case you are facing connection problems, this will ping Zendra's API and show whether it is reachable from your device. If it isn't, it might be due to your DNS servers (try switching from WiFi to mobile data)." />
      ),
    },
    {
      label: "API Error Log",
      view: (
        <FormRow
          label="API Error Log"
          help="If you ever need to inspect recent API failures (v1 or v2), open the error history here."
        >
          <Button variant="outlined" onClick={() => showDialog("ApiErrorDialog", {})}>
            View
          </Button>
        </FormRow>
      ),
    },
    {
      label: "Enable debug messages",
      view: (
        <SettingSwitchRow
          settingName="debugMessages"
          label="Enable debug messages"
          help="Enable specific debug messages for app failure testing. This is an advanced feature that may generate extra error messages; do not use unless requested."
          isHelpShownInFull
        />
      ),
    },
    {
      label: "Reset tutorials",
      view: (
        <FormRow
          label="Reset tutorials"
          help="This will clear all the app's tutorial pop-ups so you can review them again. Note that some tutorials (e.g., those in the browser) require an app restart to fully reset."
        >
          <Button
            variant="outlined"
            disabled={settings.showCases.length === 0}
            onClick={() => settings.clearShowCases()}
          >
            CLEAR
          </Button>
        </FormRow>
      ),
    },
    { label: "Reset Chaining Settings", view: <ResetChainingSettingsRow /> },
  );
  return { title: "TROUBLESHOOTING", rows };
}

/**
 * Shared by both memory rows. As this label is an element and not a string, the rows carry a plain
 * text label of their own beside the view.
 */
const LabelWithMemoryIcon = ({ text }: { text: string }) => (
  <span className="k-line">
    <Icon path={mdiMemory} />
    {text}
  </span>
);

/**
 * The button only opens the dialog, and the reset runs solely from the dialog's confirmation.
 * Cancelling changes nothing but the open state.
 */
function ResetChainingSettingsRow() {
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  // Requests the closing first, so that the dialog goes away even if the reset throws. The success
  // toast comes last and is then not shown.
  const resetChainingSettings = () => {
    setIsDialogOpen(false);
    the("WarController").resetSortingAndFilters();
    showToast({ text: "Chaining settings reset to defaults", color: toastPalette.green });
  };
  // The dialog is mounted only while open, so each opening starts with a fresh one.
  return (
    <FormRow
      label="Reset Chaining Settings"
      help="If you experience issues with sorting or filters in the War page, use this button to restore default values."
    >
      <Button variant="outlined" onClick={() => setIsDialogOpen(true)}>
        RESET
      </Button>
      {isDialogOpen && (
        <ConfirmDialog
          title="Reset Chaining Settings"
          confirmLabel="Reset"
          cancelLabel="Cancel"
          isDestructive
          onConfirm={resetChainingSettings}
          onCancel={() => setIsDialogOpen(false)}
        >
          This will reset all your War/Chaining sorting preferences, smart score weights, and filters to their default
          values.
        </ConfirmDialog>
      )}
    </FormRow>
  );
}

/**
 * Measures the connection on request and reports the result in a toast. The running flag disables
 * the button, so that a second series can't be started from it while the first is in progress.
 */
function ApiPingRow({ help }: { help: string }) {
  const [isPingRunning, setIsPingRunning] = useState(false);
  // Handles its own failures: an error from the measurement becomes a toast, so the caller needn't
  // wait for the result or deal with a rejection.
  const pingApi = async () => {
    setIsPingRunning(true);
    showToast({ text: "Please wait...", color: toastPalette.blue, seconds: 1 });
    try {
      // Holds one entry for each ping sent, null standing for a ping without an answer. The
      // array's length is therefore the number transmitted.
      const roundTripsMs = await platform().hostComputer.measureApiPings();
      // Compares with null rather than testing for truthiness, because a round trip of 0 ms is an
      // answer and has to be counted.
      const receivedMs = roundTripsMs.filter((ms) => ms !== null);
      // The initial value 0 is needed, because `reduce` without one throws on an empty array,
      // which occurs when all pings are lost.
      const totalMs = receivedMs.reduce((sum, ms) => sum + ms, 0);
      // A single lost ping is enough for the problem title. For example, [40, null, 60] gives two
      // answers out of three and so "CONNECTION PROBLEM".
      const title = receivedMs.length === roundTripsMs.length ? "SUCCESS" : "CONNECTION PROBLEM";
      // The same example yields "Transmitted: 3, received: 2, total time: 100 ms". The time is the
      // sum of the answered round trips, not an average. It is omitted if none was answered, where
      // "0 ms" would look like a very fast connection.
      const resultSummary = `Transmitted: ${roundTripsMs.length}, received: ${receivedMs.length}${receivedMs.length ? `, total time: ${totalMs} ms` : ""}`;
      showToast({ text: `${title}\n\n${resultSummary}`, color: toastPalette.blue, seconds: 10 });
    } catch (error) {
      // Reached when the measurement as a whole fails, as opposed to single lost pings. There are
      // no counts then, so the error's text takes their place under the same title.
      showToast({ text: `CONNECTION PROBLEM\n\n${errorText(error)}`, color: toastPalette.blue, seconds: 10 });
    }
    // Runs after a result and after a caught error alike. Without it the button would stay
    // disabled until the row is mounted again.
    setIsPingRunning(false);
  };
  return (
    <FormRow label="Test API" help={help}>
      <Button variant="outlined" disabled={isPingRunning} onClick={() => unawaited(pingApi(), "ping")}>
        PING
      </Button>
    </FormRow>
  );
}
