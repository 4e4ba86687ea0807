import { the } from "../../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../../models/chaining/bars_status_cooldowns_model.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";

/** How the player stands now. Null: the game doesn't tell, or meanwhile it is another player. */
export async function ownStatus(): Promise<BarsStatusCooldownsModel | null> {
  const { apiKey } = the("UserController");
  const status = apiKey === "" ? null : await ApiCallsV1.getBarsAndPlayerStatus();
  return status instanceof ApiError || apiKey !== the("UserController").apiKey ? null : status;
}
