import { the } from "../../../config/registry.ts";
import { isLoginAddress } from "../../../providers/web_view/game_address.ts";
import { clock } from "../../../utils/clock.ts";

const everyMs = 1500;

/** The market's own moves between its items are no pages. */
const marketItem = /imarket\.php#\/[0-9||.]+$/;

/** A step through the tab's own history that is under way. */
interface Step {
  from: string;
  to: string;
  /** Where quick steps right before it led: the page may still come by there. */
  via: readonly string[];
  hasArrived: boolean;
}

/**
 * Tells the tab manager where the page is: the tab's history and its saved address follow from that. Addresses that come
 * too fast wait, and only the last of them counts.
 */
export class Visits {
  /** The tab's page key. */
  private readonly _key: string;
  private _told = "";
  private _toldMs = Number.NEGATIVE_INFINITY;
  private _waiting: string | null = null;
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _step: Step | null = null;

  constructor(key: string) {
    this._key = key;
  }

  /** The app sends the page somewhere; a step through the tab's history is in there already. */
  sent(isStep: boolean, from: string, to: string) {
    if (isStep) this.dispose();
    else this.tell();
    const before = this._step;
    const via = before && !before.hasArrived ? [...before.via, before.to] : [];
    this._step = isStep ? { from, to, via, hasArrived: false } : null;
  }

  /** The page goes somewhere by itself: a step that never led anywhere is over. */
  leaves() {
    this._step = null;
  }

  /** The page asked first, and the player stays. */
  stays() {
    if (!this._step || this._step.hasArrived) return;
    this._step = null;
    the("WebViewProvider").reportTabStay(this._key);
  }

  /** Another document is there. */
  loaded(url: string) {
    if (isLoginAddress(url)) return;
    if (this._step) this._arrive(this._step, url);
    else this.changed(url);
  }

  changed(url: string) {
    if (isLoginAddress(url)) return;
    const step = this._step;
    if (step) {
      // The old page's last word may come late.
      if (step.hasArrived || url !== step.from) this._arrive(step, url);
      return;
    }
    if (url === "" || marketItem.test(url)) return;
    this._waiting = url;
    const wait = everyMs - clock.since(this._toldMs);
    if (wait <= 0) this.tell();
    else this._timer ??= setTimeout(() => this.tell(), wait);
  }

  /** All of the document is there. */
  completed(url: string) {
    if (this._step?.hasArrived) this._step = null;
    this.changed(url);
    this.tell();
  }

  /** What waits is told now: the player may want to go back from it. */
  tell() {
    const url = this._waiting;
    this.dispose();
    const browser = the("WebViewProvider");
    if (url === null || browser.areUrlsEquivalent(this._told, url)) return;
    this._note(url);
    browser.reportTabLoadUrl(this._key, url);
  }

  dispose() {
    clearTimeout(this._timer);
    this._timer = undefined;
    this._waiting = null;
  }

  /** Elsewhere than meant: by a redirect. */
  private _arrive(step: Step, url: string) {
    if (step.hasArrived && url === this._told) return;
    const browser = the("WebViewProvider");
    if (browser.areUrlsEquivalent(url, step.to)) this._step = null;
    else if (step.via.includes(url)) return;
    step.hasArrived = true;
    this._note(url);
    browser.reportTabStep(this._key, url);
  }

  private _note(url: string) {
    this._told = url;
    this._toldMs = clock.now();
  }
}
