/**
 * A script of the app or of the user that runs once in each document, in the main frame only. The script shares its
 * variables with the web page's own scripts.
 */
export interface PageScript {
  name: string;
  source: string;
  /** `source` with its typographic quotes not replaced. Runs if replacing them has made `source` invalid JavaScript. */
  fallbackSource?: string;
  /** Whether to run before the web page's own scripts, or when all has loaded, just before the "load" event. */
  runAt: "start" | "end";
  /** URL patterns for which the script runs, in the syntax of `@match` in userscripts. Missing: all URLs. */
  matches?: readonly string[];
  /** Further URL patterns for which the script runs, in the syntax of `@include` in userscripts. */
  includes?: readonly string[];
  /** URL patterns for which the script never runs. */
  excludes?: readonly string[];
}

export interface ViewSettings {
  /** Size of texts in percent. */
  textZoom: number;
  /** Percent of the web page's normal size. 0: the size that the web page requests. */
  initialScale: number;
  /**
   * Background colour as 32-bit ARGB, visible until the view has its first web page. The alpha value is ignored, as
   * pictures have no transparency.
   */
  background: number;
  /** Whether web pages see `prefers-color-scheme: dark`. */
  prefersDark: boolean;
  /** Whether the engine may use cached files. */
  cache: boolean;
  /** Text that is added to the engine's user agent. */
  agentSuffix: string;
  allowDownloads: boolean;
}

export interface NewViewOptions {
  url?: string;
  /** Id of a window that a web page has opened. The new view takes over this window. */
  windowId?: string;
  /** Whether the view is outside the browser's tabs. `pauseAllTabs` and `setScriptsOfAllTabs` ignore such views. */
  isOutsideTabs?: boolean;
  /** Scripts for this view only. They run before the scripts that `setScriptsOfAllTabs` has set for all tabs. */
  scripts: PageScript[];
  settings: ViewSettings;
}

export interface Cookie {
  name: string;
  value: string;
  domain?: string;
  path?: string;
  /** When the cookie expires, in epoch milliseconds. Missing: the cookie ends with the session. */
  expiresMs?: number;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: "Strict" | "Lax" | "None";
  priority?: "Low" | "Medium" | "High";
  /** Limits the cookie to frames inside web pages of this site. */
  partition?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}

/**
 * User name and password that the user entered for a website's HTTP authentication. The engine forgets them when it
 * ends.
 */
export interface HttpAuthLogin {
  host: string;
  realm: string;
  user: string;
  password: string;
}

/** What lies under a finger or the mouse. `type`: 5 image, 7 link, 8 image inside a link, 0 anything else. */
export interface HitResult {
  type: number;
  /** URL of the link for type 7, URL of the image for types 5 and 8. */
  extra: string | null;
  /** URL of the link around an image. */
  url: string | null;
}

/** A file that the user uploads to a web page. */
export interface UploadedFile {
  /** Unique for each file. */
  id: string;
  name: string;
}

export type HistoryDirection = "back" | "forward";

/** An entry of a web page's local or session storage. */
export interface StorageItem {
  key: string;
  value: string;
}

/**
 * The browser engine. Views have the id that their creator gave them; for a tab that is its uid. Only http, https and
 * about:blank URLs are loaded. A call on a closed view rejects with "disposed". Without Chromium, calls reject with
 * "unsupported" and a message that says what to install.
 */
export interface WebViews {
  /** Returns a text that tells the user what to install. Null: the engine can start. */
  getInstallationAdvice(): Promise<string | null>;
  /** Starts the engine before the first view is created. */
  prewarm(): Promise<void>;

  create(viewId: string, options: NewViewOptions): Promise<void>;
  dispose(viewId: string): Promise<void>;
  /**
   * Closes the view's web page, unless it wants to ask the user first, e.g. because of unsaved text. Returns false in
   * that case, and for a page that doesn't answer in time. The view remains until `dispose`, which closes any web page.
   */
  tryToClosePage(viewId: string): Promise<boolean>;
  /** Returns the ids of all views in the host. A reloaded client closes them or uses them again. */
  getViewIds(): Promise<string[]>;

  /**
   * Opens a URL. With `historyDirection`, the user goes back or forward to it: if the view's history has this URL, its
   * scroll position and typed text return, too.
   */
  loadUrl(viewId: string, url: string, historyDirection?: HistoryDirection): Promise<void>;
  loadHtml(viewId: string, html: string, baseUrl: string): Promise<void>;
  reload(viewId: string): Promise<void>;
  /** Returns false if there is no page to go back to. */
  goBack(viewId: string): Promise<boolean>;
  goForward(viewId: string): Promise<boolean>;
  /** Returns the URL of the current page, or null if its process has crashed. */
  getUrl(viewId: string): Promise<string | null>;
  /** Returns the URLs that the event "replacedUrls" has reported last. */
  getReplacedUrls(viewId: string): Promise<readonly string[]>;
  getHtml(viewId: string): Promise<string | null>;

