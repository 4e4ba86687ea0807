import type { Feature } from "../../config/features.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Over the alerts page; the drawer has it as a section. */
    StockMarketAlertsPage: object;
    /** At which prices the player is told of this stock. */
    SharePriceDialog: { stock: StockMarketStock };
  }
}

const page = () => import("./stock_market_alerts_page.tsx");

/** What the player's shares are worth, and alerts for the prices that they wait for. */
export const stockMarket: Feature = {
  pages: {
    "section:stockMarket": page,
    StockMarketAlertsPage: page,
    SharePriceDialog: () => import("./share_price_dialog.tsx"),
  },
};
