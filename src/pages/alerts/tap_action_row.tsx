/*
 * Provides a select row that is bound to one setting by its name, and a version of it with fixed
 * choices for flights. The name is used for reading and for writing, so the shown value and the
 * saved one belong to the same setting.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { SelectRow } from "../../widgets/common/form.tsx";

/**
 * The pattern yields five names, such as "lifeNotificationTapAction". The live update's setting
 * doesn't fit it and is added separately.
 */
type TapActionSettingName =
  `${"life" | "travel" | "drugs" | "medical" | "booster"}NotificationTapAction` | "travelLiveActivityTapAction";

interface TapActionRowProps {
  field: TapActionSettingName;
  options: readonly (readonly [string, string])[];
  label?: string;
  help?: string;
}

/** Selects the page that a tap on a notification opens. */
export const TapActionRow = observer(({ field, label = "Notification tap opens", ...row }: TapActionRowProps) => {
  const settings = the("SettingsProvider");
  const saveTapAction = (pageName: string) => {
    settings[field] = pageName;
  };
  // Only the options and the help text are left in the spread, so it can't replace the value or
  // the handler.
  return <SelectRow label={label} value={settings[field]} onChange={saveTapAction} {...row} />;
});

/** Selects the page that a tap on a flight's notification opens. */
export const FlightTapActionRow = (row: Pick<TapActionRowProps, "field" | "label">) => (
  <TapActionRow
    {...row}
    options={[
      ["browser", "Browser"],
      ["foreignStocks", "Foreign Stocks"],
    ]}
    help="If set to Foreign Stocks, this only applies while flying abroad. The page will show all items filtered to your destination country, and trips back to Zendra will still open the browser."
  />
);
