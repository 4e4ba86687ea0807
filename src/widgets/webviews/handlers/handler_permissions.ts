import { find } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type { CallingPageOrFrame, WebPageCallHandler } from "../../../providers/web_view/view_handlers.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { log } from "../../../utils/log.ts";

const isCalledByGamePage = ({ isMainFrame, origin }: CallingPageOrFrame) =>
  isMainFrame && origin === new URL(platform().config.gameSite).origin;

/**
 * Returns whether a web page may call the app: the game's pages, and pages for which a userscript is active. Frames
 * inside a page may not.
 */
function canCallApp(caller: CallingPageOrFrame): boolean {
  const { isMainFrame, origin, url } = caller;
  if (isCalledByGamePage(caller)) return true;
  if (!isMainFrame || !URL.canParse(url) || new URL(url).origin !== origin || !/^https?:/.test(url)) return false;
  return (find("UserScriptsProvider")?.getActiveScriptsForUrl(url).length ?? 0) > 0;
}

/**
 * Returns whether this is the web page where authors of userscripts test notifications. Its address is set in the
 * host's configuration.
 */
function isCalledByNotificationTestPage({ isMainFrame, origin }: CallingPageOrFrame): boolean {
  const testPageUrl = platform().config.serviceUrls.userscripts_notifications_test;
  return isMainFrame && testPageUrl !== undefined && origin === new URL(testPageUrl).origin;
}

/**
 * Creates a function that registers handlers and rejects calls from web pages without permission. It returns the
 * handlers, as the type `PageBridge` is built from their names.
 */
const createHandlerRegistrar =
  (mayCall: (caller: CallingPageOrFrame) => boolean) =>
  <H extends Readonly<Record<string, WebPageCallHandler>>>(controller: WebViewController, handlers: H): H => {
    for (const [name, handler] of Object.entries(handlers)) {
      controller.addHandler(name, (args, caller) => {
        if (!mayCall(caller)) {
          log(`${name} refused for ${caller.origin}`, "handlers");
          throw new Error("This page may not call the app");
        }
        return handler(args, caller);
      });
    }
    return handlers;
  };

/** Registers handlers that the game's pages and pages with an active userscript may call. */
export const registerGameOrUserscriptHandlers = createHandlerRegistrar(canCallApp);
/** Registers handlers that the test page for notifications may call, too, besides the pages of `canCallApp`. */
export const registerHandlersAlsoForTestPage = createHandlerRegistrar(
  (caller) => canCallApp(caller) || isCalledByNotificationTestPage(caller),
);
/** Registers handlers that only the game's own web pages may call. */
export const registerGameHandlers = createHandlerRegistrar(isCalledByGamePage);
