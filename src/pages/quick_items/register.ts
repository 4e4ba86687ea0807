import type { Feature } from "../../config/features.ts";
import type { QuickItemOwner } from "../../providers/quick_items/quick_item_lists.ts";
import type { QuickItemsProvider } from "../../providers/quick_items/quick_items_provider.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    QuickItemsProvider: QuickItemsProvider;
    QuickItemsProviderFaction: QuickItemsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    QuickItemsOptions: { owner: QuickItemOwner };
  }
}

/** Quick items: buttons above the game's items page and faction armoury that use an item with one tap. */
export const quickItemsFeature = {
  pages: { QuickItemsOptions: () => import("./quick_items_options.tsx") },
} satisfies Feature;
