import { the } from "../../../../config/registry.ts";
import { platform } from "../../../../platform/platform.ts";
import type { WebViewController } from "../../../../providers/web_view/web_view_controller.ts";
import { getGameUrl } from "../../../../services/open_link.ts";
import { registerGameHandlers } from "../../handlers/handler_permissions.ts";
import type { PageBridge } from "../../handlers/page_bridge.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in the game's web pages. A tap on the honour bar in a mini profile opens the profile in a new tab of the app.
 */
export function openNewTabOnHonorBarTap(
  signal: AbortSignal,
  bridgeName: string,
  profileUrlStart: string,
  honorImageUrlStart: string,
) {
  document.addEventListener(
    "click",
    (event) => {
      const tappedElement = event.target as Element;
      const link = tappedElement.closest<HTMLAnchorElement>("a[href]");
      const image = tappedElement.closest("img");
      if (!link?.href.startsWith(profileUrlStart) || !image?.src.startsWith(honorImageUrlStart)) return;
      if (!document.querySelector("[class*='profile-mini-_wrapper_']")) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const bridge = Reflect.get(window, bridgeName) as PageBridge<ReturnType<typeof addOpenProfileInNewTabHandler>>;
      void bridge.callHandler("KUVO_openProfileInNewTab", link.href);
    },
    { capture: true, signal },
  );
}

export function addOpenProfileInNewTabHandler(controller: WebViewController) {
  return registerGameHandlers(controller, {
    KUVO_openProfileInNewTab([url]) {
      if (typeof url !== "string" || !url.startsWith(getGameUrl("profiles.php?"))) return;
      const shouldActivate = the("SettingsProvider").hitInMiniProfileOpensNewTabAndChangeTab;
      the("WebViewProvider").addTab({ url, shouldActivate });
    },
  });
}

/** Opens profiles from a mini profile in a new tab, if the user has switched that on. */
export const miniProfileNewTabModule = defineScriptModule({
  uniqueScriptName: "miniProfiles",
  getArgumentsIfEnabled() {
    const { hitInMiniProfileOpensNewTab, useTabsFullBrowser } = the("SettingsProvider");
    if (!hitInMiniProfileOpensNewTab || !useTabsFullBrowser) return null;
    return [platform().config.bridge.object, getGameUrl("profiles.php?"), getGameUrl("images/honors")];
  },
  pageScript: openNewTabOnHonorBarTap,
});
