import { observer } from "mobx-react-lite";
import type { ComponentProps } from "react";
import { the } from "../../config/registry.ts";
import type { SettableBooleanSettingName } from "../../providers/settings_provider.ts";
import { SwitchRow } from "./form.tsx";

type Props = Omit<ComponentProps<typeof SwitchRow>, "value" | "onChange"> & { settingName: SettableBooleanSettingName };

/**
 * A switch row for one of the app's settings. Each row observes its own setting, so that a change doesn't render the
 * whole section again.
 */
export const SettingSwitchRow = observer(({ settingName, ...row }: Props) => {
  const settings = the("SettingsProvider");
  return (
    <SwitchRow {...row} value={settings[settingName]} onChange={(on) => settings.setBooleanSetting(settingName, on)} />
  );
});
