import type { HttpAuthLogin } from "../../src/platform/web_views.ts";
import { errorText, log } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import type { Chromium } from "./chromium.ts";
import { HttpLoginStore } from "./http_logins.ts";
import { needsOtherProgram, type Page } from "./page.ts";
import type { EventParams } from "./protocol.ts";

type PausedRequest = EventParams<"Fetch.requestPaused">;
type EnteredLogin = Pick<HttpAuthLogin, "user" | "password">;

const clientDecisionTimeoutMs = 5000;
/** Time for the user to enter a login for HTTP authentication. */
const loginTimeoutMs = 5 * 60_000;
/**
 * Maximum length of a requested URL in characters. Requests with a longer one are aborted: ordinary servers refuse
 * them, too, and the engine would be busy with the URL for long.
 */
export const maxAllowedUrlLength = 32_000;

export interface RequestCallbacks {
  /**
   * Called when a new window requests its first document. Resolves to true when a view has taken the window, and to
   * false when the window was closed.
   */
  offerNewWindow(page: Page, url: string): Promise<boolean>;
}

/** Returns a function that checks whether a URL may stay http, because the configuration names its server with http. */
export function createPlainHttpCheck({ client, addressesByHostName }: HostContext["config"]): (url: URL) => boolean {
  const configuredUrls = [client.gameSite, client.gameApi, ...Object.values(client.serviceUrls)].filter((url) =>
    URL.canParse(url),
  );
  const httpOrigins = new Set(configuredUrls.map((url) => new URL(url).origin));
  return (url) => httpOrigins.has(url.origin) || addressesByHostName[url.hostname] !== undefined;
}

/** Changes an http URL to https, unless `canStayHttp` returns true for it. Returns other URLs unchanged. */
export function toHttpsUnlessConfiguredAsHttp(url: string, canStayHttp: (url: URL) => boolean): string {
  if (!/^http:/i.test(url) || !URL.canParse(url) || canStayHttp(new URL(url))) return url;
  const httpsUrl = new URL(url);
  httpsUrl.protocol = "https:";
  return httpsUrl.href;
}

