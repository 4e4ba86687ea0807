import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Browser settings. `highlight`: id of a row to scroll to and highlight. */
    SettingsBrowserPage: { highlight?: string };
    ChatHighlightAddWordsDialog: object;
    FriendlyFactionsPage: object;
    LockedTabsNavigationExceptionsPage: object;
  }
}

/** Settings pages and dialogs of the in-app browser. */
export const settingsBrowserFeature = {
  pages: {
    SettingsBrowserPage: () => import("./settings_browser_page.tsx"),
    ChatHighlightAddWordsDialog: () => import("./chat_highlight_add_words_dialog.tsx"),
    FriendlyFactionsPage: () => import("./friendly_factions_page.tsx"),
    LockedTabsNavigationExceptionsPage: () => import("./locked_tabs_navigation_exceptions_page.tsx"),
  },
} satisfies Feature;
