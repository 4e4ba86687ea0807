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

/** The switches above the roster. Those of one question exclude each other. */
export const QuickFilters = observer(({ page }: { page: WarPageState }) => {
  const war = the("WarController");
  const half = (now: FilterChoice, own: FilterChoice, set: (half: FilterChoice) => void) => ({
    on: now === own,
    change: () => page.filter(() => set(now === own ? 0 : own)),
  });
  const online = (own: FilterChoice) => half(war.onlineFilterStatus, own, war.setOnlineFilter);
  const hurt = (own: FilterChoice) => half(war.okayRedFilterStatus, own, war.setOkayRedFilter);
  const away = (own: FilterChoice) => half(war.travelingFilterStatus, own, war.setTravelingFilterStatus);
  const country = half(war.countryFilterActive ? 1 : 0, 1, (on) => war.setCountryFilterActive(on === 1));
  return (
    <div className="w-filters">
      <span>
        <Switch path={mdiCircle} tone="k-green" label="Only who is online or idle" {...online(1)} />
        <Switch path={mdiMinusCircle} tone="k-red" label="Only who is offline" {...online(2)} />
      </span>
      <span>
        <Switch path={mdiCheckBold} tone="k-green" label="Only who is okay" {...hurt(1)} />
        <Switch path={mdiHospital} tone="k-red" label="Only who is in hospital or jail" {...hurt(2)} />
      </span>
      <span>
        <Switch path={mdiMapMarker} label="Only who is where you are" {...country} />
      </span>
      <span>
        <Switch path={mdiAirplane} label="Only who is abroad or on the way" {...away(1)} />
        <Switch path={mdiAirplaneOff} label="Only who is at home" {...away(2)} />
      </span>
      <span>
        <Switch path={mdiLinkVariant} label="Show the chain" on={war.showChainWidget} change={war.toggleChainWidget} />
      </span>
    </div>
  );
});

interface SwitchProps {
  path: string;
  tone?: string;
  label: string;
  on: boolean;
  change(): void;
}

const Switch = ({ path, tone, label, on, change }: SwitchProps) => (
  <button type="button" className="k-tap" aria-pressed={on} aria-label={label} title={label} onClick={change}>
    <Icon path={path} size={path === mdiCircle || path === mdiMinusCircle ? "s" : undefined} className={tone} />
  </button>
);
