import { CountryHelper, countries } from "../../models/travel/country_name.ts";
import { foreignStockInModelFromJson, type SeenStock } from "../../models/travel/foreign_stock_in.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { askSite, isConfigured } from "../../services/outside_site.ts";
import { errorText, log } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { FirebaseRtdbHelper } from "../cloud/firebase_rtdb_helper.ts";

/** Sites to which players tell what they see in the shops abroad. */
type StockProvider = "ovik" | "prometheus";
export const providerNames: Record<StockProvider, string> = { ovik: "OVIK", prometheus: "Prometheus" };
const paths: Record<StockProvider, string> = {
  ovik: "/api/v1/travel/export/",
  prometheus: "/api/travel",
};

export interface StockData {
  source: StockProvider | "cloud";
  /** Seconds since the epoch. */
  timestamp: number;
  stocks: readonly SeenStock[];
}

const sitesThere = () => (["ovik", "prometheus"] as const).filter(isConfigured);
/** False: the configuration names none of the sites, so that a later try finds none either. */
export const hasStockSites = () => sitesThere().length > 0;

const limitMs = 8000;
const about = "stock sources";
/** Takes back what was said of sources that didn't answer. */
let endNotice: () => void = () => undefined;
const tell = (notice: ToastRequest) => {
  endNotice = showToast({ ...notice, color: toastColors.orange, about });
};

/**
 * The sites in the player's order, then the app's own copy. Null: none of them tells; the player knows by then. Once they
 * have `left`, nobody else is asked, and they hear nothing of it. `isRetry`: they know already that nobody told.
 */
export async function fetchStocks(preferred: string, left?: AbortSignal, isRetry = false): Promise<StockData | null> {
  const there = preferred === "ovik" ? sitesThere() : sitesThere().reverse();
  for (const provider of there) {
    const data = await askProvider(provider);
    if (left?.aborted) return null;
    if (!data) continue;
    const [first] = there;
    endNotice();
    if (provider !== first) {
      tell({ text: `${first!.toUpperCase()} API temporarily unavailable, using ${provider.toUpperCase()} API` });
    }
    return data;
  }
  const copy = await askCloud();
  if (left?.aborted) return null;
  if (copy) {
    tell({
      title: "SHOWING CACHED DATA\n",
      text: `Main providers could not be reached. Showing cached data from Zendra Kuvo Database.

⚠ Stock quantities may be outdated
⚠ Restock information (charts, flight suggestions) may be incorrect

Please refresh to get live data when APIs are available again.`,
      seconds: 15,
    });
  } else if (!isRetry && hasStockSites()) {
    tell({
      title: "ALL SOURCES UNAVAILABLE\n",
      text: `All data sources (OVIK, Prometheus, and Zendra Kuvo Database) are currently unavailable.

Please try again later.`,
      seconds: 8,
    });
  }
  return copy;
}

async function askProvider(source: StockProvider): Promise<StockData | null> {
  try {
    const { status, text } = await askSite(source, paths[source], { totalMs: limitMs });
    if (status !== 200) throw new Error(`Replied with status code ${status}`);
    const { stocks, timestamp } = foreignStockInModelFromJson(text);
    const seen = [...(stocks ?? [])].flatMap(([code, details]) =>
      (details.stocks ?? []).flatMap(({ id, name, quantity, cost }) => {
        const countryCode = code.toLowerCase();
        const country = countries.find(([, known]) => known === countryCode)?.[0];
        if (!country || id === null || !name) return [];
        const lastUpdated = details.update ?? timestamp ?? 0;
        return [{ id, name, quantity: quantity ?? 0, cost: cost ?? 1, countryCode, country, lastUpdated }];
      }),
    );
    // A refusal may come as an answer.
    if (seen.length === 0) throw new Error("There is no stock in the reply");
    return { source, timestamp: timestamp ?? newest(seen), stocks: seen };
  } catch (error) {
    logErrorToCrashlytics("Issue fetching Foreign Stocks", error);
    logToUser(`Provider: ${source}, Error: ${errorText(error)}`);
    return null;
  }
}

/** It may be hours old, so each stock keeps its own age. */
async function askCloud(): Promise<StockData | null> {
  const told = (await FirebaseRtdbHelper.getZendraKuvoStocksData()) ?? {};
  const stocks = Object.values(told).flatMap((entry) => {
    const { country: place, name, quantity, id, cost, lastUpdated } = Object(entry) as Record<string, unknown>;
    const country = CountryHelper.fromName(String(place));
    const countryCode = CountryHelper.getCodeFromName(String(place));
    if (!countryCode || typeof name !== "string" || name === "" || name === "Unknown Item") return [];
    if (!isWhole(id) || !isWhole(cost) || !isWhole(lastUpdated)) return [];
    return [{ id, name, quantity: isWhole(quantity) ? quantity : 0, cost, countryCode, country, lastUpdated }];
  });
  log(`${stocks.length} foreign stocks from the cloud`);
  return stocks.length > 0 ? { source: "cloud", timestamp: newest(stocks), stocks } : null;
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);
const newest = (stocks: readonly SeenStock[]) => Math.max(...stocks.map(({ lastUpdated }) => lastUpdated));
