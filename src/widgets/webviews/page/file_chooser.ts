import { platform } from "../../../platform/platform.ts";
import type { PageModule } from "./page_module.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** A field of the page wants files: the player chooses them on the device in their hand. */
export function fileChooserModule(page: WebViewFullState): PageModule {
  return {
    async onEvent(event) {
      if (event.is !== "chooseFiles") return;
      const files = await platform().hand.pickFiles(event.accept, event.several);
      if (files.length > 0) await page.controller?.view.giveFiles(event.chooser, files);
    },
  };
}
