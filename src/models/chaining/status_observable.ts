import type { BarsStatusCooldownsModel } from "./bars_status_cooldowns_model.ts";

/** The state that the player's own status bubble shows. */
export type PlayerStatusColor = "ok" | "hospital" | "jail" | "travel";

/** What the chain watcher publishes after every look at the player's status. */
export interface StatusObservable {
  statusColor: PlayerStatusColor;
  barsAndStatusModel: BarsStatusCooldownsModel | null;
}
