import { platform } from "../../../platform/platform.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

/** A field of the page wants files: the player chooses them on the device in their hand. */
export function fileChooserModule(page: ToolPage): PageModule {
  return {
    async onEvent(event) {
      if (event.is !== "chooseFiles") return;
      const files = await platform().hand.pickFiles(event.accept, event.several);
      if (files.length > 0) await page.controller?.view.giveFiles(event.chooser, files);
    },
  };
}
