import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import {
  hasReviveService,
  type ReviveServiceName,
  reviveServiceLabel,
  reviveServiceNames,
} from "../../services/external/revive_services.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { reviveSwitches } from "./revive_switches.ts";
import { reviveTexts } from "./revive_texts.ts";

/** Without a profile the dialog asks the game for it when the player calls. */
const openReviveDialog = (service: ReviveServiceName, profile: OwnProfileExtended | null) =>
  the("Navigation").ask("ReviveDialog", { service, profile });

/** One row for each service that the player has switched on, while they are in hospital. */
export const ReviveButtons = observer(({ profile }: { profile: OwnProfileExtended }) => {
  if (profile.status?.state !== "Hospital") return null;
  const settings = the("SettingsProvider");
  const offered = reviveServiceNames.filter((name) => settings[reviveSwitches[name]] && hasReviveService(name));
  return offered.map((service) => (
    <button
      key={service}
      type="button"
      className="k-tap k-row"
      style={{ minHeight: 44, gap: 12, width: "100%" }}
      onClick={() => unawaited(openReviveDialog(service, profile), "revive dialog")}
    >
      <Icon path={reviveTexts[service].icon} size="l" color="var(--red)" />
      Request a revive ({reviveServiceLabel(service)})
    </button>
  ));
});
