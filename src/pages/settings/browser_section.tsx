/*
 * Builds the browser section of the settings page as a title with two rows. The first selects
 * between the in-app and the external browser and offers a dialog about the choice; the second
 * leads to a page with further settings.
 */
import { the } from "../../config/registry.ts";
import type { BrowserSetting } from "../../providers/setting_fields.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { NavigationRow, SelectRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

/** Settings for the browser that opens links. */
export function browserSection(): SearchableSection {
  // The current browser is read while the rows are being built, so the section must be built again
  // to show a new choice.
  const settings = the("SettingsProvider");
  const navigation = the("Navigation");
  const chooseBrowser = (browser: BrowserSetting) => {
    settings.changeBrowser(browser);
    // Opens the instructions after the choice is stored, and only for the external browser.
    // Closing them therefore doesn't undo the choice.
    if (browser === "external") unawaited(navigation.openDialog("AppLinksBrowserDialog", {}), "app links");
  };
  const rows = [
    {
      label: "Web browser",
      view: (
        <SelectRow
          label="Web browser"
          onInfoTap={() => unawaited(navigation.openDialog("BrowserInfoDialog", {}), "browser type")}
          value={settings.currentBrowser}
          options={[
            ["app", "In-App"],
            ["external", "External"],
          ]}
          onChange={chooseBrowser}
        />
      ),
    },
    {
      label: "Advanced browser settings",
      view: (
        <NavigationRow
          label="Advanced browser settings"
          help="Tabs, full screen, text size and zoom, user scripts (userscripts), cache, downloads, chat, travel, shops and more"
          openPage={() => navigation.openPage("SettingsBrowserPage", {})}
        />
      ),
    },
  ];
  return { title: "BROWSER", rows };
}
