import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { createPageScript } from "../../../utils/page_script.ts";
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
 * Runs in web pages. Switches the theme of the game's website, which then stores it. Returns whether the page already
 * had that theme.
 */
function switchWebsiteTheme(gameSite: string, isDark: boolean): boolean {
  if (location.origin !== gameSite) return false;
  const hadTheme = document.body?.classList.contains("dark-mode") === isDark;
  window.dispatchEvent(new CustomEvent("onChangeZendraMode", { detail: { checked: isDark } }));
  return hadTheme;
}

/**
 * Sends a change of the app's theme to the game's website: at once to all open pages, and then to each page that loads,
 * until one has the theme from the start. A page that is just being replaced doesn't hear the change.
 */
export function applyAppThemeToWebsiteModule(page: TabPage): PageModule {
  const browser = the("WebViewProvider");
  const switchTheme = (theme: "light" | "dark") =>
    page.runScript(createPageScript(switchWebsiteTheme, platform().config.gameSite, theme === "dark"));
  const stopReaction = reaction(
    () => page.controller !== null && browser.pendingWebThemeChange,
    (theme) => {
      if (!theme) return;
      browser.recordWebTheme(false);
      unawaited(switchTheme(theme), "web theme");
    },
  );
  return {
    async onLoadStop() {
      const theme = browser.pendingWebThemeChange;
      if (!page.isOnGame || (theme && !(await switchTheme(theme)))) return;
      if (theme === browser.pendingWebThemeChange) browser.recordWebTheme(true);
    },
    dispose: stopReaction,
  };
}
