import { getGameUrl } from "../../services/open_link.ts";
import { areUrlsEquivalent } from "./game_address.ts";
import type { TabDetails } from "./tab_details.ts";

const maxHistoryLength = 25;

/** Removes URLs that show the same page as the one before. */
function removeConsecutiveDuplicates(list: string[]) {
  for (let i = list.length - 1; i > 0; i--) {
    if (areUrlsEquivalent(list[i]!, list[i - 1]!)) list.splice(i, 1);
  }
}

function pushToLimitedHistory(list: string[], url: string) {
  list.push(url);
  if (list.length > maxHistoryLength) removeConsecutiveDuplicates(list);
  if (list.length > maxHistoryLength) list.shift();
}

/**
 * Adds a URL to the back history. Of several statistics pages in a row only the last is kept, because players browse
 * through many of them.
 */
export function addToHistoryBack(tab: TabDetails, url: string, newUrl?: string) {
  const statisticsPageUrl = getGameUrl("personalstats.php?");
  if (newUrl?.startsWith(statisticsPageUrl) && url.startsWith(statisticsPageUrl)) return;
  pushToLimitedHistory(tab.historyBack, url);
}

export function addToHistoryForward(tab: TabDetails, url: string) {
  pushToLimitedHistory(tab.historyForward, url);
}
