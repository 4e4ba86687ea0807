import type { HistoryDirection } from "../../platform/web_views.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { areUrlsEquivalent } from "./game_address.ts";

const maxHistoryLength = 25;

/** A tab's current URL, and the URLs for its back and forward buttons, oldest first. */
interface UrlAndHistory {
  url: string;
  historyBack: string[];
  historyForward: string[];
}

/** The fields of a tab that its history changes. */
interface TabWithHistory extends UrlAndHistory {
  initialLoadDone: boolean;
}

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
function addToHistoryBack(tab: TabWithHistory, url: string, newUrl?: string) {
  const statisticsPageUrl = getGameUrl("personalstats.php?");
  if (newUrl?.startsWith(statisticsPageUrl) && url.startsWith(statisticsPageUrl)) return;
  pushToLimitedHistory(tab.historyBack, url);
}

function addToHistoryForward(tab: TabWithHistory, url: string) {
  pushToLimitedHistory(tab.historyForward, url);
}

/**
 * Updates a tab's URL and history when its web page opens another URL. The history belongs to the tab, not to the
 * engine's view, so that it stays when the web page is unloaded or replaced.
 */
export class TabHistory {
  readonly #tab: TabWithHistory;
  /** What to restore if the user stays on the web page that a step back or forward would leave; null: no such step. */
  #stateBeforeStep: UrlAndHistory | null = null;

  constructor(tab: TabWithHistory) {
    this.#tab = tab;
  }

  /**
   * Stores the URL that the web page has loaded, and adds the previous one to the back history, unless it is one of
   * `replacedUrls`: the web page has left those by itself, and would do so again whenever the user went back.
   */
  visit(url: string, replacedUrls: readonly string[]) {
    const tab = this.#tab;
    if (tab.initialLoadDone && !replacedUrls.includes(tab.url)) {
      tab.historyForward = [];
      if (tab.url !== url) addToHistoryBack(tab, tab.url, url);
    }
    this.finishUnrecordedLoad(url);
  }

  /**
   * Stores the URL of a loaded page that gets no history entry of its own, e.g. after a step back or forward. A redirect
   * may have led to another URL than expected.
   */
  finishUnrecordedLoad(url: string) {
    this.#stateBeforeStep = null;
    this.#tab.initialLoadDone = true;
    this.#tab.url = url;
  }

  /** Returns the URL to which a step would lead. */
  getStepUrl(direction: HistoryDirection): string | undefined {
    return (direction === "back" ? this.#tab.historyBack : this.#tab.historyForward).at(-1);
  }

  /** Goes back or forward by one URL, which the caller then loads. */
  step(direction: HistoryDirection) {
    const tab = this.#tab;
    const { url, historyBack, historyForward } = tab;
    const stepUrl = this.getStepUrl(direction);
    if (stepUrl === undefined) return;
    // After several quick steps, keeps the state before the first one, as its web page is still open.
    this.#stateBeforeStep ??= { url, historyBack: [...historyBack], historyForward: [...historyForward] };
    if (direction === "back") {
      addToHistoryForward(tab, url);
      historyBack.pop();
    } else {
      addToHistoryBack(tab, url);
      historyForward.pop();
    }
    tab.url = stepUrl;
  }

  /** Undoes all steps since the last loaded page, because the user stays on that page. */
  undoUnfinishedSteps() {
    Object.assign(this.#tab, this.#stateBeforeStep);
    this.#stateBeforeStep = null;
  }
}
