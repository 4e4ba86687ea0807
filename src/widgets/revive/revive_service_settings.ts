import type { ReviveServiceId } from "../../services/external/revive_services.ts";

/** The setting that enables each revive service. */
export const enablingSettingByReviveService = {
  nuke: "useNukeRevive",
  uhc: "useUhcRevive",
  wtf: "useWtfRevive",
  midnight: "useMidnightXRevive",
  wolverines: "useWolverinesRevive",
  combat_ready: "useCombatReadyRevive",
} as const satisfies Record<ReviveServiceId, string>;
