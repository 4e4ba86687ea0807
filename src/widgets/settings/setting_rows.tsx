import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { the } from "../../config/registry.ts";
import type { SettableBooleanSettingName } from "../../providers/settings_provider.ts";
import type { BooleanBrowserSettingName } from "../../providers/web_view/browser_settings.ts";
import { SwitchRow } from "../common/form.tsx";
import { SettingSwitchRow } from "../common/setting_switch_row.tsx";
import type { SearchableRow } from "./searchable_rows.tsx";

export interface SettingRowProps {
  label: string;
  help?: string;
  /** Whether the help text is never shortened, because it is a warning. */
  isHelpShownInFull?: boolean;
  /** Whether the row belongs to the row above and is indented. */
  isIndented?: boolean;
}

/** A switch row for a setting of the in-app browser. */
const BrowserSettingSwitchRow = observer(
  ({ field, ...row }: SettingRowProps & { field: BooleanBrowserSettingName }) => {
    const browser = the("WebViewProvider");
    return <SwitchRow {...row} value={browser[field]} onChange={(on) => browser.setBooleanSetting(field, on)} />;
  },
);

export const createSettingSwitchRow = (
  field: SettableBooleanSettingName,
  label: string,
  help?: string,
  isIndented?: boolean,
): SearchableRow => ({
  label,
  view: <SettingSwitchRow settingName={field} label={label} help={help} isIndented={isIndented} />,
});

export const createBrowserSettingSwitchRow = (
  field: BooleanBrowserSettingName,
  label: string,
  help?: string,
): SearchableRow => ({
  label,
  view: <BrowserSettingSwitchRow field={field} label={label} help={help} />,
});

/** A text or button between the rows. A search shows it together with the row before it. */
export const createUnsearchableRow = (label: string, view: ReactNode): SearchableRow => ({
  label,
  isSearchable: false,
  view,
});

/** A subheading within a section. */
export const createHeadingRow = (text: string) => createUnsearchableRow(text, <h3 className="k-sub">{text}</h3>);
