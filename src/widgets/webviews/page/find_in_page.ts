import { makeAutoObservable } from "mobx";
import { the } from "../../../config/registry.ts";
import type { WebPageInAnyBrowser } from "../../../models/browser/web_view_page.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { TabPage } from "./page_module.ts";

/** Opens the search field of a web page. Leaves full screen for that time, as it hides the field. */
export function openFindBar({ tabOnlyActions }: WebPageInAnyBrowser) {
  const browser = the("WebViewProvider");
  const isFullScreen = browser.currentUiMode === "fullScreen";
  if (isFullScreen) browser.setCurrentUiMode("window");
  tabOnlyActions?.openFindBar(isFullScreen);
}

/** Searches for text in a web page. While a search is active, the bar shows the search field. */
export class FindInPage {
  isSearchActive = false;
  /** How often the user has opened the search. Each time, the field gets the focus. */
  openCount = 0;
  searchText = "";
  /** Whether the arrows to the previous and next match are shown. */
  areArrowsShown = false;
  /** Whether the last search found no match. */
  hasNoMatch = false;
  private _startedInFullScreen = false;
  readonly #page: Pick<TabPage, "controller">;

  constructor(page: Pick<TabPage, "controller">) {
    this.#page = page;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  open(startedInFullScreen: boolean) {
    this.isSearchActive = true;
    this.openCount++;
    this._startedInFullScreen ||= startedInFullScreen;
  }

  setTextWithoutSearching(text: string) {
    if (text !== this.searchText) {
      this.areArrowsShown = false;
      this.hasNoMatch = false;
    }
    this.searchText = text;
  }

  findAll() {
    if (this.searchText === "") return;
    this.areArrowsShown = true;
    unawaited(this._searchPageAndStoreWhetherFound(this.searchText), "find");
  }

  private async _searchPageAndStoreWhetherFound(text: string) {
    const hasMatch = await this.#page.controller?.view.highlightAllMatches(text);
    this._storeWhetherFound(text, hasMatch !== false);
  }
  private _storeWhetherFound(text: string, isFound: boolean) {
    if (this.areArrowsShown && text === this.searchText) this.hasNoMatch = !isFound;
  }

  /** Repeats the current search on a newly loaded web page. */
  repeatSearchAfterPageLoad() {
    if (this.areArrowsShown) this.findAll();
  }

  /** Searches for a new text, or goes to the next or previous match of the last one. */
  findAllOrNext(forward: boolean) {
    if (this.areArrowsShown && !this.hasNoMatch) this.findNext(forward);
    else this.findAll();
  }

  findNext(forward: boolean) {
    unawaited(async () => this.#page.controller?.view.findNext(forward), "find");
  }

  close({ fromAppBar }: { fromAppBar: boolean }) {
    this.isSearchActive = false;
    this.searchText = "";
    this.areArrowsShown = false;
    this.hasNoMatch = false;
    if (fromAppBar && this._startedInFullScreen) the("WebViewProvider").enterFullScreenWithChatSetting();
    this._startedInFullScreen = false;
    unawaited(async () => this.#page.controller?.view.clearMatches(), "find");
  }
}
