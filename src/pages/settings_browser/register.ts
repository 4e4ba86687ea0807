import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** With a row's id it leads there and lights it up. */
    SettingsBrowserPage: { highlight?: string };
    ChatHighlightAddWordsDialog: object;
    FriendlyFactionsPage: object;
    LockedTabsNavigationExceptionsPage: object;
  }
}

export const settingsBrowser: Feature = {
  pages: {
    SettingsBrowserPage: () => import("./settings_browser_page.tsx"),
    ChatHighlightAddWordsDialog: () => import("./chat_highlight_add_words_dialog.tsx"),
    FriendlyFactionsPage: () => import("./friendly_factions_page.tsx"),
    LockedTabsNavigationExceptionsPage: () => import("./locked_tabs_navigation_exceptions_page.tsx"),
  },
};
