import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { prefs } from "../../../utils/prefs.ts";
import type { PageModule } from "./page_module.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** Keeps the game's login for the next start, and lets the game's pages follow the app's theme. */
export function sessionModule(page: WebViewFullState): PageModule {
  return {
    async onLoadStop() {
      if (!page.isOnGame) return;
      if (the("SettingsProvider").restoreSessionCookie) {
        const cookies = await platform().webViews.cookies(platform().config.gameSite);
        const session = cookies.find(({ name }) => name === "PHPSESSID");
        if (session) await prefs.setWebViewSessionCookie(session.value);
      }
      const browser = the("WebViewProvider");
      const theme = browser.pendingWebThemeChange;
      if (theme === "" || !the("SettingsProvider").syncZendraWebTheme) return;
      const detail = JSON.stringify({ checked: theme !== "light" });
      await page.runScript(`window.dispatchEvent(new CustomEvent("onChangeZendraMode", { detail: ${detail} })); 123;`);
      browser.pendingWebThemeChange = "";
    },
  };
}
