import { mdiArrowRight } from "@mdi/js";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { BrowserSetting } from "../../providers/settings_rows.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SelectRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { buildSectionWithRows } from "./searchable_rows.tsx";

/** Where links open. */
export function browserSection(query: string) {
  const settings = the("SettingsProvider");
  const navigation = the("Navigation");
  const choose = (browser: BrowserSetting) => {
    settings.changeBrowser(browser);
    if (browser === "external") unawaited(navigation.ask("AppLinksBrowserDialog", {}), "app links");
  };
  const rows = [
    {
      label: "Web browser",
      view: (
        <SelectRow
          label="Web browser"
          onInfo={() => unawaited(navigation.ask("BrowserInfoDialog", {}), "browser type")}
          value={settings.currentBrowser}
          options={[
            ["app", "In-App"],
            ["external", "External"],
          ]}
          onChange={choose}
        />
      ),
    },
  ];
  if (hasPage("SettingsBrowserPage")) {
    rows.push({
      label: "Advanced browser settings",
      view: (
        <FormRow label="Advanced browser settings">
          <IconButton
            path={mdiArrowRight}
            label="Advanced browser settings"
            onTap={() => unawaited(navigation.open("SettingsBrowserPage", {}), "browser settings")}
          />
        </FormRow>
      ),
    });
  }
  return buildSectionWithRows(rows, query, "BROWSER");
}
