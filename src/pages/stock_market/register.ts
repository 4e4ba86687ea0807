import type { Feature } from "../../config/features.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** The stock market section as a separate page, opened from the alerts page. */
    StockMarketAlertsPage: object;
    /** Sets the prices at which the user gets an alert for this stock. */
    SharePriceDialog: { stock: StockMarketStock };
  }
}

const loadStockMarketPage = () => import("./stock_market_alerts_page.tsx");

/** Stock market: the value of the user's shares, and price alerts. */
export const stockMarketFeature = {
  pages: {
    "section:stockMarket": loadStockMarketPage,
    StockMarketAlertsPage: loadStockMarketPage,
    SharePriceDialog: () => import("./share_price_dialog.tsx"),
  },
} satisfies Feature;
