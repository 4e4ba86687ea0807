import { mdiCog, mdiMinus, mdiPlus } from "@mdi/js";
import Button from "@mui/material/Button";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { TravelTicket } from "../../models/travel/travel_ticket.ts";
import { FormRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { NumberField, useSavedNumberField } from "../../widgets/common/number_field.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";

/** Travel tickets with the names that the game uses now, which differ from the stored values. */
const ticketOptions: readonly (readonly [TravelTicket, string])[] = [
  ["standard", "Standard"],
  ["private", "Airstrip"],
  ["wlt", "Private"],
  ["business", "Business"],
];
const dataProviderOptions = [
  ["ovik", "Ovik"],
  ["prometheus", "Prometheus"],
] as const;
const maxTravelCapacity = 44;

/** Options of the foreign stock page: travel ticket, capacity, selling fee, data provider, and what the cards show. */
export const StocksOptionsDialog = observer(({ onClose }: { onClose(): void }) => {
  const settings = the("SettingsProvider");
  return (
    <KuvoDialog
      badge={{ icon: mdiCog }}
      title="Options"
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={<Button onClick={onClose}>Close</Button>}
    >
      <SwitchRow
        label="Show inventory quantities"
        help="The game doesn't let apps see how many items you own"
        value={false}
        disabled
        onChange={() => undefined}
      />
      <SettingSwitchRow settingName="showArrivalTime" label="Show arrival time" />
      <SettingSwitchRow settingName="showBarsCooldownAnalysis" label="Bars/cooldown analysis" />
      <SettingSwitchRow
        settingName="stockAutoFilterOnTravel"
        label="Auto-filter by destination"
        help="While traveling to or staying in a foreign country, show only that country's stocks automatically"
      />
      <CapacitySetting />
      <SellingFeePercentSetting />
      <SelectRow
        label="Ticket"
        help="Affects all travel time-based calculations"
        value={settings.travelTicket}
        options={ticketOptions}
        onChange={(ticket) => settings.changeTravelTicket(ticket)}
      />
      <SelectRow
        label="Preferred data provider"
        help="Dictates which data provider will be used to download the data in first place (there is a failover between them to ensure data availability). Note: data will be uploaded to both providers regardless of this setting"
        value={settings.foreignStocksDataProvider === "ovik" ? "ovik" : "prometheus"}
        options={dataProviderOptions}
        onChange={(provider) => {
          settings.foreignStocksDataProvider = provider;
        }}
      />
    </KuvoDialog>
  );
});

const CapacitySetting = observer(() => {
  const settings = the("SettingsProvider");
  const capacity = settings.stockCapacity;
  const changeCapacity = (count: number) => {
    settings.stockCapacity = Math.min(maxTravelCapacity, Math.max(1, count));
  };
  return (
    <>
      <FormRow label={`Capacity: ${capacity}`}>
        <IconButton
          icon={mdiMinus}
          label="One less"
          disabled={capacity <= 1}
          onTap={() => changeCapacity(capacity - 1)}
        />
        <IconButton
          icon={mdiPlus}
          label="One more"
          disabled={capacity >= maxTravelCapacity}
          onTap={() => changeCapacity(capacity + 1)}
        />
      </FormRow>
      <div style={{ padding: "0 10px" }}>
        <Slider
          value={capacity}
          min={1}
          max={maxTravelCapacity}
          aria-label="Capacity"
          onChange={(_, count) => changeCapacity(count as number)}
        />
      </div>
      <p className="k-help">Affects cost and profit calculations</p>
    </>
  );
});

/** Shows no error while the field is empty, as its text would move the rows below while the user types. */
const sellingFeeRules = { max: 100, emptyError: "" };

const SellingFeePercentSetting = observer(() => {
  const settings = the("SettingsProvider");
  const fieldProps = useSavedNumberField(settings.foreignStockSellingFee, sellingFeeRules, (percent) =>
    settings.changeForeignStockSellingFee(percent),
  );
  return (
    <FormRow label="Market selling fee (%)" help="Affects profit calculation">
      <NumberField
        {...fieldProps}
        sx={{ width: 88 }}
        inputAttributes={{ "aria-label": "Market selling fee (%)", "data-unsaved": false }}
      />
    </FormRow>
  );
});
