import { find } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type {
  HandlerCall,
  WebViewController,
  WebViewHandler,
} from "../../../providers/web_view/web_view_controller.ts";
import { log } from "../../../utils/log.ts";

/** The app listens to the game's own pages and to those that a script of the player's runs in; never to frames in them. */
function mayCallApp({ isMainFrame, origin, url }: HandlerCall): boolean {
  if (!isMainFrame) return false;
  if (origin === new URL(platform().config.gameSite).origin) return true;
  if (!URL.canParse(url) || new URL(url).origin !== origin || !/^https?:/.test(url)) return false;
  return (find("UserScriptsProvider")?.getActiveScriptsForUrl(url).length ?? 0) > 0;
}

/** Offers a handler to pages. Every handler comes this way, so that none answers a stranger. */
export function addPageHandler(controller: WebViewController, name: string, handler: WebViewHandler) {
  controller.addHandler(name, (args, call) => {
    if (!mayCallApp(call)) {
      log(`${name} refused for ${call.origin}`, "handlers");
      throw new Error("This page may not call the app");
    }
    return handler(args, call);
  });
}
