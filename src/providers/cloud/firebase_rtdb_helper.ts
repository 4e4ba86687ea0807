import { platform } from "../../platform/platform.ts";
import { isMap } from "../../utils/is_map.ts";
import { errorText, log } from "../../utils/log.ts";
import { readAsUser } from "./read_as_user.ts";

const readRealtime = (path: string) => readAsUser(() => platform().cloud.readRealtime(path));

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
    const told = await readRealtime("loot/npcs");
    if (typeof told !== "string") throw new Error("there is no list of NPCs");
    return told.replace(/\s/g, "").split(",").filter(Boolean);
  },

  /** The same with the Unix seconds of each one's release from hospital, and whether players attack them by a schedule. */
  async getLoot() {
    const [npcs, hospital, isActive] = await Promise.all([
      FirebaseRtdbHelper.getLootNpcs(),
      readRealtime("loot/hospital"),
      readRealtime("loot/lootRangersActive"),
    ]);
    if (typeof hospital !== "object" || hospital === null) throw new Error("there are no hospital times");
    const times = Object.entries(hospital).filter((entry): entry is [string, number] => Number.isInteger(entry[1]));
    return { npcs, releases: new Map(times), isScheduleActive: isActive === true };
  },
};
