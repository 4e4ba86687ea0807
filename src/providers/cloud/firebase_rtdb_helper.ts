import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

const isMap = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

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
};
