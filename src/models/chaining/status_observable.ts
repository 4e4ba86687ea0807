import type { BarsStatusCooldownsModel } from "./bars_status_cooldowns_model.ts";

/** The status that the user's status bubble shows. */
export type PlayerStatusColor = "ok" | "hospital" | "jail" | "travel";

/** The user's current status, from which live updates are created. */
export interface StatusObservable {
  statusColor: PlayerStatusColor;
  barsAndStatusModel: BarsStatusCooldownsModel | null;
}
