import type { HostContext } from "../context.ts";
import type { Chromium } from "./chromium.ts";
import type { Page } from "./page.ts";
import { longestAddress } from "./scripts_in_page.ts";

const decisionMs = 5000;
/** Maximum time between the client's acceptance of a window and the creation of its view. */
const adoptionMs = 5000;

/** Holds new windows of web pages until the client has created a view for them. */
export class Windows {
  private readonly _context: HostContext;
  private readonly _chromium: Chromium;
  private readonly _waiting = new Map<string, (isTaken: boolean) => void>();
  private readonly _offers = new WeakMap<Page, Promise<boolean>>();

  constructor(context: HostContext, chromium: Chromium) {
    this._context = context;
    this._chromium = chromium;
  }

  /** Asks the client whether it wants a new window. False: the window was closed before it sent any request. */
  offer(page: Page, url: string | null): Promise<boolean> {
    const offer = this._offers.get(page) ?? this._offer(page, url);
    this._offers.set(page, offer);
    return offer;
  }

  private async _offer(page: Page, url: string | null): Promise<boolean> {
    const { opener } = page;
    if (!opener?.viewId || !opener.windowAllowance.tryAcquire()) {
      this._chromium.closePage(page);
      return false;
    }
    const taken = new Promise<boolean>((done) => this._waiting.set(page.targetId, done));
    const question = { windowId: page.targetId, url: url?.slice(0, longestAddress) ?? null, byTap: page.isOpenedByTap };
    const isWanted = await this._context.requestFromClient(
      "webView.createWindow",
      [opener.viewId, question],
      decisionMs,
      false,
    );
    const timer = setTimeout(() => this._refuse(page), isWanted ? adoptionMs : 0);
    const isTaken = await taken;
    clearTimeout(timer);
    return isTaken;
  }

  /** Returns the page of a window for its new view. Undefined if the window was closed meanwhile. */
  take(windowId: string): Page | undefined {
    const page = this._chromium.pages.get(windowId);
    if (!page || page.viewId) return undefined;
    return page;
  }

  /** Lets a window load, as its view is set up. */
  taken(page: Page) {
    this._waiting.get(page.targetId)?.(true);
    this._waiting.delete(page.targetId);
  }

  private _refuse(page: Page) {
    const done = this._waiting.get(page.targetId);
    if (!done) return;
    this._waiting.delete(page.targetId);
    this._chromium.closePage(page);
    done(false);
  }
}
