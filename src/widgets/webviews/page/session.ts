import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "./page_module.ts";

/**
 * Saves the session of the game's website after each page load, so that the user is still logged in after a restart.
 */
export function gameSessionSavingModule(page: TabPage): PageModule {
  return {
    async onLoadStop() {
      if (!page.isOnGame || !the("SettingsProvider").restoreSessionCookie) return;
      await platform().webViews.storeGameSession();
    },
  };
}

/**
 * Sends a change of the app's theme to the game's website: at once if a page of the game is visible, else after the
 * next page load.
 */
export function applyAppThemeToWebsiteModule(page: TabPage): PageModule {
  const browser = the("WebViewProvider");
  const applyTheme = async () => {
    if (!page.isOnGame || !the("SettingsProvider").syncZendraWebTheme) return;
    const theme = browser.takePendingWebThemeChange();
    if (theme === "") return;
    const eventDetail = JSON.stringify({ checked: theme !== "light" });
    await page.runScript(
      `window.dispatchEvent(new CustomEvent("onChangeZendraMode", { detail: ${eventDetail} })); 123;`,
    );
  };
  const stopReaction = reaction(
    () => page.isVisible && browser.pendingWebThemeChange !== "",
    // Skips a page that is still loading, as it gets the theme from `onLoadStop`.
    (isDue) => isDue && page.loadPhase === "ended" && unawaited(applyTheme(), "web theme"),
  );
  return {
    onLoadStop: applyTheme,
    // Leaves the theme to the visible page, as other open pages may not pass it on.
    onAppReloaded: async () => (page.isVisible ? applyTheme() : undefined),
    dispose: stopReaction,
  };
}
