/*
 * Connects the trade and vault tools to the app's registry and page list. The `declare module`
 * blocks add only types: the shared vault provider and the parameters that each page needs. The
 * feature object maps the same page names to dynamic imports, so a page's code is loaded when its
 * function is called.
 */
import type { Feature } from "../../../config/features.ts";
import type { OpenTrade } from "../../../providers/trades/open_trade.ts";
import type { VaultProvider } from "../../../providers/vault/vault_provider.ts";
import type { VaultTracker } from "./vault/vault_tracker.ts";

declare module "../../../config/registry.ts" {
  interface SharedInstances {
    VaultProvider: VaultProvider;
  }
}

declare module "../../../config/pages.ts" {
  interface Pages {
    TradesOptions: object;
    EditSavedReceiptPricesDialog: { trade: OpenTrade };
    VaultOptionsPage: { vault: VaultTracker };
    VaultConfigurationPage: { vault: VaultTracker };
  }
}

/** Registers the options pages and dialogs of the trade calculator and the shared vault. */
export const tradeAndVaultFeature = {
  pages: {
    TradesOptions: () => import("./trades/trades_options.tsx"),
    EditSavedReceiptPricesDialog: () => import("./trades/trade_receipt_dialog.tsx"),
    VaultOptionsPage: () => import("./vault/vault_options_page.tsx"),
    VaultConfigurationPage: () => import("./vault/vault_configuration_page.tsx"),
  },
} satisfies Feature;
