/*
 * Builds the full screen settings as one flat list of searchable rows, with heading rows dividing
 * it into behavior, positioning and interaction. Nearly all rows are plain switches that
 * createSettingSwitchRow makes from a setting's name, a label and an optional help text. The
 * exception is the double tap on the header, which has its own component because switching it off
 * needs a confirmation first. No row depends on another setting, so the list has the same rows on
 * every call.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import {
  createHeadingRow,
  createSettingSwitchRow,
  createUnsearchableRow,
  type SettingRowProps,
} from "../../widgets/settings/setting_rows.tsx";

/**
 * Switch for leaving full screen by a double tap on the game's header. Asks before switching it off, because the user
 * may then find no other way to leave.
 */
const ExitByDoubleTapSwitch = observer((rowTexts: SettingRowProps) => {
  // The provider's value is read during rendering, so this observer follows the setting wherever
  // it is changed from.
  const settings = the("SettingsProvider");
  // Takes the state the user asked for and writes it only once that is settled. Switching on is
  // written at once; switching off waits for the warning dialog, and the setting stays on for as
  // long as that is open.
  const changeDoubleTap = async (on: boolean) => {
    // The order of the two conditions matters: with `on` true, `||` stops before the dialog is
    // opened. With `on` false, only an answer of exactly true lets the change through, so a dialog
    // closed without an answer, giving undefined for example, counts as a refusal.
    if (on || (await the("Navigation").openDialog("FullScreenHeaderDoubleTapWarningDialog", {})) === true) {
      // After a confirmation `on` is false here, so the same assignment serves both directions.
      settings.fullScreenHeaderDoubleTap = on;
    }
  };
  // The switch shows the stored setting and keeps no state of its own. After a refusal nothing was
  // written, so its value is still on. The change handler is asynchronous, and its promise goes to
  // unawaited with a label instead of being returned to the row.
  return (
    <SwitchRow
      {...rowTexts}
      value={settings.fullScreenHeaderDoubleTap}
      onChange={(on) => unawaited(changeDoubleTap(on), "header double tap")}
    />
  );
});

/** Settings for full screen mode: its size, how to leave it, and which links open in it. */
export function createFullScreenSection(): SearchableSection {
  // The order is what the user sees, and a heading applies to the rows after it up to the next
  // heading, so a new switch belongs below the heading it fits. The first argument of each switch
  // row names the setting it changes, and must stay in step with the settings. The note at the top
  // is made unsearchable because it holds no setting to find.
  const rows = [
    createUnsearchableRow(
      "Full screen note",
      <p className="k-help">NOTE: full screen mode is only accessible if using tabs and through the quick menu tab!</p>,
    ),
    createSettingSwitchRow(
      "fullScreenRemovesWidgets",
      "Full screen removes widgets",
      "Dictates whether full screen mode should also remove all Zendra Kuvo widgets",
    ),
    createSettingSwitchRow(
      "fullScreenRemovesChat",
      "Full screen removes chat",
      "Dictates whether full screen mode should also remove all Zendra chat bubbles",
    ),
    createSettingSwitchRow(
      "fullScreenExtraReloadButton",
      "Add reload button to tab bar",
      "When in full screen mode, adds an additional tab with a reload button for quicker access",
    ),
    createSettingSwitchRow(
      "fullScreenExtraCloseButton",
      "Add close button to tab bar",
      "When in full screen mode, replaces the 'X' close button with an additional tab for quicker access",
    ),
    {
      label: "Exit full screen by header double tap",
      view: (
        <ExitByDoubleTapSwitch
          label="Exit via header double tap"
          help="Allows exiting full screen mode by double-tapping on Zendra's top header bar (where the Zendra logo is shown). Defaults to ON."
        />
      ),
    },
    createHeadingRow("FULL SCREEN POSITIONING"),
    createSettingSwitchRow(
      "fullScreenOverNotch",
      "Full screen extends to top",
      "Determines if full screen mode should extend to the top (including sensor area)",
    ),
    createSettingSwitchRow(
      "fullScreenOverBottom",
      "Full screen extends to bottom",
      "Determines if full screen mode should extend to the bottom (might affect accessibility of corner tabs)",
    ),
    createSettingSwitchRow(
      "fullScreenOverSides",
      "Full screen extends to sides",
      "Determines if full screen mode should extend to the sides, useful for landscape mode",
    ),
    createHeadingRow("FULL SCREEN INTERACTION"),
    createSettingSwitchRow(
      "fullScreenByShortTap",
      "Short tap opens full screen",
      "Opens full screen mode when an item is short-tapped. Defaults to OFF.",
    ),
    createSettingSwitchRow(
      "fullScreenByLongTap",
      "Long tap opens full screen",
      "Opens full screen mode when an item is long-tapped. Defaults to ON.",
    ),
    createSettingSwitchRow(
      "fullScreenIncludesKUVOButtonTap",
      "Short/long tap affect KUVO icon",
      "When activated, the KUVO icon will toggle the browser mode instead of restoring its previous state. Defaults to OFF.",
    ),
    createSettingSwitchRow(
      "fullScreenByNotificationTap",
      "Notifications open full screen",
      "Opens full screen mode when a notification is tapped",
    ),
    createSettingSwitchRow(
      "fullScreenByQuickItemTap",
      "Quick items open full screen",
      "Opens full screen mode when a quick item is tapped: one of those that a long press on the app's icon offers",
    ),
    createSettingSwitchRow(
      "fullScreenByShortChainingTap",
      "Short tap opens full screen (Chaining)",
      "Opens full screen mode when a target is short-tapped in the Chaining section. Defaults to OFF. You can still access the chaining controls by double tapping the main tab.",
    ),
    createSettingSwitchRow(
      "fullScreenByLongChainingTap",
      "Long tap opens full screen (Chaining)",
      "Opens full screen mode when a target is long-pressed in the Chaining section. Defaults to OFF. You can still access the chaining controls by double tapping the main tab.",
    ),
  ];
  return { title: "FULL SCREEN BEHAVIOR", rows };
}
