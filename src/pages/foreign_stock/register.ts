import type { Feature } from "../../config/features.ts";
import type { ForeignStockChoices } from "../../providers/foreign_stocks/stock_choices.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    ForeignStockChoices: ForeignStockChoices;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Lists stocks abroad; with `destinationCountry`, only those of that country. */
    ForeignStockPage: { destinationCountry?: string };
    /** Links to the user's vaults when they don't have enough cash for a trip. */
    VaultLinksDialog: { missingMoney: number; totalCost: number };
  }
  interface DialogResults {
    /** Result when the user taps a country's flag, which opens the travel agency. */
    ForeignStockPage: { flagPressed: boolean; shortTap: boolean };
    /** Result when the user opens one of the vaults. */
    VaultLinksDialog: true;
  }
}

/** Foreign stocks: items that shops abroad sell, and the profit of a trip to buy them. */
export const foreignStocksFeature = {
  pages: {
    ForeignStockPage: () => import("./foreign_stock_page.tsx"),
    VaultLinksDialog: () => import("./travel_money_dialog.tsx"),
  },
} satisfies Feature;
