import { find } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type {
  HandlerCall,
  WebViewController,
  WebViewHandler,
} from "../../../providers/web_view/web_view_controller.ts";
import { log } from "../../../utils/log.ts";

const isGamePage = ({ isMainFrame, origin }: HandlerCall) =>
  isMainFrame && origin === new URL(platform().config.gameSite).origin;

/** The app listens to the game's own pages and to those that a script of the player's runs in; never to frames in them. */
function mayCallApp(call: HandlerCall): boolean {
  const { isMainFrame, origin, url } = call;
  if (isGamePage(call)) return true;
  if (!isMainFrame || !URL.canParse(url) || new URL(url).origin !== origin || !/^https?:/.test(url)) return false;
  return (find("UserScriptsProvider")?.getActiveScriptsForUrl(url).length ?? 0) > 0;
}

/** Where writers of scripts try notifications; whoever set the host up has named that page. */
function isForTrying({ isMainFrame, origin }: HandlerCall): boolean {
  const page = platform().config.services.userscripts_notifications_test;
  return isMainFrame && page !== undefined && origin === new URL(page).origin;
}

/**
 * Registers handlers that refuse all pages without the right to call the app. Returns them: the type of `PageBridge` is
 * made of their names.
 */
const offeredTo =
  (mayCall: (call: HandlerCall) => boolean) =>
  <H extends Readonly<Record<string, WebViewHandler>>>(controller: WebViewController, handlers: H): H => {
    for (const [name, handler] of Object.entries(handlers)) {
      controller.addHandler(name, (args, call) => {
        if (!mayCall(call)) {
          log(`${name} refused for ${call.origin}`, "handlers");
          throw new Error("This page may not call the app");
        }
        return handler(args, call);
      });
    }
    return handlers;
  };

export const registerPageHandlers = offeredTo(mayCallApp);
/** Also for the page on which notifications are tried. */
export const registerTriedHandlers = offeredTo((call) => mayCallApp(call) || isForTrying(call));
/** For the game's own pages only. */
export const registerGameHandlers = offeredTo(isGamePage);
