/*
 * Binds a select row to the setting named by its field, and offers a flight version with two fixed
 * choices. A choice is written straight to the settings provider, and the row reads its value back
 * from there, without a copy of its own.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { SelectRow } from "../../widgets/common/form.tsx";

/**
 * Limits the field to settings about taps, so that the assignment below can't reach an unrelated
 * setting.
 */
type Field =
  `${"life" | "travel" | "drugs" | "medical" | "booster"}NotificationTapAction` | "travelLiveActivityTapAction";

interface Props {
  field: Field;
  options: readonly (readonly [string, string])[];
  label?: string;
  help?: string;
}

/** Where a tap on the notification leads. */
export const TapOpens = observer(({ field, label = "Notification tap opens", ...row }: Props) => {
  const settings = the("SettingsProvider");
  const choose = (place: string) => {
    // The name decides at run time which setting is overwritten.
    settings[field] = place;
  };
  return <SelectRow label={label} value={settings[field]} onChange={choose} {...row} />;
});

/** The same of what tells of a flight. */
export const FlightTapOpens = (row: Pick<Props, "field" | "label">) => (
  <TapOpens
    {...row}
    options={[
      ["browser", "Browser"],
      ["foreignStocks", "Foreign Stocks"],
    ]}
    help="If set to Foreign Stocks, this only applies while flying abroad. The page will show all items filtered to your destination country, and trips back to Zendra will still open the browser."
  />
);
