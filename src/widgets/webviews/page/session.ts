import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

/** Keeps the game's login for the next start. */
export function sessionModule(page: ToolPage): PageModule {
  return {
    async onLoadStop() {
      if (!page.isOnGame || !the("SettingsProvider").restoreSessionCookie) return;
      await platform().webViews.keepSession();
    },
  };
}

/** The game's website follows the theme that the player chose in the app: the page on screen at once, else the next one. */
export function themeModule(page: ToolPage): PageModule {
  const browser = the("WebViewProvider");
  const follow = async () => {
    if (!page.isOnGame || !the("SettingsProvider").syncZendraWebTheme) return;
    const theme = browser.takeWebTheme();
    if (theme === "") return;
    const detail = JSON.stringify({ checked: theme !== "light" });
    await page.runScript(`window.dispatchEvent(new CustomEvent("onChangeZendraMode", { detail: ${detail} })); 123;`);
  };
  const stop = reaction(
    () => page.isSeen && browser.pendingWebThemeChange !== "",
    // A page that still loads takes it when it is there.
    (isDue) => isDue && page.progress === 1 && unawaited(follow(), "web theme"),
  );
  return { onLoadStop: follow, dispose: stop };
}
