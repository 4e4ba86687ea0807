import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";

const checkRetiredAddressScript = `document.body.textContent.includes("Please use the new endpoints instead (page.php).")`;

/** Redirects from a retired address of the game, which only shows an error, to the new one. */
export function retiredAddressRedirectModule(page: TabPage): PageModule {
  /** The last redirect's target. If it leads back to the old address, the redirect isn't repeated. */
  let lastRedirectUrl = "";
  return {
    async onLoadStop(url) {
      if (url === lastRedirectUrl) return;
      const isRetiredAddress =
        page.isOnGame && url.includes("loader.php") && (await page.runScript(checkRetiredAddressScript)) === true;
      const newUrl = isRetiredAddress ? url.replace("loader.php", "page.php") : "";
      const isRedirectLoop = isRetiredAddress && newUrl === lastRedirectUrl;
      lastRedirectUrl = newUrl;
      if (page.currentUrl !== url || !isRetiredAddress) return;
      if (isRedirectLoop) {
        showBrowserToast({ text: "Failed to redirect to Zendra's updated loader.", color: toastPalette.red });
        return;
      }
      showBrowserToast({ text: "Redirecting to Zendra's updated loader (page.php)..." });
      // Leaves the old address out of the tab's history, as going back to it would only redirect again.
      page.loadFromExterior(true, newUrl);
    },
  };
}
