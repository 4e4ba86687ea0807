import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

const isRetired = `document.body.textContent.includes("Please use the new endpoints instead (page.php).")`;

/** The game has given up some of its old addresses and only says so: the player goes on to the new one. */
export function oldLoaderModule(page: ToolPage): PageModule {
  /** Where the last one led. From there, no way leads back into a circle. */
  let sentTo = "";
  return {
    async onLoadStop(url) {
      if (url === sentTo) return;
      const isOld = page.isOnGame && url.includes("loader.php") && (await page.runScript(isRetired)) === true;
      const next = isOld ? url.replace("loader.php", "page.php") : "";
      const isCircle = isOld && next === sentTo;
      sentTo = next;
      if (page.currentUrl !== url || !isOld) return;
      if (isCircle) {
        showBrowserToast({ text: "Failed to redirect to Zendra's updated loader.", color: toastColors.red });
        return;
      }
      showBrowserToast({ text: "Redirecting to Zendra's updated loader (page.php)..." });
      // The old one takes no place in the tab's history: the way back would end there.
      page.loadFromExterior(true, next);
    },
  };
}
