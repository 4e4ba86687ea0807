import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import {
  hasReviveService,
  type ReviveServiceName,
  reviveServiceLabel,
  reviveServiceNames,
} from "../../services/external/revive_services.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { reviveTexts } from "./revive_texts.ts";

const switches: Record<ReviveServiceName, () => Promise<boolean>> = {
  nuke: prefs.getUseNukeRevive,
  uhc: prefs.getUseUhcRevive,
  wtf: prefs.getUseWtfRevive,
  midnight: prefs.getUseMidnightXRevive,
  wolverines: prefs.getUseWolverinesRevive,
  combat_ready: prefs.getUseCombatReadyRevive,
};

async function offeredServices(): Promise<ReviveServiceName[]> {
  const on = await Promise.all(reviveServiceNames.map((name) => switches[name]()));
  return reviveServiceNames.filter((name, place) => on[place] && hasReviveService(name));
}

/** Without a profile the dialog asks the game for it when the player calls. */
export const openReviveDialog = (service: ReviveServiceName, profile: OwnProfileExtended | null) =>
  the("Navigation").ask("ReviveDialog", { service, profile });

/** One row for each service that the player has switched on, while they are in hospital. */
export function ReviveButtons({ profile }: { profile: OwnProfileExtended }) {
  const [offered, setOffered] = useState<ReviveServiceName[]>([]);
  const inHospital = profile.status?.state === "Hospital";
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new reading looks at the switches again
  useEffect(() => {
    if (!inHospital) return;
    let current = true;
    unawaited(async () => {
      const services = await offeredServices();
      if (current) setOffered(services);
    }, "revive services");
    return () => {
      current = false;
    };
  }, [inHospital, profile]);
  if (!inHospital) return null;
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
}