  /**
   * Runs the source in the main frame and returns its value, or null if JSON can't represent it. Exceptions appear in
   * the web page's console. During a navigation, the call waits and then runs in the new document. A handler of
   * "webView.navigate" must therefore not await it. `getHtml` answers at once even then.
   */
  evaluate(viewId: string, source: string): Promise<unknown>;
  /**
   * Runs the source as the body of an async function with these arguments, and returns its result. During a navigation,
   * the call waits and then runs in the new document. `isForTap`: the function does what the user has tapped in the
   * app, and counts like a tap in the web page.
   */
  callAsyncFunction(viewId: string, body: string, args: Record<string, unknown>, isForTap?: boolean): Promise<unknown>;
  /**
   * Replaces the scripts that run in all tabs, including those opened later. They only run in http and https pages. A
   * web page that is already loading keeps its scripts.
   */
  setScriptsOfAllTabs(scripts: PageScript[]): Promise<void>;
  /** Returns the checksum of the JSON text of these scripts. The host keeps them when the client is reloaded. */
  getChecksumOfScriptsOfAllTabs(): Promise<number>;

  setSettings(viewId: string, settings: Partial<ViewSettings>): Promise<void>;
  /**
   * Scrolls a reloaded web page to where the user was before, as soon as it is tall enough. Does nothing once the user
   * has touched it.
   */
  restoreScroll(viewId: string): Promise<void>;
  /** Highlights all places that contain the text. Returns false if the web page doesn't contain it. */
  highlightAllMatches(viewId: string, text: string): Promise<boolean>;
  findNext(viewId: string, forward: boolean): Promise<void>;
  clearMatches(viewId: string): Promise<void>;

  /** Returns the dialog that the event "dialog" has reported last, or null if it has closed. */
  getOpenDialog(viewId: string): Promise<WebPageDialog | null>;
  /** Answers the event "dialog". */
  answerDialog(viewId: string, dialogNumber: number, answer: WebPageDialogAnswer): Promise<void>;

  /** Stops the view's timers and requests. `evaluate` still works. */
  pause(viewId: string): Promise<void>;
  resume(viewId: string): Promise<void>;
  /** Pauses all tabs of the browser. Views outside the tabs go on. */
  pauseAllTabs(): Promise<void>;
  resumeAllTabs(): Promise<void>;

  clearCache(): Promise<void>;
  getCookies(url: string): Promise<Cookie[]>;
  /** Rejects if the engine refuses the cookie. A cookie with a domain is also valid for all subdomains. */
  setCookie(url: string, cookie: Cookie): Promise<void>;
  deleteCookie(
    url: string,
    name: string,
    domain?: string,
    path?: string,
    partition?: Cookie["partition"],
  ): Promise<void>;
  deleteAllCookies(): Promise<void>;
  /** Stores the user's session on the game's website for `restoreGameSession`. The session stays in the host. */
  storeGameSession(): Promise<void>;
  /**
   * Restores the stored session. `plainTextSession`: a session from the settings, where an older version stored it. It
   * replaces the stored one.
   */
  restoreGameSession(plainTextSession?: string): Promise<void>;
  /** Deletes the stored copy of the session. The browser stays logged in. */
  deleteStoredGameSessionCopy(): Promise<void>;
  /** Logs the browser out, even while the engine is off, and deletes the stored session. */
  endAndForgetGameSession(): Promise<void>;
  getStorageItems(viewId: string, kind: "local" | "session"): Promise<StorageItem[]>;
  setStorageItem(viewId: string, kind: "local" | "session", key: string, value: string): Promise<void>;
  removeStorageItem(viewId: string, kind: "local" | "session", key: string): Promise<void>;
  /** Returns the used and the available storage of the view's origin, in bytes. */
  getStorageUsageAndQuota(viewId: string): Promise<{ usage: number; quota: number }>;
  /** Deletes everything that the view's current website has stored, except cookies. */
  deleteCurrentSiteNonCookieData(viewId: string): Promise<void>;
  /** Returns the logins that the user has entered for HTTP authentication. */
  getHttpAuthLogins(): Promise<HttpAuthLogin[]>;
  /** Deletes the logins, so that the websites ask for them again. */
  deleteGivenHttpAuthLogins(logins: readonly Pick<HttpAuthLogin, "host" | "realm">[]): Promise<void>;
  /** Returns a file that the web page has loaded, without a new request. Null: the engine no longer has it. */
  getLoadedFile(viewId: string, url: string): Promise<Uint8Array | null>;

