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
import type { FilterChoice } from "../../providers/war/war_filters.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import type { WarPageState } from "./war_page_state.ts";

/** Filter switches above the war roster. The two switches in a group exclude each other. */
export const QuickFilters = observer(({ page }: { page: WarPageState }) => {
  const war = the("WarController");
  const createToggle = (
    currentValue: FilterChoice,
    toggleValue: FilterChoice,
    setFilter: (value: FilterChoice) => void,
  ) => ({
    on: currentValue === toggleValue,
    change: () => page.applyFilter(() => setFilter(currentValue === toggleValue ? 0 : toggleValue)),
  });
  const createOnlineToggle = (toggleValue: FilterChoice) =>
    createToggle(war.onlineFilterStatus, toggleValue, war.setOnlineFilter);
  const createStateToggle = (toggleValue: FilterChoice) =>
    createToggle(war.okayRedFilterStatus, toggleValue, war.setOkayRedFilter);
  const createTravelToggle = (toggleValue: FilterChoice) =>
    createToggle(war.travelingFilterStatus, toggleValue, war.setTravelingFilterStatus);
  const countryToggle = createToggle(war.countryFilterActive ? 1 : 0, 1, (on) => war.setCountryFilterActive(on === 1));
  return (
    <div className="w-filters">
      <span>
        <FilterSwitch path={mdiCircle} tone="k-green" label="Only who is online or idle" {...createOnlineToggle(1)} />
        <FilterSwitch path={mdiMinusCircle} tone="k-red" label="Only who is offline" {...createOnlineToggle(2)} />
      </span>
      <span>
        <FilterSwitch path={mdiCheckBold} tone="k-green" label="Only who is okay" {...createStateToggle(1)} />
        <FilterSwitch
          path={mdiHospital}
          tone="k-red"
          label="Only who is in hospital or jail"
          {...createStateToggle(2)}
        />
      </span>
      <span>
        <FilterSwitch path={mdiMapMarker} label="Only who is where you are" {...countryToggle} />
      </span>
      <span>
        <FilterSwitch path={mdiAirplane} label="Only who is abroad or on the way" {...createTravelToggle(1)} />
        <FilterSwitch path={mdiAirplaneOff} label="Only who is at home" {...createTravelToggle(2)} />
      </span>
      <span>
        <FilterSwitch
          path={mdiLinkVariant}
          label="Show the chain"
          on={war.showChainWidget}
          change={war.toggleChainWidget}
        />
      </span>
    </div>
  );
});

interface FilterSwitchProps {
  path: string;
  tone?: string;
  label: string;
  on: boolean;
  change(): void;
}

const FilterSwitch = ({ path, tone, label, on, change }: FilterSwitchProps) => (
  <button type="button" className="k-tap" aria-pressed={on} aria-label={label} title={label} onClick={change}>
    <Icon path={path} size={path === mdiCircle || path === mdiMinusCircle ? "s" : undefined} className={tone} />
  </button>
);
