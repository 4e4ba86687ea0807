import type { Feature } from "../../config/features.ts";
import { findCreatedInstance, provide, the } from "../../config/registry.ts";
import type { WebPageInAnyBrowser, WebViewPage, WebViewPageFactory } from "../../models/browser/web_view_page.ts";
import { loadSavedSeries, toSavedSeries } from "../../providers/chain/saved_series.ts";
import type { AttackAssistRequest } from "../../providers/cloud/firebase_functions.ts";
import type { TabDetails } from "../../providers/web_view/tab_details.ts";
import { type InitialBrowserViewOptions, WebViewProvider } from "../../providers/web_view/web_view_provider.ts";
import { prefs } from "../../services/prefs.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    WebViewPageFactory: WebViewPageFactory;
    WebViewProvider: WebViewProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** A panel over the browser for changing the text size while the web pages stay visible and usable. */
    BrowserTextLivePanel: object;
    /** Shown when the user starts to report a bug in the game's forum. */
    BugForumWarningDialog: { pageForSupportThread: WebPageInAnyBrowser };
    CustomShortcutDialog: { initialName: string; url: string };
    EditTabDialog: { tab: TabDetails };
    FullScreenExplanationDialog: object;
    /** Asks what to tell the user's faction about their opponent. */
    FactionAssistDialog: { playerId: number };
    FullScreenHeaderDoubleTapWarningDialog: object;
    /** The menu for a link or image after a long press; at least one of them is set. */
    LongPressCard: { page: WebViewPage; link: string | null; image: string | null };
    TabsExcessDialog: object;
    TabsHideReminderDialog: object;
    TabsLockDialog: object;
    TabsWipeDialog: object;
    /**
     * A web page over the app, apart from the browser's tabs. Only its "Close" button closes it, or with
     * `closesOnSuccess` also a document that reports success. It has "Back" and "Forward" buttons unless it has a
     * title; with `closesOnSuccess` always.
     */
    WebPageDialog: { url: string; title?: string; closesOnSuccess?: boolean };
    /** The browser with its tabs. */
    WebViewStackView: InitialBrowserViewOptions;
    /** Lists the user's shortcuts, to open one in the given page, else in the current tab. */
    WebviewShortcutsDialog: { pageToLoadIn?: WebPageInAnyBrowser };
    /** The menu of a web page: its address, shortcuts, search and more. */
    WebviewUrlDialog: { page: WebPageInAnyBrowser };
  }
  interface DialogResults {
    FactionAssistDialog: AttackAssistRequest;
    /** True if the user confirms switching off the double tap. */
    FullScreenHeaderDoubleTapWarningDialog: boolean;
    WebPageDialog: "success";
  }
}

async function loadBrowserAndProvidePageFactory() {
  const [screen, { WebViewFullState }, { pageModuleCreators }] = await Promise.all([
    import("./web_view_stack_view.tsx"),
    import("./page/web_view_full_state.ts"),
    import("./tools/page_modules.ts"),
  ]);
  // Provides the factory of tab pages only here, so that the pages' code is loaded only with the browser.
  provide("WebViewPageFactory", () => ({
    create: (properties, openViewId) => new WebViewFullState(properties, pageModuleCreators, openViewId),
  }));
  return screen;
}

export const browserFeature = {
  pages: {
    BrowserTextLivePanel: () => import("./browser_text_live_panel.tsx"),
    BugForumWarningDialog: () => import("./dialogs/bug_report_warning_dialog.tsx"),
    CustomShortcutDialog: () => import("./dialogs/custom_shortcut_dialog.tsx"),
    EditTabDialog: () => import("./dialogs/edit_tab_dialog.tsx"),
    FactionAssistDialog: () => import("./assist/faction_assist_dialog.tsx"),
    FullScreenExplanationDialog: () => import("./dialogs/full_screen_explanation_dialog.tsx"),
    FullScreenHeaderDoubleTapWarningDialog: () => import("./dialogs/full_screen_header_double_tap_warning_dialog.tsx"),
    LongPressCard: () => import("./dialogs/long_press_card.tsx"),
    TabsExcessDialog: () => import("./dialogs/tabs_excess_dialog.tsx"),
    TabsHideReminderDialog: () => import("./dialogs/tabs_hide_reminder_dialog.tsx"),
    TabsLockDialog: () => import("./dialogs/tabs_lock_dialog.tsx"),
    TabsWipeDialog: () => import("./dialogs/tabs_wipe_dialog.tsx"),
    WebPageDialog: () => import("./dialogs/web_page_dialog.tsx"),
    WebViewStackView: loadBrowserAndProvidePageFactory,
    WebviewShortcutsDialog: () => import("./dialogs/webview_shortcuts_dialog.tsx"),
    WebviewUrlDialog: () => import("./dialogs/webview_url_dialog.tsx"),
  },
  lazyProviderFactories: { WebViewProvider: () => new WebViewProvider() },
  async onAppStarted() {
    const series = await loadSavedSeries();
    if (!series?.previouslyAttackedIds?.length || series.skipUpdateAfterAttacks) return;
    // Refreshes the attacked targets if the app was closed during a series of attacks, as the user may not continue it.
    await prefs.setAttackSeries(toSavedSeries({ ...series, previouslyAttackedIds: [] }));
    if (series.warMembers) await the("WarController").updateSomeMembersAfterAttack(series.previouslyAttackedIds);
    else await the("TargetsProvider").updateTargetsAfterAttacks(series.previouslyAttackedIds);
  },
  onDifferentPlayerSignedIn: () => findCreatedInstance("WebViewProvider")?.cancelChainingBrowser(),
} satisfies Feature;
