/*
 * Ties the names of the browser's pages to functions that import their modules on demand. Most of
 * these functions do nothing else, but the one for the screen also provides the factory for
 * `WebViewPages`. That factory is therefore registered here only once the screen has been loaded.
 */
import { registerPage } from "../../config/pages.ts";
import { provide } from "../../config/registry.ts";

/** The browser's screen and dialogs. Their code loads when they are first shown. */
export function registerBrowser() {
  registerPage("WebViewStackView", async () => {
    // Both modules load in parallel. If either import fails, the loader rejects before it provides
    // anything.
    const [screen, { TabPages }] = await Promise.all([
      import("./web_view_stack_view.tsx"),
      import("./page/web_view_pages.ts"),
    ]);
    // Tabs get their pages from the screen on.
    provide("WebViewPages", () => new TabPages());
    // Passes on just the screen's module, so this loader resolves to a module like the others.
    return screen;
  });
  // The arrow function delays the import; a bare `import()` here would start loading during
  // registration.
  registerPage("WebviewUrlDialog", () => import("./dialogs/webview_url_dialog.tsx"));
  registerPage("WebviewShortcutsDialog", () => import("./dialogs/webview_shortcuts_dialog.tsx"));
  registerPage("CustomShortcutDialog", () => import("./dialogs/custom_shortcut_dialog.tsx"));
  registerPage("LongPressCard", () => import("./dialogs/long_press_card.tsx"));
  registerPage("BrowserTextLivePanel", () => import("./browser_text_live_panel.tsx"));
  registerPage("HttpAuthenticationDialog", () => import("./dialogs/http_authentication_dialog.tsx"));
  registerPage("PageDialog", () => import("./dialogs/page_dialog.tsx"));
  registerPage("EditTabDialog", () => import("./dialogs/edit_tab_dialog.tsx"));
  registerPage("TabsWipeDialog", () => import("./dialogs/tabs_wipe_dialog.tsx"));
  registerPage("TabsHideReminderDialog", () => import("./dialogs/tabs_hide_reminder_dialog.tsx"));
  registerPage("TabsLockDialog", () => import("./dialogs/tabs_lock_dialog.tsx"));
  registerPage("TabsExcessDialog", () => import("./dialogs/tabs_excess_dialog.tsx"));
  registerPage("FullScreenExplanationDialog", () => import("./dialogs/full_screen_explanation_dialog.tsx"));
  registerPage(
    "FullScreenHeaderDoubleTapWarningDialog",
    () => import("./dialogs/full_screen_header_double_tap_warning_dialog.tsx"),
  );
}
