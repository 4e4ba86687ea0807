import { runInAction } from "mobx";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type { SettingsProvider } from "../../../providers/settings_provider.ts";
import type { ThemeProvider } from "../../../providers/theme_provider.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { fromBase64 } from "../../../utils/base64.ts";
import { isNonArrayObject } from "../../../utils/is_plain_object.ts";
import { errorText, log } from "../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { createLoggedErrorReply, createSuccessReply, isInt, type UncheckedFields } from "./arguments.ts";
import { registerGameOrUserscriptHandlers, registerHandlersAlsoForTestPage } from "./handler_permissions.ts";
import { addNotificationHandlers } from "./notification_handlers.ts";
import { sendBase64ScriptRequest, sendScriptRequest } from "./script_requests.ts";

interface WebViewProviderForTabState {
  isTabUidActive(uid: string): boolean;
  readonly browserShowInForeground: boolean;
}

/** Formats arguments as a comma-separated list. A single text is returned unchanged. */
const joinArguments = (args: unknown[]) =>
  args.map((one) => (typeof one === "string" ? one : JSON.stringify(one))).join(", ");

/** Like `createLoggedErrorReply`, for handlers whose reply has the field `success` in place of `status`. */
function createLoggedSuccessFalseReply(error: string) {
  log(`[KUVO Handler Error] ${error}`);
  return { success: false, error };
}

/** Converts a colour object from a web page to 32-bit ARGB. Channel values wrap around at 256. */
function parseColorObjectToArgb(given: unknown, defaultColor: number): number | undefined {
  if (!isNonArrayObject(given)) return undefined;
  const colorChannels = (["a", "r", "g", "b"] as const).map((name, n) => {
    const value = given[name];
    const channelValue = isInt(value) ? value : (defaultColor >>> (24 - 8 * n)) & 255;
    return ((channelValue % 256) + 256) % 256;
  });
  return colorChannels.reduce((color, channel) => color * 256 + channel, 0);
}

const opaqueBlue = 0xff0000ff;
const opaqueWhite = 0xffffffff;

function openInOtherApp(url: unknown) {
  if (typeof url !== "string" || url === "")
    return createLoggedSuccessFalseReply("A non-empty URL string must be provided");
  if (!URL.canParse(url)) return createLoggedSuccessFalseReply("Invalid URL format");
  const { clientDevice } = platform();
  let errorMessage = "The application could not be launched";
  try {
    // Checks the address first: one with "javascript:" or "file:" could run code or read files on the user's device.
    if (clientDevice.isUrlSafeToOpen(url) && clientDevice.openUrlExternally(url)) return { success: true };
  } catch (error) {
    errorMessage = errorText(error);
  }
  showBrowserToast({ text: "There was an error launching native application!", color: toastPalette.red, seconds: 10 });
  return createLoggedSuccessFalseReply(errorMessage);
}

async function shareFile({ base64Data, fileName }: UncheckedFields) {
  if (typeof base64Data !== "string" || typeof fileName !== "string")
    return createLoggedErrorReply("Missing base64Data or fileName");
  try {
    const name = fileName.split(/[/\\]/).at(-1) ?? "";
    if (/^\.*$/.test(name)) throw new Error("The file has no name");
    const mimeType = /^data:([^;,]+)/.exec(base64Data)?.[1] ?? "application/octet-stream";
    const bytes = fromBase64(base64Data.slice(base64Data.lastIndexOf(",") + 1));
    const { clientDevice } = platform();
    if ((await clientDevice.shareFile(name, bytes, mimeType)) === "unavailable")
      await clientDevice.saveFile(name, bytes, mimeType);
    return createSuccessReply("File shared successfully");
  } catch (error) {
    showBrowserToast({ text: `Script share file error: ${errorText(error)}` });
    return createLoggedErrorReply(errorText(error));
  }
}

