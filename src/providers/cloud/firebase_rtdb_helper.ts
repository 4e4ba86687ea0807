import { platform } from "../../platform/platform.ts";
import { isNonArrayObject } from "../../utils/is_plain_object.ts";
import { errorText, log } from "../../utils/log.ts";
import { runReadAsCloudUser } from "./read_as_cloud_user.ts";

const readRealtimeValue = (path: string) => runReadAsCloudUser(() => platform().cloud.readRealtimeValue(path));

/** Reads data that is the same for all players from the cloud's realtime database. */
export const FirebaseRtdbHelper = {
  /**
   * Returns what the foreign shops had in stock some time ago: an item's country, name, quantity and price by a key
   * such as "jap-258". Null if there is no such data or the cloud didn't respond.
   */
  async getZendraKuvoStocksData(): Promise<Record<string, unknown> | null> {
    try {
      const restocks = await platform().cloud.readRealtimeValue("stocks/restocks");
      if (!isNonArrayObject(restocks)) return null;
      return Object.fromEntries(Object.entries(restocks).filter(([, value]) => value !== null));
    } catch (error) {
      log(`Error fetching Zendra Kuvo stocks data: ${errorText(error)}`);
      return null;
    }
  },

  /** Returns the ids of the NPCs who can be attacked for loot, in the server's order. Rejects if there is no list. */
  async getLootNpcIds(): Promise<string[]> {
    const npcList = await readRealtimeValue("loot/npcs");
    if (typeof npcList !== "string") throw new Error("there is no list of NPCs");
    return npcList.replace(/\s/g, "").split(",").filter(Boolean);
  },

  /**
   * Returns when each NPC who can be attacked for loot leaves hospital, in epoch seconds by the NPC's id, and whether
   * the Loot Rangers' attack schedule is in use.
   */
  async getNpcReleasesAndLootRangersState() {
    const [npcIds, hospital, isActive] = await Promise.all([
      FirebaseRtdbHelper.getLootNpcIds(),
      readRealtimeValue("loot/hospital"),
      readRealtimeValue("loot/lootRangersActive"),
    ]);
    if (typeof hospital !== "object" || hospital === null) throw new Error("there are no hospital times");
    const releaseTimes = Object.entries(hospital).filter((entry): entry is [string, number] =>
      Number.isInteger(entry[1]),
    );
    return { npcIds, releaseTimeById: new Map(releaseTimes), isScheduleActive: isActive === true };
  },
};
