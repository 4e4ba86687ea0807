import { the } from "../../../../config/registry.ts";
import { platform } from "../../../../platform/platform.ts";
import type { WebPageCallHandler } from "../../../../providers/web_view/view_handlers.ts";
import { getGameUrl } from "../../../../services/open_link.ts";
import type { PageBridge } from "../../handlers/page_bridge.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";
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
      const bridge = Reflect.get(window, bridgeName) as PageBridge<typeof gamePageHandlers>;
      void bridge.callHandler("KUVO_openProfileInNewTab", link.href);
    },
    { capture: true, signal },
  );
}

const gamePageHandlers = {
  KUVO_openProfileInNewTab([url]) {
    if (typeof url !== "string" || !url.startsWith(getGameUrl("profiles.php?"))) return;
    const shouldActivate = the("SettingsProvider").hitInMiniProfileOpensNewTabAndChangeTab;
    the("WebViewProvider").addTab({ url, shouldActivate });
  },
} satisfies Record<string, WebPageCallHandler>;

const createScriptModule = defineScriptModule({
  uniqueScriptName: "miniProfiles",
  getArgumentsIfEnabled() {
    const { hitInMiniProfileOpensNewTab, useTabsFullBrowser } = the("SettingsProvider");
    if (!hitInMiniProfileOpensNewTab || !useTabsFullBrowser) return null;
    return [platform().config.bridge.object, getGameUrl("profiles.php?"), getGameUrl("images/honors")];
  },
  pageScript: openNewTabOnHonorBarTap,
});

/** Opens profiles from a mini profile in a new tab, if the user has switched that on. */
export const miniProfileNewTabModule = (page: TabPage): PageModule => ({
  ...createScriptModule(page),
  gamePageHandlers,
});
