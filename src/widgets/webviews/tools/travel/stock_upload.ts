import { reaction } from "mobx";
import { the } from "../../../../config/registry.ts";
import { countriesAndHomeCity } from "../../../../models/travel/country_name.ts";
import { logErrorToCrashlytics } from "../../../../platform/crash_reports.ts";
import { platform } from "../../../../platform/platform.ts";
import { hasServiceAddress, requestService } from "../../../../services/outside_service.ts";
import { clock } from "../../../../utils/clock.ts";
import { writeJson } from "../../../../utils/exact_json.ts";
import { errorText, log } from "../../../../utils/log.ts";
import { logToUser } from "../../../../utils/log_to_user.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";

/** The items in a foreign country's shops, read from the game's page. */
export interface ForeignCountryStock {
  /** The first three letters of the country's name, in lower case. */
  countryCode: string;
  items: { id: number; quantity: number; cost: number }[];
}

/**
 * Runs in the game's travel page. Returns the items once for each load, since an open page keeps its quantities when the
 * app reloads, and only in the first minute, since it may have loaded while the app was closed. Returns null otherwise,
 * and `undefined` while the items are still loading.
 */
export function readNewForeignCountryStock(): ForeignCountryStock | null | undefined {
  const page = window as unknown as { __zendrakuvo?: { isForeignStockRead?: boolean } };
  page.__zendrakuvo ??= {};
  if (page.__zendrakuvo.isForeignStockRead || performance.now() > 60_000) return null;
  if (!document.querySelector(".travel-home, .travel-home-header-button")) return null;
  const parseDigits = (text: string | null | undefined) => Number((text ?? "").replace(/\D/g, ""));
  /** Returns the price in a text: 2,010,000 for "$2.01m", 5 for "$5 Buy". */
  const parseCost = (text: string) => {
    const [, digits = "0", unit = ""] = /\$\s*([\d,.]+)(?:\s*([kmb])(?![a-z]))?/i.exec(text) ?? [];
    const unitSize = { k: 1e3, m: 1e6, b: 1e9 }[unit.toLowerCase()] ?? 1;
    return Math.round(Number(digits.replaceAll(",", "")) * unitSize) || 0;
  };
  const shopRows = [...document.querySelectorAll("div[class*='stockTableWrapper'] div[class*='row___']")];
  const items = shopRows.map((row) => {
    const spans = [...row.querySelectorAll("span")];
    const priceElement = spans.findLast(
      (part) => part.textContent.includes("$") && part.getAttribute("aria-hidden") !== "true",
    );
    const stockElement = spans.findLast((part) => /\bstock\b/i.test(part.textContent));
    const imageUrl = row.querySelector("img.zendra-item")?.getAttribute("src") ?? "";
    return {
      id: Number(/\/items\/(\d+)\//.exec(imageUrl)?.[1] ?? 0),
      quantity: parseDigits(stockElement?.parentElement?.textContent),
      cost: parseCost(priceElement?.textContent ?? ""),
    };
  });
  const validItems = items.filter(({ id, cost }) => id > 0 && cost > 0);
  // Waits for the items, which the page adds some time after it has loaded.
  if (validItems.length === 0) return undefined;
  page.__zendrakuvo.isForeignStockRead = true;
  const titleElement =
    document.querySelector("[class*='titleContainer'] h4") ?? document.querySelector(".content-title > h4");
  const countryCode = (titleElement?.textContent ?? "").trim().slice(0, 3).toLowerCase();
  return { countryCode, items: validItems };
}

const minUploadIntervalMs = 3000;
const maxRequestMs = 8000;

/** Returns the sites that collect foreign stocks and currently accept uploads. */
function getRemotelyEnabledUploadSites() {
  const { ovikUploadEnabledRemoteConfig, prometheusUploadEnabledRemoteConfig } = the("SettingsProvider");
  const uploadSites = [
    { name: "Ovik", site: "ovik", path: "/api/v1/travel/import/", isEnabled: ovikUploadEnabledRemoteConfig },
    { name: "Prometheus", site: "prometheus", path: "/api/travel", isEnabled: prometheusUploadEnabledRemoteConfig },
  ] as const;
  return uploadSites.filter(({ site, isEnabled }) => hasServiceAddress(site) && isEnabled);
}

async function uploadToSite(
  { name, site, path }: ReturnType<typeof getRemotelyEnabledUploadSites>[number],
  body: string,
) {
  try {
    const { status, text } = await requestService(site, path, { body, timeoutMs: maxRequestMs });
    const description = `status code ${status}. Response: ${text}`;
    log(`${name} replied with ${description}`);
    if (status !== 200) throw new Error(`Replied with ${description}`);
  } catch (error) {
    const errorMessage = `Error sending Foreign Stocks to ${name}`;
    logErrorToCrashlytics(errorMessage, error);
    logToUser(`${errorMessage}: ${errorText(error)}`);
  }
}

/** Uploads the stocks of foreign shops that the user visits, for everybody who uses the sites that collect them. */
export function stockUploadModule(page: TabPage): PageModule {
  const shopQuery = page.watchPageValueAsObservable({
    gamePages: ["travel"],
    readValue: readNewForeignCountryStock,
    isEnabled: () => getRemotelyEnabledUploadSites().length > 0,
  });
  let lastUploadAt = Number.NEGATIVE_INFINITY;
  const uploadShop = (foreignShop: ForeignCountryStock | null) => {
    if (!foreignShop || clock.getMsSince(lastUploadAt) < minUploadIntervalMs) return;
    // Skips unknown countries, as the page's heading may be something else.
    if (!countriesAndHomeCity.some(([, code]) => code === foreignShop.countryCode)) return;
    lastUploadAt = clock.now();
    const { version, foreignStockUploadAuthor } = platform().config;
    const { countryCode, items } = foreignShop;
    const uploadBody = {
      client: "Zendra Kuvo",
      version,
      author_name: foreignStockUploadAuthor.name,
      author_id: foreignStockUploadAuthor.id,
      country: countryCode,
      items,
    };
    for (const site of getRemotelyEnabledUploadSites())
      unawaited(uploadToSite(site, writeJson(uploadBody)), "foreign stocks");
  };
  return { dispose: reaction(() => shopQuery.value, uploadShop) };
}
