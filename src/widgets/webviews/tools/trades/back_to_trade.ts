import { compareStructural, reaction } from "mobx";
import { the } from "../../../../config/registry.ts";
import { type GamePageKind, getGamePage } from "../../../../services/game_page.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";

/** Pages of the game from which the user fetches money and items for a trade. */
const tradeSupplyPages: readonly (GamePageKind | undefined)[] = [
  "properties",
  "companies",
  "armoury",
  "factionCrimes",
  "faction",
  "items",
];
const isTradeSupplyPageUrl = (url: string) => tradeSupplyPages.includes(getGamePage(url)?.kind);

/**
 * Makes the app bar's back button return directly to the trade while the user fetches money or items for it on other
 * pages.
 */
export function returnToTradeOnBackModule(page: TabPage): PageModule {
  const isFetchingForTrade = () => {
    const browser = the("WebViewProvider");
    const tab = browser.getTabByUid(page.properties.tabUid);
    if (!tab || !isTradeSupplyPageUrl(page.currentUrl)) return false;
    // For a moment after a new page has loaded, `tab.url` is still the previous page, which belongs to the history.
    const isTabUrlCurrent = browser.areUrlsEquivalent(tab.url, page.currentUrl);
    const previousUrls = isTabUrlCurrent ? tab.historyBack : [...tab.historyBack, tab.url];
    const urlBeforeFetching = previousUrls.findLast((url) => !isTradeSupplyPageUrl(url));
    return urlBeforeFetching !== undefined && getGamePage(urlBeforeFetching)?.kind === "trade";
  };
  return {
    dispose: reaction(
      () => ({ url: page.currentUrl, returnsToTrade: isFetchingForTrade() }),
      ({ returnsToTrade }) => {
        // Leaves the back button unchanged during a series of attacks, where it returns to the attack.
        if (returnsToTrade || !page.attackNavigator.series) page.setBackButtonClosesBrowser(!returnsToTrade);
      },
      { equals: compareStructural },
    ),
  };
}
