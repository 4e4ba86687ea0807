import {
  mdiAirplane,
  mdiAirplaneOff,
  mdiCheckBold,
  mdiCircle,
  mdiHospital,
  mdiLinkVariant,
  mdiMapMarker,
  mdiMinusCircle,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { TwoOptionFilterState } from "../../providers/war/war_filters.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import type { WarPageState } from "./war_page_state.ts";

/**
 * Filter switches above the war roster, and a switch that shows the chain. The two filters of a pair exclude each
 * other.
 */
export const QuickFilters = observer(({ state }: { state: WarPageState }) => {
  const warController = the("WarController");
  const createToggle = (
    currentValue: TwoOptionFilterState,
    toggleValue: TwoOptionFilterState,
    setFilter: (value: TwoOptionFilterState) => void,
  ) => ({
    on: currentValue === toggleValue,
    onToggle: () => state.changeFilterAndRefresh(() => setFilter(currentValue === toggleValue ? 0 : toggleValue)),
  });
  const createOnlineToggle = (toggleValue: TwoOptionFilterState) =>
    createToggle(warController.onlineFilterStatus, toggleValue, warController.setOnlineFilter);
  const createStateToggle = (toggleValue: TwoOptionFilterState) =>
    createToggle(warController.okayRedFilterStatus, toggleValue, warController.setOkayRedFilter);
  const createTravelToggle = (toggleValue: TwoOptionFilterState) =>
    createToggle(warController.travelingFilterStatus, toggleValue, warController.setTravelingFilterStatus);
  const countryToggle = createToggle(warController.countryFilterActive ? 1 : 0, 1, (on) =>
    warController.setCountryFilterActive(on === 1),
  );
  return (
    <div className="w-filters">
      <span>
        <FilterSwitch
          iconPathData={mdiCircle}
          colorClass="k-green"
          label="Only who is online or idle"
          {...createOnlineToggle(1)}
        />
        <FilterSwitch
          iconPathData={mdiMinusCircle}
          colorClass="k-red"
          label="Only who is offline"
          {...createOnlineToggle(2)}
        />
      </span>
      <span>
        <FilterSwitch
          iconPathData={mdiCheckBold}
          colorClass="k-green"
          label="Only who is okay"
          {...createStateToggle(1)}
        />
        <FilterSwitch
          iconPathData={mdiHospital}
          colorClass="k-red"
          label="Only who is in hospital or jail"
          {...createStateToggle(2)}
        />
      </span>
      <span>
        <FilterSwitch iconPathData={mdiMapMarker} label="Only who is where you are" {...countryToggle} />
      </span>
      <span>
        <FilterSwitch iconPathData={mdiAirplane} label="Only who is abroad or on the way" {...createTravelToggle(1)} />
        <FilterSwitch iconPathData={mdiAirplaneOff} label="Only who is at home" {...createTravelToggle(2)} />
      </span>
      <span>
        <FilterSwitch
          iconPathData={mdiLinkVariant}
          label="Show the chain"
          on={warController.showChainWidget}
          onToggle={warController.toggleChainWidget}
        />
      </span>
    </div>
  );
});

interface FilterSwitchProps {
  iconPathData: string;
  colorClass?: string;
  label: string;
  on: boolean;
  onToggle(): void;
}

const FilterSwitch = ({ iconPathData, colorClass, label, on, onToggle }: FilterSwitchProps) => (
  <button type="button" className="k-tap" aria-pressed={on} aria-label={label} title={label} onClick={onToggle}>
    <Icon
      path={iconPathData}
      size={iconPathData === mdiCircle || iconPathData === mdiMinusCircle ? "s" : undefined}
      className={colorClass}
    />
  </button>
);
