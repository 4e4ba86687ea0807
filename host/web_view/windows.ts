import type { HostContext } from "../context.ts";
import type { Chromium } from "./chromium.ts";
import type { Page } from "./page.ts";
import { longestAddress } from "./scripts_in_page.ts";

const decisionMs = 5000;
/** The app creates the view for a window right after it accepted it. */
const adoptionMs = 5000;

/** Windows that pages opened, until a view takes them. */
export class Windows {
  private readonly _context: HostContext;
  private readonly _chromium: Chromium;
  private readonly _waiting = new Map<string, (isTaken: boolean) => void>();
  private readonly _offers = new WeakMap<Page, Promise<boolean>>();

  constructor(context: HostContext, chromium: Chromium) {
    this._context = context;
    this._chromium = chromium;
  }

  /** False: nobody wants it, and it was closed before any of its requests left. */
  offer(page: Page, url: string | null): Promise<boolean> {
    const offer = this._offers.get(page) ?? this._offer(page, url);
    this._offers.set(page, offer);
    return offer;
  }

  private async _offer(page: Page, url: string | null): Promise<boolean> {
    const { opener } = page;
    if (!opener?.view || !opener.windows.take()) {
      this._chromium.close(page);
      return false;
    }
    const taken = new Promise<boolean>((done) => this._waiting.set(page.target, done));
    const question = { windowId: page.target, url: url?.slice(0, longestAddress) ?? null, byTap: page.isOpenedByTap };
    const isWanted = await this._context.ask("webView.createWindow", [opener.view, question], decisionMs, false);
    const timer = setTimeout(() => this._refuse(page), isWanted ? adoptionMs : 0);
    const isTaken = await taken;
    clearTimeout(timer);
    return isTaken;
  }

  /** The page behind a window's id, which from now on has a view; undefined when it was closed meanwhile. */
  take(windowId: string): Page | undefined {
    const page = this._chromium.pages.get(windowId);
    if (!page || page.view) return undefined;
    return page;
  }

  /** Its view is set up: the window may go on. */
  taken(page: Page) {
    this._waiting.get(page.target)?.(true);
    this._waiting.delete(page.target);
  }

  private _refuse(page: Page) {
    const done = this._waiting.get(page.target);
    if (!done) return;
    this._waiting.delete(page.target);
    this._chromium.close(page);
    done(false);
  }
}
