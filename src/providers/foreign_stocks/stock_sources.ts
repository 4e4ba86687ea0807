import { CountryHelper, countriesAndHomeCity } from "../../models/travel/country_name.ts";
import { foreignStockInModelFromJson, type ReportedStock } from "../../models/travel/foreign_stock_in.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { hasServiceAddress, requestService } from "../../services/outside_service.ts";
import { errorText, log } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { FirebaseRtdbHelper } from "../cloud/firebase_rtdb_helper.ts";

/** Websites where players share what the foreign shops have in stock. */
type StockWebsiteId = "ovik" | "prometheus";
export const stockWebsiteNames: Record<StockWebsiteId, string> = { ovik: "OVIK", prometheus: "Prometheus" };
const stockApiPaths: Record<StockWebsiteId, string> = {
  ovik: "/api/v1/travel/export/",
  prometheus: "/api/travel",
};

export interface ForeignStockData {
  source: StockWebsiteId | "cloud";
  /** Time of the data in epoch seconds. */
  timestamp: number;
  /** One entry for each item in each country. */
  stockListOfAllCountries: readonly ReportedStock[];
}

const getConfiguredStockWebsites = () => (["ovik", "prometheus"] as const).filter(hasServiceAddress);
/** Whether the configuration names any of these websites. If not, a retry is pointless. */
export const hasConfiguredStockWebsites = () => getConfiguredStockWebsites().length > 0;
/** Whether foreign stocks can be known. Otherwise, the app doesn't offer their page. */
export const hasForeignStockSource = () => hasConfiguredStockWebsites() || platform().config.hasCloudDatabase;

const maxResponseMs = 8000;
const replaceableToastSubject = "stock sources";
/** Closes the last message about unavailable sources. */
let closeLastToast: () => void = () => undefined;

/**
 * Fetches the foreign stocks from the websites in the user's order, or otherwise from the app's cloud. Returns null
 * after telling the user that no source responded. Once `cancelled` is aborted, no further source is asked and no
 * message shown. With `isRetry`, the message isn't shown again. `show` shows a toast and returns a function that closes
 * it.
 */
export async function fetchForeignStocksWithOutageToasts(
  preferredProvider: string,
  cancelled?: AbortSignal,
  isRetry = false,
  show = showToast,
): Promise<ForeignStockData | null> {
  const showSourceUnavailableToast = (toast: ToastRequest) => {
    closeLastToast = show({ ...toast, color: toastPalette.orange, subject: replaceableToastSubject });
  };
  const sites = preferredProvider === "ovik" ? getConfiguredStockWebsites() : getConfiguredStockWebsites().reverse();
  for (const provider of sites) {
    const data = await fetchFromSite(provider);
    if (cancelled?.aborted) return null;
    if (!data) continue;
    const [preferredSite] = sites;
    closeLastToast();
    if (provider !== preferredSite) {
      showSourceUnavailableToast({
        text: `${preferredSite!.toUpperCase()} API temporarily unavailable, using ${provider.toUpperCase()} API`,
      });
    }
    return data;
  }
  const cloudData = platform().config.hasCloudDatabase ? await fetchFromCloud() : null;
  if (cancelled?.aborted) return null;
  if (cloudData) {
    showSourceUnavailableToast({
      title: "SHOWING CACHED DATA\n",
      text: `Main providers could not be reached. Showing cached data from Zendra Kuvo Database.

⚠ Stock quantities may be outdated
⚠ Restock information (charts, flight suggestions) may be incorrect

Please refresh to get live data when APIs are available again.`,
      seconds: 15,
    });
  } else if (!isRetry && hasConfiguredStockWebsites()) {
    showSourceUnavailableToast({
      title: "ALL SOURCES UNAVAILABLE\n",
      text: `All data sources (OVIK, Prometheus, and Zendra Kuvo Database) are currently unavailable.

Please try again later.`,
      seconds: 8,
    });
  }
  return cloudData;
}

async function fetchFromSite(source: StockWebsiteId): Promise<ForeignStockData | null> {
  try {
    const { status, text } = await requestService(source, stockApiPaths[source], { timeoutMs: maxResponseMs });
    if (status !== 200) throw new Error(`Replied with status code ${status}`);
    const { stocks, timestamp } = foreignStockInModelFromJson(text);
    const reportedStocks = [...(stocks ?? [])].flatMap(([code, details]) =>
      (details.stocks ?? []).flatMap(({ id, name, quantity, cost }) => {
        const countryCode = code.toLowerCase();
        const country = countriesAndHomeCity.find(([, knownCode]) => knownCode === countryCode)?.[0];
        if (!country || id === null || !name) return [];
        const lastUpdated = details.update ?? timestamp ?? 0;
        return [{ id, name, quantity: quantity ?? 0, cost: cost ?? 1, countryCode, country, lastUpdated }];
      }),
    );
    // Treats a response without any stock as an error, as an error may look like a normal response.
    if (reportedStocks.length === 0) throw new Error("There is no stock in the reply");
    return {
      source,
      timestamp: timestamp ?? getNewestStockUpdateTime(reportedStocks),
      stockListOfAllCountries: reportedStocks,
    };
  } catch (error) {
    logErrorToCrashlytics("Issue fetching Foreign Stocks", error);
    logToUser(`Provider: ${source}, Error: ${errorText(error)}`);
    return null;
  }
}

/** Fetches the copy in the app's cloud. It may be hours old, so each stock keeps its own time. */
async function fetchFromCloud(): Promise<ForeignStockData | null> {
  const response = (await FirebaseRtdbHelper.getZendraKuvoStocksData()) ?? {};
  const stocks = Object.values(response).flatMap((entry) => {
    const { country: countryName, name, quantity, id, cost, lastUpdated } = Object(entry) as Record<string, unknown>;
    const country = CountryHelper.fromName(String(countryName));
    const countryCode = CountryHelper.getCodeFromName(String(countryName));
    if (!countryCode || typeof name !== "string" || name === "" || name === "Unknown Item") return [];
    if (!isSafeInteger(id) || !isSafeInteger(cost) || !isSafeInteger(lastUpdated)) return [];
    return [{ id, name, quantity: isSafeInteger(quantity) ? quantity : 0, cost, countryCode, country, lastUpdated }];
  });
  log(`${stocks.length} foreign stocks from the cloud`);
  return stocks.length > 0
    ? { source: "cloud", timestamp: getNewestStockUpdateTime(stocks), stockListOfAllCountries: stocks }
    : null;
}

const isSafeInteger = (value: unknown): value is number => Number.isSafeInteger(value);
const getNewestStockUpdateTime = (stocks: readonly ReportedStock[]) =>
  Math.max(...stocks.map(({ lastUpdated }) => lastUpdated));
