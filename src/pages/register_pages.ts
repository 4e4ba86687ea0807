/*
 * Connects page and dialog names to functions that import their modules, so that callers can open
 * a page by name without importing it. Registering runs no import: the module is requested when
 * the loader function is called. Pages are expected as a module's default export, and modules
 * without one are adapted here.
 */
import { registerPage } from "../config/pages.ts";
import { registerBrowser } from "../widgets/webviews/register_browser.ts";

/** Every page and dialog that others open by name. Each loads its own file when it is first shown. */
export function registerPages() {
  registerBrowser();
  // The name is the key that openers use, so renaming one here means changing its callers too. The
  // import has to stay inside the arrow function; a static import would load the page together
  // with this module.
  registerPage("section:profile", () => import("./profile/profile_page.tsx"));
  registerPage("section:settings", () => import("./settings/settings_page.tsx"));
  registerPage("section:about", () => import("./about_page.tsx"));
  registerPage("section:tips", () => import("./tips_page.tsx"));
  registerPage("AlternativeKeysPage", () => import("./settings/alternative_keys_page.tsx"));
  registerPage("DrawerSectionsPage", () => import("./settings/drawer_sections_page.tsx"));
  registerPage("ShortcutsPage", () => import("./shortcuts/shortcuts_page.tsx"));
  registerPage("ProfileOptionsPage", () => import("./profile_options/profile_options_page.tsx"));
  registerPage("ProfileNotificationsAndroid", () => import("./profile_options/profile_notifications_android.tsx"));
  registerPage("IconsFilterPage", () => import("./profile_options/icons_filter_page.tsx"));
  // The four pages below are named exports of one module, so each loader awaits it and wraps its
  // own component as the default export. Opening a second one doesn't load the module again, since
  // the module system keeps an imported module.
  const ahead = () => import("./profile_options/ahead_options.tsx");
  registerPage("HospitalAheadOptions", async () => ({ default: (await ahead()).HospitalAheadOptions }));
  registerPage("JailAheadOptions", async () => ({ default: (await ahead()).JailAheadOptions }));
  registerPage("WarAheadOptions", async () => ({ default: (await ahead()).WarAheadOptions }));
  registerPage("RaceStartAheadOptions", async () => ({ default: (await ahead()).RaceStartAheadOptions }));
  registerPage("ApiErrorDialog", () => import("./settings/api_error_dialog.tsx"));
  registerPage("BrowserInfoDialog", () => import("./settings/browser_info_dialog.tsx"));
  registerPage("AppLinksBrowserDialog", () => import("./settings/app_links_browser_dialog.tsx"));
  registerPage("ChangelogDialog", () => import("../widgets/drawer/changelog_dialog.tsx"));
  registerPage("ReviveDialog", () => import("../widgets/revive/revive_dialog.tsx"));
  registerPage("UserScriptsPage", () => import("./userscripts/user_scripts_page.tsx"));
  registerPage("UserScriptsAddDialog", () => import("../widgets/userscripts/user_scripts_add_dialog.tsx"));
  registerPage("UserScriptsWarningDialog", () => import("../widgets/userscripts/user_scripts_warning_dialog.tsx"));
  registerPage("AnnouncementDialog", () => import("../widgets/drawer/announcement_dialog.tsx"));
  registerPage("UpdateDialog", () => import("../widgets/drawer/update_dialog.tsx"));
  registerPage("RingingDialog", () => import("../widgets/notifications/ringing_dialog.tsx"));
  registerPage("AlarmPermissionsDialog", () => import("../widgets/notifications/alarm_permissions_dialog.tsx"));
  registerPage("StockAlertsDialog", () => import("../widgets/notifications/stock_alerts_dialog.tsx"));
}
