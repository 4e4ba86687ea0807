import { registerPage } from "../config/pages.ts";
import { registerBrowser } from "../widgets/webviews/register_browser.ts";

/** Every page and dialog that others open by name. Each loads its own file when it is first shown. */
export function registerPages() {
  registerBrowser();
  registerPage("section:profile", () => import("./profile/profile_page.tsx"));
  registerPage("section:settings", () => import("./settings_page.tsx"));
  registerPage("section:about", () => import("./about_page.tsx"));
  registerPage("section:tips", () => import("./tips_page.tsx"));
  registerPage("AlternativeKeysPage", () => import("./alternative_keys_page.tsx"));
  registerPage("DrawerSectionsPage", () => import("./drawer_sections_page.tsx"));
  registerPage("ApiErrorDialog", () => import("../widgets/settings/api_error_dialog.tsx"));
  registerPage("BrowserInfoDialog", () => import("../widgets/settings/browser_info_dialog.tsx"));
  registerPage("AppLinksBrowserDialog", () => import("../widgets/settings/app_links_browser_dialog.tsx"));
  registerPage("ChangelogDialog", () => import("../widgets/drawer/changelog_dialog.tsx"));
  registerPage("ReviveDialog", () => import("../widgets/revive/revive_dialog.tsx"));
  registerPage("UserScriptsWarningDialog", () => import("../widgets/userscripts/user_scripts_warning_dialog.tsx"));
  registerPage("UpdateDialog", () => import("../widgets/drawer/update_dialog.tsx"));
}
