import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { inTime } from "../../utils/in_time.ts";
import { isMap } from "../../utils/is_map.ts";
import { errorText, log } from "../../utils/log.ts";

/** Whoever is only waiting for their alerts can read by then. */
const longestWaitMs = 15_000;

/** Only whom the cloud knows gets an answer. */
async function readAsUser(path: string): Promise<unknown> {
  const { cloud } = platform();
  try {
    return await cloud.readRealtime(path);
  } catch (error) {
    if (!isFailure(error, "refused")) throw error;
    await inTime(the("AuthRecovery").userReady(), longestWaitMs, error as Error).catch(() => undefined);
    return await cloud.readRealtime(path);
  }
}

/** What all players read from the realtime database. */
export const FirebaseRtdbHelper = {
  /** The latest restocks abroad, by country. Null: there are none, or no answer came within 4 s. */
  async getZendraKuvoStocksData(): Promise<Record<string, unknown> | null> {
    try {
      const told = await platform().cloud.readRealtime("stocks/restocks");
      if (!isMap(told)) return null;
      return Object.fromEntries(Object.entries(told).filter(([, value]) => value !== null));
    } catch (error) {
      log(`Error fetching Zendra Kuvo stocks data: ${errorText(error)}`);
      return null;
    }
  },

  /** The ids of those who can be attacked for loot, in the server's order. Rejects when there is no list. */
  async getLootNpcs(): Promise<string[]> {
    const told = await readAsUser("loot/npcs");
    if (typeof told !== "string") throw new Error("there is no list of NPCs");
    return told.replace(/\s/g, "").split(",").filter(Boolean);
  },

  /** The same with the Unix seconds of each one's release from hospital, and whether players attack them by a schedule. */
  async getLoot() {
    const [npcs, hospital, isActive] = await Promise.all([
      FirebaseRtdbHelper.getLootNpcs(),
      readAsUser("loot/hospital"),
      readAsUser("loot/lootRangersActive"),
    ]);
    if (typeof hospital !== "object" || hospital === null) throw new Error("there are no hospital times");
    const times = Object.entries(hospital).filter((entry): entry is [string, number] => Number.isInteger(entry[1]));
    return { npcs, releases: new Map(times), isScheduleActive: isActive === true };
  },
};
