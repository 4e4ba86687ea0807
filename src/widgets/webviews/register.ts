import type { Feature } from "../../config/features.ts";
import { findCreated, provide, the } from "../../config/registry.ts";
import type { BrowsedPage, WebViewPage, WebViewPages } from "../../models/browser/web_view_page.ts";
import type { AttackAssist } from "../../providers/cloud/firebase_functions.ts";
import type { TabDetails } from "../../providers/web_view/tab_details.ts";
import { type BrowserViewOptions, WebViewProvider } from "../../providers/web_view/web_view_provider.ts";
import { savedSeries } from "./chaining/saved_series.ts";

declare module "../../config/registry.ts" {
  interface Known {
    WebViewPages: WebViewPages;
    WebViewProvider: WebViewProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Lies over the browser, which stays in use, until the player closes it. */
    BrowserTextLivePanel: object;
    /** The player is about to report a fault to the game. */
    BugReportWarningDialog: { page: BrowsedPage };
    CustomShortcutDialog: { name: string; url: string };
    EditTabDialog: { tab: TabDetails };
    FullScreenExplanationDialog: object;
    /** What to tell the faction of the player's opponent. */
    FactionAssistDialog: { playerId: number };
    FullScreenHeaderDoubleTapWarningDialog: object;
    HttpAuthenticationDialog: { host: string; realm: string };
    /** What a finger rested on in a page: a link, an image or both. */
    LongPressCard: { page: WebViewPage; link: string | null; image: string | null };
    /** An alert, question or prompt of a page. */
    PageDialog: {
      kind: "alert" | "confirm" | "prompt" | "beforeunload";
      text: string;
      initial: string;
      /** Whose page it is; empty: nobody knows. */
      host: string;
    };
    TabsExcessDialog: object;
    TabsHideReminderDialog: object;
    TabsLockDialog: object;
    TabsWipeDialog: object;
    /**
     * One page of the web over the app, apart from the browser's tabs: with a title, or with buttons to go back and
     * forward in it. Only its own "Close" ends it. `untilSuccess`: the page's word of success does, too, and is what it
     * closes with; whoever strays from such a page finds the way back by the buttons.
     */
    WebPageDialog: { url: string; title?: string; untilSuccess?: boolean };
    /** The browser's whole screen. */
    WebViewStackView: BrowserViewOptions;
    /** The player's shortcuts, to open in the given page or else in the current tab. */
    WebviewShortcutsDialog: { page?: BrowsedPage };
    /** Address, search and more for a page. */
    WebviewUrlDialog: { page: BrowsedPage };
  }
  interface DialogResults {
    FactionAssistDialog: AttackAssist;
    /** True: switch it off. */
    FullScreenHeaderDoubleTapWarningDialog: boolean;
    HttpAuthenticationDialog: { user: string; password: string };
    PageDialog: { accept: boolean; text?: string };
    WebPageDialog: "success";
  }
}

async function browserScreen() {
  const [screen, { TabPages }] = await Promise.all([
    import("./web_view_stack_view.tsx"),
    import("./page/web_view_pages.ts"),
  ]);
  // Tabs get their pages from the screen on.
  provide("WebViewPages", () => new TabPages());
  return screen;
}

export const browser: Feature = {
  pages: {
    BrowserTextLivePanel: () => import("./browser_text_live_panel.tsx"),
    BugReportWarningDialog: () => import("./dialogs/bug_report_warning_dialog.tsx"),
    CustomShortcutDialog: () => import("./dialogs/custom_shortcut_dialog.tsx"),
    EditTabDialog: () => import("./dialogs/edit_tab_dialog.tsx"),
    FactionAssistDialog: () => import("./assist/faction_assist_dialog.tsx"),
    FullScreenExplanationDialog: () => import("./dialogs/full_screen_explanation_dialog.tsx"),
    FullScreenHeaderDoubleTapWarningDialog: () => import("./dialogs/full_screen_header_double_tap_warning_dialog.tsx"),
    HttpAuthenticationDialog: () => import("./dialogs/http_authentication_dialog.tsx"),
    LongPressCard: () => import("./dialogs/long_press_card.tsx"),
    PageDialog: () => import("./dialogs/page_dialog.tsx"),
    TabsExcessDialog: () => import("./dialogs/tabs_excess_dialog.tsx"),
    TabsHideReminderDialog: () => import("./dialogs/tabs_hide_reminder_dialog.tsx"),
    TabsLockDialog: () => import("./dialogs/tabs_lock_dialog.tsx"),
    TabsWipeDialog: () => import("./dialogs/tabs_wipe_dialog.tsx"),
    WebPageDialog: () => import("./dialogs/web_page_dialog.tsx"),
    WebViewStackView: browserScreen,
    WebviewShortcutsDialog: () => import("./dialogs/webview_shortcuts_dialog.tsx"),
    WebviewUrlDialog: () => import("./dialogs/webview_url_dialog.tsx"),
  },
  tools: [
    "chatHighlight",
    "cityShopsMax",
    "foreignShops",
    "gymWarnings",
    "travelAnimation",
    "travelHome",
    "travelWarnings",
  ],
  providers: { WebViewProvider: () => new WebViewProvider() },
  async onStarted() {
    const series = savedSeries.get();
    if (!series?.previouslyAttackedIds?.length || series.skipUpdateAfterAttacks) return;
    // The page ended in the midst of the series, and the player may not go on with it: nobody else would tell the lists.
    savedSeries.set({ ...series, previouslyAttackedIds: [] });
    if (series.warMembers) await the("WarController").updateSomeMembersAfterAttack(series.previouslyAttackedIds);
    else await the("TargetsProvider").updateTargetsAfterAttacks(series.previouslyAttackedIds);
  },
  onPlayerChanged() {
    // Nobody else goes on with their series of attacks.
    savedSeries.set(null);
    findCreated("WebViewProvider")?.cancelChainingBrowser();
  },
};
