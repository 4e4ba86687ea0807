import { makeAutoObservable } from "mobx";
import { the } from "../../../config/registry.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { ToolPage } from "./page_module.ts";

/** Searching for a text in a page; meanwhile the bar shows its field. */
export class FindInPage {
  active = false;
  text = "";
  /** The arrows to the match before and the one after. */
  resultsShown = false;
  /** What was looked for isn't there. */
  foundNone = false;
  private _startedInFullScreen = false;
  private readonly _page: Pick<ToolPage, "controller">;

  constructor(page: Pick<ToolPage, "controller">) {
    this._page = page;
    makeAutoObservable<FindInPage, "_page">(this, { _page: false }, { autoBind: true });
  }

  open(startedInFullScreen: boolean) {
    this.active = true;
    this._startedInFullScreen = startedInFullScreen;
  }

  setText(text: string) {
    if (text !== this.text) {
      this.resultsShown = false;
      this.foundNone = false;
    }
    this.text = text;
  }

  all() {
    if (this.text === "") return;
    this.resultsShown = true;
    unawaited(this._search(this.text), "find");
  }

  private async _search(text: string) {
    const isFound = await this._page.controller?.view.findAll(text);
    this._tell(text, isFound !== false);
  }
  private _tell(text: string, isFound: boolean) {
    if (this.resultsShown && text === this.text) this.foundNone = !isFound;
  }

  /** What the player looks for is looked for on the next page, too. */
  pageLoaded() {
    if (this.resultsShown) this.all();
  }

  next(forward: boolean) {
    unawaited(async () => this._page.controller?.view.findNext(forward), "find");
  }

  close({ fromAppBar }: { fromAppBar: boolean }) {
    this.active = false;
    this.text = "";
    this.resultsShown = false;
    this.foundNone = false;
    if (fromAppBar && this._startedInFullScreen) the("WebViewProvider").enterFullScreen();
    this._startedInFullScreen = false;
    unawaited(async () => this._page.controller?.view.clearMatches(), "find");
  }
}
