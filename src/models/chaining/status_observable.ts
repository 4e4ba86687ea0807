import type { BarsStatusCooldownsModel } from "./bars_status_cooldowns_model.ts";

/** The user's status, which the chain watcher's status bubble shows as a colour. */
export type PlayerStatusColor = "ok" | "hospital" | "jail" | "travel";

/** The user's status with the game's response that contained it. Replaced after every response. */
export interface StatusObservable {
  statusColor: PlayerStatusColor;
  barsAndStatusModel: BarsStatusCooldownsModel | null;
}
