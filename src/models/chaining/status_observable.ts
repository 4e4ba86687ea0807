import type { BarsStatusCooldownsModel } from "./bars_status_cooldowns_model.ts";

/** The status that the user's status bubble shows. */
export type PlayerStatusColor = "ok" | "hospital" | "jail" | "travel";

/** What the chain watcher publishes after each update of the user's status. */
export interface StatusObservable {
  statusColor: PlayerStatusColor;
  barsAndStatusModel: BarsStatusCooldownsModel | null;
}
