import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { gameUrl } from "../../../services/open_link.ts";
import type { PageBridge } from "../handlers/page_bridge.ts";
import { registerGameHandlers } from "../handlers/page_rights.ts";
import { whileOn } from "./while_on.ts";

/** Runs in the game's pages. A tap on the honour bar of a player's mini profile leads to the app, not to the profile. */
export function watchMiniProfiles(signal: AbortSignal, object: string, profiles: string, honors: string) {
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
      const bridge = Reflect.get(window, object) as PageBridge<ReturnType<typeof addMiniProfileHandler>>;
      void bridge.callHandler("KUVO_openProfileInNewTab", link.href);
    },
    { capture: true, signal },
  );
}

export function addMiniProfileHandler(controller: WebViewController) {
  return registerGameHandlers(controller, {
    KUVO_openProfileInNewTab([url]) {
      if (typeof url !== "string" || !url.startsWith(gameUrl("profiles.php?"))) return;
      const inFront = the("SettingsProvider").hitInMiniProfileOpensNewTabAndChangeTab;
      the("WebViewProvider").addTab({ url, inFront });
    },
  });
}

/** Profiles that are opened from a mini profile get a tab of their own, when the player has that on. */
export const miniProfileModule = whileOn({
  name: "miniProfiles",
  given() {
    const { hitInMiniProfileOpensNewTab, useTabsFullBrowser } = the("SettingsProvider");
    if (!hitInMiniProfileOpensNewTab || !useTabsFullBrowser) return null;
    return [platform().config.bridge.object, gameUrl("profiles.php?"), gameUrl("images/honors")];
  },
  run: watchMiniProfiles,
});