/** Registers the handlers that web pages and userscripts can call. */
export const WebviewHandlers = {
  addTabStateHandler(uid: string, tabs: WebViewProviderForTabState, controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      KUVO_getTabState: () => ({
        uid,
        isActiveTab: tabs.isTabUidActive(uid),
        isWebViewVisible: tabs.browserShowInForeground,
      }),
    });
  },

  addZendraKuvoCheckHandler(controller: WebViewController) {
    return registerHandlersAlsoForTestPage(controller, { isZendraKuvo: () => ({ isZendraKuvo: true }) });
  },

  addCopyToClipboardHandler(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      copyToClipboard: (args) => platform().clientDevice.copyText(joinArguments(args)),
    });
  },

  addPageReloadHandler(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, { reloadPage: () => controller.view.reload() });
  },

  /** Changes the app's theme when the user changes the theme of the game's website. */
  addThemeChangeHandler(settings: SettingsProvider, theme: ThemeProvider, controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      webThemeChange: (args) => {
        const isDark = args.includes("dark");
        if (!settings.syncZendraWebTheme || !(isDark || args.includes("light"))) return;
        // Runs as one change, so that the app doesn't send the theme back to the website. Both would otherwise switch
        // endlessly after two quick changes, as the website also reports those that it got from the app.
        runInAction(() => {
          if (!isDark) theme.changeTheme("light");
          else if (theme.currentTheme === "light")
            theme.changeTheme(settings.darkThemeToSync === "dark" ? "dark" : "extraDark");
          the("WebViewProvider").recordWebTheme(true);
        });
      },
    });
  },

  addNotificationHandlers,

  /** Tells the user whether the game has switched to another loadout, i.e. a saved set of equipped items. */
  addLoadoutChangeHandler(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      loadoutChangeHandler: ([reply]) => {
        if (typeof reply !== "string") throw new Error("The reply must be a text");
        const loadout = /"equippedSet":(\d)/.exec(reply)?.[1];
        if (loadout) showBrowserToast({ text: `Loadout ${loadout} activated!`, color: toastPalette.blue, seconds: 1 });
        else {
          const text = "There was a problem activating the loadout, are you already using it?";
          showBrowserToast({ text, color: toastPalette.red, seconds: 2 });
        }
      },
    });
  },

  /** Registers the handlers by which userscripts send HTTP requests and run code in their web page. */
  addScriptApiHandlers(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      KUVO_httpGet: ([url, headers]) => sendScriptRequest("GET", url, headers),
      KUVO_httpPost: ([url, headers, body]) => sendScriptRequest("POST", url, headers, body),
      KUVO_httpPut: ([url, headers, body]) => sendScriptRequest("PUT", url, headers, body),
      KUVO_httpDelete: ([url, headers]) => sendScriptRequest("DELETE", url, headers),
      KUVO_httpPatch: ([url, headers, body]) => sendScriptRequest("PATCH", url, headers, body),
      KUVO_request: ([request]) => sendBase64ScriptRequest(request),
      KUVO_evaluateJavascript: async ([source], { origin }) => {
        if (typeof source !== "string") throw new Error("The source must be a text");
        // Runs the code only on the caller's origin, as the view may show another website by the time the engine runs
        // it.
        await controller.view.evaluate(`try {
        if (location.origin === ${JSON.stringify(origin)}) (0, eval)(${JSON.stringify(source)});
      } catch (error) { console.error(error); } undefined;`);
      },
    });
  },

  addToastHandler(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      showToast: ([given]) => {
        const { text, clickClose, seconds, bgColor, textColor } = isNonArrayObject(given) ? given : {};
        if (typeof text !== "string" || text.trim() === "") {
          return createLoggedErrorReply('Toast requires a non-empty "text" parameter');
        }
        showBrowserToast({
          text,
          closesOnTap: clickClose === true,
          seconds: isInt(seconds) ? seconds : 3,
          color: parseColorObjectToArgb(bgColor, opaqueBlue) ?? toastPalette.blue,
          textColor: parseColorObjectToArgb(textColor, opaqueWhite),
        });
        return createSuccessReply("Toast displayed successfully");
      },
    });
  },

  /** Lets web pages open another app on the user's device. */
  addLaunchIntentHandler(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, { launchIntent: ([url]) => openInOtherApp(url) });
  },

  addExitFullScreenHandler(exitFullScreen: () => unknown, controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      zendraKuvoExitFullScreen: async ([command]) => {
        if (command !== "exit") return createLoggedSuccessFalseReply("Invalid command");
        try {
          await exitFullScreen();
          return { success: true };
        } catch (error) {
          return createLoggedSuccessFalseReply(errorText(error));
        }
      },
    });
  },

  addShareFileHandler(controller: WebViewController) {
    return registerGameOrUserscriptHandlers(controller, {
      shareFile: ([given]) =>
        isNonArrayObject(given) ? shareFile(given) : createLoggedErrorReply("Invalid arguments"),
    });
  },
};
