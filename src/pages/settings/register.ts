import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    AlternativeKeysPage: object;
    /** Log of recent failed API requests. */
    ApiErrorDialog: object;
    /** Explains how to make the device open the game's links in an external browser. */
    AppLinksBrowserDialog: object;
    BrowserInfoDialog: object;
    DrawerSectionsPage: object;
    RevivingServicesDialog: object;
  }
}

export const settingsFeature = {
  pages: {
    "section:settings": () => import("./settings_page.tsx"),
    AlternativeKeysPage: () => import("./alternative_keys_page.tsx"),
    ApiErrorDialog: () => import("./api_error_dialog.tsx"),
    AppLinksBrowserDialog: () => import("./app_links_browser_dialog.tsx"),
    BrowserInfoDialog: () => import("./browser_info_dialog.tsx"),
    DrawerSectionsPage: () => import("./drawer_sections_page.tsx"),
    RevivingServicesDialog: () => import("../../widgets/revive/reviving_services_dialog.tsx"),
  },
} satisfies Feature;