export const removeFragment = (url: string) => url.replace(/#.*$/s, "");

/**
 * Intercepts every request of every page. Most continue at once. For the documents of main frames, the client decides
 * on navigations, new windows and logins.
 */
export class RequestInterceptor {
  readonly httpLogins = new HttpLoginStore();
  private readonly _hostContext: HostContext;
  private readonly _chromium: Chromium;
  private readonly _callbacks: RequestCallbacks;
  private readonly _canStayHttp: (url: URL) => boolean;
  /** HTML that the app has provided for a page's next document, and the document's URL without fragment. */
  private readonly _nextDocumentByPage = new Map<Page, { url: string; html: string }>();
  /** New windows whose first navigation the client has already allowed. */
  private readonly _newWindowsAllowedToNavigate = new WeakSet<Page>();
  /** The cookies that new windows sent with their first request, for the request that repeats it. */
  private readonly _cookiesOfRestartedWindows = new WeakMap<Page, string>();

  constructor(context: HostContext, chromium: Chromium, callbacks: RequestCallbacks) {
    this._hostContext = context;
    this._chromium = chromium;
    this._callbacks = callbacks;
    this._canStayHttp = createPlainHttpCheck(context.config);
  }

  interceptRequestsOfAllPages() {
    const { browserSession } = this._chromium;
    browserSession.on("Fetch.requestPaused", (event) => this._onRequest(event));
    browserSession.on("Fetch.authRequired", (event) => this._onLoginRequest(event));
    // Intercepts all types of requests, as an image that needs a login would otherwise block its page forever.
    return browserSession.send("Fetch.enable", { patterns: [{ urlPattern: "*" }], handleAuthRequests: true });
  }

  /** Sets the HTML of the page's next document, in place of the server's response. */
  setNextDocumentHtml(page: Page, url: string, html: string) {
    this._nextDocumentByPage.set(page, { url: removeFragment(url), html });
  }
  /**
   * Returns and removes the HTML of the page's next document. Undefined: the server provides that document, e.g. because
   * the user stayed on the old page at first, and then opened another URL.
   */
  takeNextDocumentHtml(page: Page, url: string): string | undefined {
    const nextDocument = this._nextDocumentByPage.get(page);
    this._nextDocumentByPage.delete(page);
    return nextDocument?.url === removeFragment(url) ? nextDocument.html : undefined;
  }

  private _onRequest(event: PausedRequest) {
    const isDocument = event.resourceType === "Document";
    const page = isDocument ? this._chromium.pages.get(event.frameId) : undefined;
    const { requestId, request } = event;
    if (page) {
      this._onMainDocumentRequestOrResponse(page, event).catch((error) => {
        log(`A navigation was allowed after an error: ${errorText(error)}`, "browser");
        this._chromium.browserSession.post("Fetch.continueRequest", { requestId });
      });
      return;
    }
    // Blocks service workers, as the client couldn't decide on documents that they provide.
    if (request.headers["Service-Worker"] === "script") {
      this._chromium.browserSession.post("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
      return;
    }
    if (isDocument && this._blockOtherProgramRedirect(event)) return;
    this._chromium.browserSession.post("Fetch.continueRequest", { requestId, interceptResponse: isDocument });
  }

  /**
   * Blocks the redirect of a frame to a URL that only another program can open, as the engine would crash. Returns
   * whether there was such a redirect.
   */
  private _blockOtherProgramRedirect({ requestId, frameId, responseHeaders }: PausedRequest): boolean {
    const redirectTarget = responseHeaders?.find(({ name }) => name.toLowerCase() === "location")?.value ?? "";
    if (!needsOtherProgram(redirectTarget)) return false;
    this._chromium.browserSession.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    this._chromium.findPageOfFrame(frameId)?.reportOtherProgramUrl(redirectTarget, false);
    return true;
  }

  /** Handles the request for a page's main document, and later the response, before the engine gets them. */
  private async _onMainDocumentRequestOrResponse(page: Page, event: PausedRequest) {
    const { browserSession } = this._chromium;
    const { requestId, request } = event;
    const refuseRequest = () => browserSession.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    const redirectRequest = (url: string, responseCode = 307) =>
      browserSession.post("Fetch.fulfillRequest", {
        requestId,
        responseCode,
        responseHeaders: [{ name: "Location", value: url }],
      });

    if (event.responseStatusCode !== undefined || event.responseErrorReason !== undefined) {
      if (this.httpLogins.needsRetryWithoutDummyLogin(requestId, request.url, event.responseStatusCode)) {
        refuseRequest();
        page.navigation.startForApp("Page.navigate", {
          url: request.url + (request.urlFragment ?? ""),
          referrer: request.headers.Referer,
        });
        return;
      }
      const getHeader = (name: string) =>
        event.responseHeaders?.find((one) => one.name.toLowerCase() === name)?.value ?? "";
      const redirectTarget = getHeader("location");
      if (redirectTarget && needsOtherProgram(redirectTarget)) {
        refuseRequest();
        page.reportOtherProgramUrl(redirectTarget, true);
        // Closes a tab that was opened only for another program's URL, as it would stay empty.
        if (page.opener && page.navigation.isStillBlank) page.emit({ is: "closeWindow" });
        return;
      }
      if (redirectTarget) page.navigation.onRedirected(request.url, redirectTarget);
      else page.navigation.isFormResponse = request.method !== "GET";
      if (!redirectTarget) page.navigation.startStalledNavigationTimer(request.url + (request.urlFragment ?? ""));
      browserSession.post("Fetch.continueRequest", { requestId });
      return;
    }

    // The old document has allowed the navigation. The server may take as long as it needs.
    page.navigation.stopStalledNavigationTimer();
    const providedHtml = this.takeNextDocumentHtml(page, request.url);
    if (providedHtml !== undefined) {
      browserSession.post("Fetch.fulfillRequest", {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: "Content-Type", value: "text/html; charset=utf-8" }],
        body: Buffer.from(providedHtml).toString("base64"),
      });
      return;
    }
    if (this._newWindowsAllowedToNavigate.delete(page)) page.navigation.isByWebPage = false;
    // Reloads the result of a form without sending the form again, which would train or buy a second time.
    if (page.navigation.type === "reload" && request.method !== "GET") {
      redirectRequest(request.url, 303);
      return;
    }
    // Does the same when the user goes back or forward to the result: the engine would send the form again if its cache
    // is off, else show an error. A redirect would fail, as the engine looks for its target only in the cache.
    if (page.navigation.type === "historyStep" && request.method !== "GET") {
      refuseRequest();
      page.navigation.startForApp("Page.navigate", { url: request.url + (request.urlFragment ?? "") });
      return;
    }
    if (request.url.length + (request.urlFragment?.length ?? 0) > maxAllowedUrlLength) {
      refuseRequest();
      if (!page.viewId) this._chromium.closePage(page);
      return;
    }
    const httpsUrl = toHttpsUnlessConfiguredAsHttp(request.url, this._canStayHttp);
    if (httpsUrl !== request.url) {
      redirectRequest(httpsUrl);
      return;
    }
    if (!page.viewId) {
      page.navigation.isFormResponse = request.method !== "GET";
      if (!(await this._callbacks.offerNewWindow(page, request.url + (request.urlFragment ?? "")))) return;
      if (request.method === "GET") {
        refuseRequest();
        this._restartWindowNavigation(page, request);
        return;
      }
    } else if (page.navigation.isByWebPage) {
      if (!(await this.askClientToAllowNavigation(page, request.url + (request.urlFragment ?? ""), request.method))) {
        refuseRequest();
        return;
      }
    }
    // Sends the same cookies as the window's first request. The engine would add those that a site keeps from links of
    // other sites, as the app repeats the request.
    const { Cookie: currentCookies = "" } = request.headers;
    const cookies = this._cookiesOfRestartedWindows.get(page) ?? currentCookies;
    this._cookiesOfRestartedWindows.delete(page);
    const changedHeaders = cookies === currentCookies ? undefined : { ...request.headers, Cookie: cookies };
    const headers =
      this.httpLogins.buildDummyLoginHeadersAfterDeletion(requestId, request.url, changedHeaders ?? request.headers) ??
      (changedHeaders && Object.entries(changedHeaders).map(([name, value]) => ({ name, value })));
    browserSession.post("Fetch.continueRequest", { requestId, interceptResponse: true, headers });
  }

  /**
   * Restarts the first navigation of a new window, as userscripts that run at the start only work from the window's
   * second document on. Navigates from inside the window if possible, to send the same cookies and referrer as the
   * opener.
   */
  private _restartWindowNavigation(page: Page, { url, urlFragment = "", headers }: PausedRequest["request"]) {
    this._newWindowsAllowedToNavigate.add(page);
    const fullUrl = url + urlFragment;
    if (page.canAccessOpener) {
      page.session.post("Runtime.evaluate", { expression: `location.replace(${JSON.stringify(fullUrl)})` });
    } else {
      this._cookiesOfRestartedWindows.set(page, headers.Cookie ?? "");
      page.navigation.startForApp("Page.navigate", { url: fullUrl, referrer: headers.Referer });
    }
  }

  /** Returns whether the client allows the navigation. Also true if the client doesn't answer in time. */
  askClientToAllowNavigation(page: Page, url: string, method: string, isMainFrame = true): Promise<boolean> {
    const navigationRequest = { url, isMainFrame, method, byTap: page.userActions.hasRecentInputInDocument };
    return this._hostContext.requestFromClient(
      "webView.navigate",
      [page.viewId, navigationRequest],
      clientDecisionTimeoutMs,
      true,
    );
  }

  private async _onLoginRequest({
    requestId,
    frameId,
    resourceType,
    authChallenge,
  }: EventParams<"Fetch.authRequired">) {
    const loginRealm = { host: new URL(authChallenge.origin).host, realm: authChallenge.realm };
    const page = this._chromium.findPageOfFrame(frameId);
    const canAskForLogin = page?.viewId && resourceType === "Document" && authChallenge.source !== "Proxy";
    const login =
      canAskForLogin && !this.httpLogins.checkAndRecordDummyLoginRefusal(requestId, loginRealm)
        ? await this._findOrAskForLogin(page, loginRealm)
        : null;
    this._chromium.browserSession.post("Fetch.continueWithAuth", {
      requestId,
      authChallengeResponse: login
        ? { response: "ProvideCredentials", username: login.user, password: login.password }
        : { response: "CancelAuth" },
    });
  }

  private async _findOrAskForLogin(
    page: Page,
    loginRealm: { host: string; realm: string },
  ): Promise<EnteredLogin | null | undefined> {
    const storedLogin = this.httpLogins.getLoginOrDeleteIfRefused(loginRealm);
    if (storedLogin) return storedLogin;
    if (!page.loginPromptRateLimiter.tryAcquire()) return undefined;
    const enteredLogin: Promise<EnteredLogin | null> = this._hostContext.requestFromClient(
      "webView.login",
      [page.viewId, loginRealm],
      loginTimeoutMs,
      null,
    );
    const storeIfEntered = (login: EnteredLogin | null) => {
      if (login) this.httpLogins.addLogin({ ...loginRealm, ...login });
      return login;
    };
    // Also continues if the user enters the same login in another tab.
    return Promise.race([enteredLogin.then(storeIfEntered), this.httpLogins.waitForLogin(loginRealm)]);
  }
}
