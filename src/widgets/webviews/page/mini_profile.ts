import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { pageScript } from "../../../utils/page_script.ts";
import { addPageHandler } from "../handlers/page_rights.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

const name = "KUVO_openProfileInNewTab";

/** Runs in the game's pages. A tap on the honour bar of a player's mini profile leads to the app, not to the profile. */
export function watchMiniProfiles(object: string, handler: string, profiles: string, honors: string) {
  document.addEventListener(
    "click",
    (event) => {
      const touched = event.target as Element;
      const link = touched.closest<HTMLAnchorElement>("a[href]");
      const image = touched.closest("img");
      if (!link?.href.startsWith(profiles) || !image?.src.startsWith(honors)) return;
      if (!document.querySelector("[class*='profile-mini-_wrapper_']")) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      (Reflect.get(window, object) as { callHandler(...args: string[]): unknown }).callHandler(handler, link.href);
    },
    true,
  );
}

export function addMiniProfileHandler(controller: WebViewController) {
  addPageHandler(controller, name, ([url]) => {
    const browser = the("WebViewProvider");
    if (typeof url !== "string" || !url.startsWith(gameUrl("profiles.php?"))) return;
    browser.addTab({ url });
    if (the("SettingsProvider").hitInMiniProfileOpensNewTabAndChangeTab) {
      browser.activateTab(browser.tabList.length - 1);
    }
  });
}

/** Profiles that are opened from a mini profile get a tab of their own, when the player has that on. */
export function miniProfileModule(page: ToolPage): PageModule {
  return {
    async onLoadStop() {
      if (!page.isOnGame || !the("SettingsProvider").hitInMiniProfileOpensNewTab) return;
      const { object } = platform().config.bridge;
      const addresses = [gameUrl("profiles.php?"), gameUrl("images/honors")] as const;
      await page.runScript(`${pageScript(watchMiniProfiles, object, name, ...addresses)} 123;`);
    },
  };
}
