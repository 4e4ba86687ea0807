/*
 * Builds the section with the settings for the app bar, start page, drawer, back button and update
 * dialog. The rows are put together from what is registered: the status counter needs its
 * controller, and the browser start pages need a web view provider. The remaining rows read from
 * and write to SettingsProvider, where several stored values are first mapped to one of the
 * choices on offer.
 */
import Button from "@mui/material/Button";
import { find, the } from "../../config/registry.ts";
import { drawerSectionsAndDividers } from "../../models/drawer_section.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { labelAndIconBySection } from "../../widgets/drawer/section_labels.ts";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Settings for app bar, start page, drawer and back button. */
export function miscSection(): SearchableSection {
  const settings = the("SettingsProvider");
  // Unlike the settings above, this controller may be absent; then its row is left out.
  const statusController = find("OwnStatusController");
  // Filled in display order: the optional counter row has to be pushed before the fixed rows to
  // stay on top.
  const rows: SearchableRow[] = [];
  if (statusController) {
    rows.push({
      label: "Show status color counter",
      view: (
        <SwitchRow
          label="Show status color counter"
          value={statusController.statusColorWidgetEnabled}
          onChange={(on) => {
            // The switch belongs to the controller and not to SettingsProvider, so the generic
            // setting switch row isn't used here.
            statusController.statusColorWidgetEnabled = on;
          }}
          help="Shows a player status counter attached to the Zendra Kuvo icon in the main app sections and in the browser three-dotted icon, whenever the player is hospitalised, jailed or traveling"
        />
      ),
    });
  }
  // The drawer list mixes sections with dividers, which are told apart by their prefix. Dividers
  // are no pages to start with, so they are dropped before the labels are looked up. What remains
  // becomes pairs of stored value and visible label, the shape that SelectRow takes.
  const launchSections = drawerSectionsAndDividers
    .filter((section) => !section.startsWith("divider"))
    .map((section) => [section as string, labelAndIconBySection[section].label] as const);
  // Without a web view provider the browser can't be offered as a start page, and the empty list
  // adds nothing to the options.
  const browserChoices = find("WebViewProvider")
    ? ([
        ["browser", "Browser"],
        ["browser_full", "Browser (full screen)"],
      ] as const)
    : [];
  const startPageOptions = [...browserChoices, ...launchSections];
  // Each row repeats its label outside the view, where it can be read without rendering the view;
  // keep both in step. Stored values that aren't on offer get a fallback: if the default section
  // is "browser" but there is no web view provider, the list shows "profile", while the setting
  // itself stays "browser" until the user chooses. Likewise, a back button value other than "exit"
  // is shown as "stay".
  rows.push(
    {
      label: "App bar position",
      view: (
        <SelectRow
          label="App bar position"
          value={settings.appBarTop ? "top" : "bottom"}
          options={[
            ["top", "Top"],
            ["bottom", "Bottom"],
          ]}
          onChange={(position) => settings.changeAppBarTop(position === "top")}
          help="Note: this will affect other quick access items such as the quick crimes bar in the browser"
        />
      ),
    },
    {
      label: "Default launch section",
      view: (
        <SelectRow
          label="Default launch section"
          value={
            startPageOptions.some(([section]) => section === settings.defaultSection)
              ? settings.defaultSection
              : "profile"
          }
          options={startPageOptions}
          onChange={(section) => settings.changeDefaultSection(section)}
        />
      ),
    },
    {
      label: "Drawer sections",
      view: (
        <FormRow label="Drawer sections">
          <Button
            variant="outlined"
            onClick={() => unawaited(the("Navigation").openPage("DrawerSectionsPage", {}), "drawer sections")}
          >
            Configure
          </Button>
        </FormRow>
      ),
    },
    {
      label: "Back button exits app",
      view: (
        <SelectRow
          label="Back button exits app"
          value={settings.onBackButtonAppExit === "exit" ? "exit" : "stay"}
          options={[
            ["stay", "Stay"],
            ["exit", "Exit"],
          ]}
          onChange={(choice) => settings.changeOnAppExit(choice)}
          help="This will only have effect on certain devices, depending on your configuration. Dictates how to proceed when the app detects a back button press or swipe that would otherwise close the app. Note: in the browser, the back button always triggers backwards navigation"
        />
      ),
    },
    createSettingSwitchRow(
      "disableUpdateDialog",
      "Disable update notification",
      "Disable the dialog that notifies you about new Kuvo versions and features when the app starts",
    ),
  );
  return { title: "MISC", rows };
}
