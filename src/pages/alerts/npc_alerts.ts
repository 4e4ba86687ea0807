import { permanentNpcNames } from "../../config/npc_names.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { FirebaseRtdbHelper } from "../../providers/cloud/firebase_rtdb_helper.ts";
import { errorText, log } from "../../utils/log.ts";

export interface NpcAlertModel {
  id: string;
  name: string;
}

/**
 * Returns the NPCs for which the alert server sends loot alerts, in the server's order. Empty if the server is
 * unavailable or the game knows none of them.
 */
export async function fetchNpcsSupportedByAlerts(): Promise<NpcAlertModel[]> {
  const npcs: NpcAlertModel[] = [];
  try {
    for (const id of await FirebaseRtdbHelper.getLootNpcIds()) {
      const knownName = permanentNpcNames[id];
      if (knownName) npcs.push({ id, name: knownName });
      else {
        const npc = await ApiCallsV1.getTarget(id);
        if (!(npc instanceof ApiError) && npc.name) npcs.push({ id, name: npc.name });
      }
    }
  } catch (error) {
    log(`NPCs: ${errorText(error)}`);
  }
  return npcs;
}
