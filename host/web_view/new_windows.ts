import type { HostContext } from "../context.ts";
import type { Chromium } from "./chromium.ts";
import type { Page } from "./page.ts";
import { maxReportedUrlLength } from "./page_script_sources.ts";

const clientDecisionTimeoutMs = 5000;
/** Maximum time between the client's acceptance of a window and the creation of its view. */
const viewCreationTimeoutMs = 5000;

/** Holds new windows of web pages until the client has created a view for them. */
export class NewWindows {
  private readonly _hostContext: HostContext;
  private readonly _chromium: Chromium;
  /** Functions that resolve the offer of a window: true when a view has taken the window, false when it was closed. */
  private readonly _offerResolversByWindowId = new Map<string, (isTaken: boolean) => void>();
  /** Offers by page, so that each window is offered only once. They resolve to whether a view has taken the window. */
  private readonly _offerResultPromiseByWindow = new WeakMap<Page, Promise<boolean>>();

  constructor(context: HostContext, chromium: Chromium) {
    this._hostContext = context;
    this._chromium = chromium;
  }

  /**
   * Offers a new window to the client. Resolves to true once a view has taken the window. False: the window was closed
   * instead, before it sent any request.
   */
  offerToClientOrClose(page: Page, url: string | null): Promise<boolean> {
    const offer = this._offerResultPromiseByWindow.get(page) ?? this._offerOrClose(page, url);
    this._offerResultPromiseByWindow.set(page, offer);
    return offer;
  }

  /**
   * Closes the window if no view takes it in time. Closes it without asking the client if the opener has no view or
   * opens too many windows.
   */
  private async _offerOrClose(page: Page, url: string | null): Promise<boolean> {
    const { opener } = page;
    if (!opener?.viewId || !opener.newWindowRateLimiter.tryAcquire()) {
      this._chromium.closePage(page);
      return false;
    }
    const offerResult = new Promise<boolean>((done) => this._offerResolversByWindowId.set(page.targetId, done));
    const windowRequest = {
      windowId: page.targetId,
      url: url?.slice(0, maxReportedUrlLength) ?? null,
      byTap: page.isOpenedByTap,
      inBackground: page.isOpenedInBackground,
    };
    const isWindowWanted = await this._hostContext.requestFromClient(
      "webView.createWindow",
      [opener.viewId, windowRequest],
      clientDecisionTimeoutMs,
      false,
    );
    const timer = setTimeout(() => this._closeIfNotTaken(page), isWindowWanted ? viewCreationTimeoutMs : 0);
    const isTaken = await offerResult;
    clearTimeout(timer);
    return isTaken;
  }

  /** Returns the page of a window for its new view. Undefined if the window was closed or already has a view. */
  findPageAwaitingView(windowId: string): Page | undefined {
    const page = this._chromium.pages.get(windowId);
    if (!page || page.viewId) return undefined;
    return page;
  }

  /** Lets a window load its first document. Call this once the window's view is ready. */
  continueLoading(page: Page) {
    this._offerResolversByWindowId.get(page.targetId)?.(true);
    this._offerResolversByWindowId.delete(page.targetId);
  }

  private _closeIfNotTaken(page: Page) {
    const resolveOffer = this._offerResolversByWindowId.get(page.targetId);
    if (!resolveOffer) return;
    this._offerResolversByWindowId.delete(page.targetId);
    this._chromium.closePage(page);
    resolveOffer(false);
  }
}
