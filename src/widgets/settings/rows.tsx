import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { the } from "../../config/registry.ts";
import type { AppSwitchField } from "../../providers/settings_provider.ts";
import type { BrowserSwitchField } from "../../providers/web_view/browser_settings.ts";
import { AppSwitch } from "../common/app_switch.tsx";
import { SwitchRow } from "../common/form.tsx";
import type { SearchableRow } from "./searchable_rows.tsx";

export interface Texts {
  label: string;
  help?: string;
  /** What it warns of stays whole. */
  warns?: boolean;
  /** Belongs to the row above it. */
  inner?: boolean;
}

/** A switch of the browser's own. */
const BrowserSwitch = observer(({ field, ...row }: Texts & { field: BrowserSwitchField }) => {
  const browser = the("WebViewProvider");
  return <SwitchRow {...row} value={browser[field]} onChange={(on) => browser.setSwitch(field, on)} />;
});

export const appSwitch = (field: AppSwitchField, label: string, help?: string, inner?: boolean): SearchableRow => ({
  label,
  view: <AppSwitch field={field} label={label} help={help} isIndented={inner} />,
});

export const browserSwitch = (field: BrowserSwitchField, label: string, help?: string): SearchableRow => ({
  label,
  view: <BrowserSwitch field={field} label={label} help={help} />,
});

/** Words that belong to the rows around them; a search keeps them with the row before. */
export const note = (label: string, view: ReactNode): SearchableRow => ({ label, searchable: false, view });

/** A title within a section. */
export const heading = (text: string) => note(text, <h3 className="k-sub">{text}</h3>);
