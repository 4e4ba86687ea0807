import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { showDialog } from "../../providers/navigation.ts";
import {
  getReviveServiceLabel,
  hasReviveServiceAddress,
  reviveServiceIds,
} from "../../services/external/revive_services.ts";
import { Icon } from "../common/icon.tsx";
import { enablingSettingByReviveService } from "./revive_service_settings.ts";
import { reviveServiceIconsAndTexts } from "./revive_texts.ts";

/**
 * Returns an action for each revive service that the user has enabled. Only for `observer` components. Without a
 * profile, the dialog loads it from the game when the user requests a revive.
 */
export function getEnabledReviveActions(profile: OwnProfileExtended | null) {
  const settings = the("SettingsProvider");
  const enabledServices = reviveServiceIds.filter(
    (name) => settings[enablingSettingByReviveService[name]] && hasReviveServiceAddress(name),
  );
  return enabledServices.map((service) => ({
    icon: reviveServiceIconsAndTexts[service].icon,
    label: `Request a revive (${getReviveServiceLabel(service)})`,
    run: () => showDialog("ReviveDialog", { service, profile }),
  }));
}

/** A button for each enabled revive service, while the user is in hospital. */
export const ReviveButtons = observer(({ profile }: { profile: OwnProfileExtended }) => {
  if (profile.status?.state !== "Hospital") return null;
  return getEnabledReviveActions(profile).map(({ icon, label, run }) => (
    <button
      key={label}
      type="button"
      className="k-tap k-row"
      style={{ minHeight: 44, gap: 12, width: "100%" }}
      onClick={run}
    >
      <Icon path={icon} size="l" color="var(--red)" />
      {label}
    </button>
  ));
});
