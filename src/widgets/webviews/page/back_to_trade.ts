import { compareStructural, reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { type GamePageName, gamePageOf } from "../../../services/game_page.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

/** Where money and items for a trade come from. */
const sources: readonly (GamePageName | undefined)[] = [
  "properties",
  "companies",
  "armoury",
  "factionCrimes",
  "faction",
  "items",
];
const isSource = (url: string) => sources.includes(gamePageOf(url)?.name);

/** The player who fetches something for a trade gets back to it by the bar's first button, over all pages in between. */
export function backToTradeModule(page: ToolPage): PageModule {
  const isFetching = () => {
    const browser = the("WebViewProvider");
    const tab = browser.getTabByUid(page.widget.tabUid);
    if (!tab || !isSource(page.currentUrl)) return false;
    // The tab's history is told of a page a moment after it has come.
    const isTold = browser.areUrlsEquivalent(tab.url, page.currentUrl);
    const before = isTold ? tab.historyBack : [...tab.historyBack, tab.url];
    const start = before.findLast((url) => !isSource(url));
    return start !== undefined && gamePageOf(start)?.name === "trade";
  };
  return {
    dispose: reaction(
      () => ({ url: page.currentUrl, leadsBack: isFetching() }),
      ({ leadsBack }) => {
        // In a series the button leads back to the attack.
        if (leadsBack || !page.walk.series) page.setBackButton(!leadsBack);
      },
      { equals: compareStructural },
    ),
  };
}