  /**
   * Cancels a download. Finished downloads are in the temporary folder under "downloads/"; their last progress event
   * has the path.
   */
  cancelDownload(id: string): Promise<void>;
  /**
   * Appends bytes to an upload. Large files need several calls, as one large message would delay all others on the
   * connection.
   */
  appendToUpload(upload: UploadedFile, bytes: Uint8Array): Promise<void>;
  /** Answers the event "chooseFiles" with the uploaded files. */
  answerFileChooser(viewId: string, chooser: string, uploads: UploadedFile[]): Promise<void>;
}

/** A dialog of a web page's script, or the question whether to leave the web page ("beforeunload"). */
export interface WebPageDialog {
  number: number;
  kind: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  /** Text that a prompt suggests. */
  initial: string;
  /** Host name of the web page that shows the dialog. Empty: its URL has none. */
  host: string;
}
export interface WebPageDialogAnswer {
  accept: boolean;
  typedText?: string;
}

/**
 * How far a web page has loaded, in this order:
 * - "requested": the old document is still there.
 * - "started": the new document has replaced the old one.
 * - "documentReady": the document is complete, except for pictures and the like.
 * - "ended": also if the request has brought no new document, e.g. for a download.
 */
export type LoadPhase = "requested" | "started" | "documentReady" | "ended";

/**
 * Something that happened in a view, emitted as the event "webView". At "loadStart" the new document exists and its
 * scripts begin to run.
 */
export type WebViewEvent = { viewId: string } & (
  | { is: "loadPhase"; phase: LoadPhase }
  /** `redirectedFrom`: the first URL on the same site, if its server has redirected the browser to another one. */
  | { is: "loadStart"; url: string; redirectedFrom?: string }
  | { is: "loadStop"; url: string }
  /** Loading failed. The engine shows an error page, and "loadStop" follows. */
  | { is: "loadError"; url: string; text: string }
  /** The address has changed, possibly within the same document. */
  | { is: "address"; url: string; canGoBack: boolean; canGoForward: boolean }
  /**
   * Emitted before the events of a new address. `urls`: the addresses from which the web page itself has led to the new
   * one, before the user had tapped or typed there. They don't belong in the tab's history.
   */
  | { is: "replacedUrls"; urls: readonly string[] }
  | { is: "title"; title: string }
  /** Full screen that the web page itself has requested has begun or ended. Loading another page ends it silently. */
  | { is: "fullScreen"; isFullScreen: boolean }
  /** Scripts of the web page have received data, so its content may change. */
  | { is: "fetched" }
  | { is: "console"; level: "log" | "info" | "warn" | "error" | "debug"; text: string }
  /** A download has begun. `byTap`: the first one since the user has last interacted with the web page. */
  | { is: "download"; id: string; url: string; name: string; mime: string; byTap: boolean }
  | {
      is: "downloadProgress";
      id: string;
      received: number;
      total: number;
      state: "running" | "done" | "failed";
      file?: string;
      /** Why the download failed, unless the connection broke. */
      reason?: string;
    }
  | { is: "chooseFiles"; chooser: string; accept: string; several: boolean }
  /**
   * The web page waits for the user's answer to this dialog. Null: the dialog has closed, also without an answer, e.g. as
   * the page was left.
   */
  | { is: "dialog"; dialog: WebPageDialog | null }
  | { is: "closeWindow" }
  | { is: "rendererGone"; didCrash: boolean }
);

/**
 * Requests about web views that the client answers. Each has a timeout and a default answer for when no client is
 * connected: allow the navigation, refuse the window, cancel the login.
 */
export interface WebViewRequestsToClient {
  /**
   * Returns whether a web page may open this URL by a link, form or script. The app's own navigations don't need
   * permission. Frames in the web page only ask for URLs of other programs, which are never loaded, whatever the
   * answer. `byTap`: the user interacted with this web page just before.
   */
  "webView.navigate": (
    viewId: string,
    to: { url: string; isMainFrame: boolean; method: string; byTap: boolean },
  ) => boolean | Promise<boolean>;
  /**
   * Returns whether the app takes over a window that a web page opens. If so, the app creates a view with this
   * `windowId` within some seconds. Otherwise the window is closed before it sends any request. `inBackground`: the
   * user wants to stay on the current page, e.g. after a middle click on a link.
   */
  "webView.createWindow": (
    viewId: string,
    window: { windowId: string; url: string | null; byTap: boolean; inBackground: boolean },
  ) => boolean | Promise<boolean>;
  "webView.login": (
    viewId: string,
    request: { host: string; realm: string },
  ) => Promise<{ user: string; password: string } | null>;
  /** A web page calls a handler of the app by its name. If the handler throws, the web page's promise rejects. */
  "webView.handler": (
    viewId: string,
    call: { name: string; args: unknown[]; origin: string; url: string; isMainFrame: boolean },
  ) => unknown;
}
