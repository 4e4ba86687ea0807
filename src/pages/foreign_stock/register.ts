import type { Feature } from "../../config/features.ts";
import type { StockChoices } from "../../providers/foreign_stocks/stock_choices.ts";

declare module "../../config/registry.ts" {
  interface Known {
    ForeignStockChoices: StockChoices;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** With a country it shows only what is sold there. */
    ForeignStockPage: { destinationCountry?: string };
    /** Where the player keeps money, when some is missing for a journey. */
    TravelMoneyDialog: { missing: number; total: number };
  }
  interface DialogResults {
    /** The player has tapped a flag, to fly there. */
    ForeignStockPage: { flagPressed: boolean; shortTap: boolean };
    /** The player went there. */
    TravelMoneyDialog: true;
  }
}

/** What is sold abroad, and whether it pays to fly there. */
export const foreignStocks: Feature = {
  pages: {
    ForeignStockPage: () => import("./foreign_stock_page.tsx"),
    TravelMoneyDialog: () => import("./travel_money_dialog.tsx"),
  },
};
