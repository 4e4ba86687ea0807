import { platform } from "../../../../platform/platform.ts";
import type { PageBridge } from "../../handlers/page_bridge.ts";
import type { ForeignContent, PageModule, TabPage } from "../../page/page_module.ts";
import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in the game's web pages. Reports what the page shows only abroad. Looks for it for two seconds after the load, as
 * the page may add it late, and from then on only follows the changes of pages that do show it.
 */
export function reportForeignContent(helpers: PageScriptHelpers, bridgeName: string) {
  let reportedContent: ForeignContent | null = null;
  const readContent = (): ForeignContent | null => {
    if (!document.querySelector(".travel-home, .travel-home-header-button")) return null;
    return document.querySelector("div[class*='stockTableWrapper']") ? "shop" : "travelHome";
  };
  const reportChange = () => {
    const content = readContent();
    if (content === reportedContent) return;
    reportedContent = content;
    const bridge = Reflect.get(window, bridgeName) as PageBridge<ReturnType<typeof createGamePageHandlers>>;
    void bridge.callHandler("KUVO_foreignContent", content);
  };
  let remainingLookups = 10;
  let lookupTimer: ReturnType<typeof setTimeout> | undefined;
  const lookForContent = () => {
    if (readContent()) helpers.runOnChanges(reportChange);
    else if (remainingLookups-- > 0) lookupTimer = setTimeout(lookForContent, 200);
  };
  lookForContent();
  helpers.onEnd(() => clearTimeout(lookupTimer));
}

const createGamePageHandlers = (page: TabPage) => ({
  KUVO_foreignContent([content]: unknown[]) {
    page.setForeignContent(content === "shop" || content === "travelHome" ? content : null);
  },
});

const createScriptModule = defineScriptModule({
  uniqueScriptName: "foreignContent",
  getArgumentsIfEnabled: () => [platform().config.bridge.object],
  pageScript: wrapScriptWithHelpers(reportForeignContent),
});

/** Recognises foreign shops by their content, as the game also shows them on other pages than the travel page. */
export const foreignContentModule = (page: TabPage): PageModule => ({
  ...createScriptModule(page),
  gamePageHandlers: createGamePageHandlers(page),
});
