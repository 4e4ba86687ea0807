/** A script that runs once in each document, in the main frame only, in the page's own world. */
export interface PageScript {
  name: string;
  source: string;
  /** Runs in its place where `source` can't be read as a script. */
  asWritten?: string;
  /** Before the page's own scripts, or when the page has loaded. */
  at: "start" | "end";
  /** Patterns for the addresses where it belongs; absent: everywhere. */
  matches?: readonly string[];
  /** Patterns for further ones. */
  includes?: readonly string[];
  /** Patterns for addresses where it doesn't run all the same. */
  excludes?: readonly string[];
}

export interface ViewSettings {
  /** Percent. */
  textZoom: number;
  /** Percent of a page's own size; 0: as the page wants it. */
  initialScale: number;
  /** 32-bit ARGB, shown where the page draws none. Pictures know no transparency: alpha counts for nothing. */
  background: number;
  /** Whether `prefers-color-scheme` is "dark" for pages. */
  prefersDark: boolean;
  cache: boolean;
  /** Put behind the engine's own agent text. */
  agentSuffix: string;
  allowDownloads: boolean;
}

export interface NewView {
  url?: string;
  /** Adopts a window that a page opened, instead of a fresh one. */
  windowId?: string;
  /** It stands by itself, outside the browser's tabs: neither `pauseAll` nor `setScripts` means it. */
  isApart?: boolean;
  /** For this view alone; they come before those of all views. */
  scripts: PageScript[];
  settings: ViewSettings;
}

export interface Cookie {
  name: string;
  value: string;
  domain?: string;
  path?: string;
  /** Absent: ends with the session. */
  expiresMs?: number;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: "Strict" | "Lax" | "None";
  priority?: "Low" | "Medium" | "High";
  /** It is only for frames within that site's pages. */
  partition?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}

/** What the player gave a site that asked for a login itself, outside its pages. The engine forgets it when it ends. */
export interface SiteLogin {
  host: string;
  realm: string;
  user: string;
  password: string;
}

/** What lies under a point. 5 image, 7 link, 8 image inside a link; 0 nothing of these. */
export interface HitResult {
  type: number;
  /** The link for 7, the image's address for 5 and 8. */
  extra: string | null;
  /** The link around an image. */
  url: string | null;
}

/** A file on its way from the player to a page. */
export interface Upload {
  /** Another one for each file. */
  id: string;
  name: string;
}

export interface StorageItem {
  key: string;
  value: string;
}

/**
 * The browser engine. Every view has the id that its creator gave it, for a tab its uid. Only http, https and
 * about:blank are ever loaded. A call on a view that is gone rejects with "disposed", without any Chromium with
 * "unsupported" and a text that says what to install.
 */
export interface WebViews {
  /** Null: ready or startable. Else what the player must install. */
  missing(): Promise<string | null>;
  version(): Promise<string>;
  /** Starts the engine ahead of the first view. */
  prewarm(): Promise<void>;

  create(view: string, options: NewView): Promise<void>;
  dispose(view: string): Promise<void>;
  /** Views that live in the host now; a reloaded page disposes or takes them over. */
  list(): Promise<string[]>;

  load(view: string, url: string): Promise<void>;
  loadHtml(view: string, html: string, baseUrl: string): Promise<void>;
  reload(view: string): Promise<void>;
  /** False: there was nowhere to go. */
  goBack(view: string): Promise<boolean>;
  goForward(view: string): Promise<boolean>;
  /** Null once the renderer is lost. */
  url(view: string): Promise<string | null>;
  title(view: string): Promise<string | null>;
  html(view: string): Promise<string | null>;

  /**
   * Runs the source in the main frame; gives what JSON can hold of its value, else null. What it throws goes to the page's
   * console. While a move of the page is being decided on or under way it waits and then runs in the new document: what
   * answers "webView.navigate" must not await it. `html` answers at once even then.
   */
  evaluate(view: string, source: string): Promise<unknown>;
  /** Runs it as the body of an async function with these arguments and awaits the result. */
  callAsync(view: string, body: string, args: Record<string, unknown>): Promise<unknown>;
  /**
   * From now on these and no others run in all views, also in those that are still to come, however a page is reached.
   * Only http and https pages get any. One that changes while a page loads waits for the next.
   */
  setScripts(scripts: PageScript[]): Promise<void>;

  settings(view: string): Promise<ViewSettings>;
  setSettings(view: string, settings: Partial<ViewSettings>): Promise<void>;
  scroll(view: string): Promise<{ x: number; y: number }>;
  scrollTo(view: string, x: number, y: number): Promise<void>;
  /** False: the page doesn't have it. */
  findAll(view: string, text: string): Promise<boolean>;
  findNext(view: string, forward: boolean): Promise<void>;
  clearMatches(view: string): Promise<void>;

  /** A paused view runs no timers and makes no requests; `evaluate` still answers. */
  pause(view: string): Promise<void>;
  resume(view: string): Promise<void>;
  pauseAll(): Promise<void>;
  resumeAll(): Promise<void>;

  clearCache(): Promise<void>;
  cookies(url: string): Promise<Cookie[]>;
  /** Rejects when the engine doesn't take it. A domain makes it one for all hosts below that, too. */
  setCookie(url: string, cookie: Cookie): Promise<void>;
  deleteCookie(
    url: string,
    name: string,
    domain?: string,
    path?: string,
    partition?: Cookie["partition"],
  ): Promise<void>;
  deleteAllCookies(): Promise<void>;
  /** Keeps the player's session on the game's website for `restoreSession`. It stays in the host. */
  keepSession(): Promise<void>;
  /** `inClear`: one that an older version left in the settings; it counts instead of the kept one. */
  restoreSession(inClear?: string): Promise<void>;
  /** There is nothing to restore any more; the browser stays logged in. */
  forgetSession(): Promise<void>;
  /** The browser is logged out, also while it is off, and there is nothing to restore. */
  endSession(): Promise<void>;
  storageItems(view: string, kind: "local" | "session"): Promise<StorageItem[]>;
  setStorageItem(view: string, kind: "local" | "session", key: string, value: string): Promise<void>;
  removeStorageItem(view: string, kind: "local" | "session", key: string): Promise<void>;
  /** Bytes in use and allowed for the view's own origin. */
  quota(view: string): Promise<{ usage: number; quota: number }>;
  deleteOrigin(view: string): Promise<void>;
  logins(): Promise<SiteLogin[]>;
  /** The sites ask again. */
  forgetLogins(which: readonly Pick<SiteLogin, "host" | "realm">[]): Promise<void>;
  /** A file that the page has loaded, without asking for it again; null: the engine has let it go. */
  loadedFile(view: string, url: string): Promise<Uint8Array | null>;

  /** A finished download lies in the temporary folder under "downloads/", where its last progress event says. */
  cancelDownload(id: string): Promise<void>;
  /** Puts bytes behind those that are there. A large file in one call would hold up all others on the line. */
  addToUpload(upload: Upload, bytes: Uint8Array): Promise<void>;
  /** Answers the event "chooseFiles" with what was uploaded. */
  giveFiles(view: string, chooser: string, uploads: Upload[]): Promise<void>;
}

/** What happens in a view, as the event "webView". At "loadStart" the new document is there and its scripts begin. */
export type WebViewEvent = { view: string } & (
  | { is: "loadStart"; url: string }
  | { is: "progress"; percent: number }
  | { is: "loadStop"; url: string }
  /** The engine shows a page that says so; "loadStop" follows. */
  | { is: "loadError"; url: string; text: string }
  /** Also for moves within a document. */
  | { is: "address"; url: string; canGoBack: boolean; canGoForward: boolean }
  | { is: "title"; title: string }
  /** Scripts of the page have got something: it may change now. */
  | { is: "fetched" }
  | { is: "console"; level: "log" | "info" | "warn" | "error" | "debug"; text: string }
  /** `byTap`: the player did something with the page just before. */
  | { is: "download"; id: string; url: string; name: string; mime: string; length: number; byTap: boolean }
  | {
      is: "downloadProgress";
      id: string;
      received: number;
      total: number;
      state: "running" | "done" | "failed";
      file?: string;
      /** Why it failed, when it wasn't the line. */
      reason?: string;
    }
  | { is: "chooseFiles"; chooser: string; accept: string; several: boolean }
  | { is: "closeWindow" }
  | { is: "rendererGone"; didCrash: boolean }
);

/**
 * What the host asks the page. Each question has a time limit in the host and a default answer for when no page is
 * there: allow, refuse the window, cancel the login, dismiss the dialog.
 */
export interface WebViewQuestions {
  /**
   * The page itself wants to go there: a link, a form, a script. Never asked for the app's own loads and moves. Frames
   * inside the page only ask for what another program would open; such an address is never loaded, whatever the answer.
   * `byTap`: the player tapped, clicked or pressed a key in this very page just before.
   */
  "webView.navigate": (
    view: string,
    to: { url: string; isMainFrame: boolean; method: string; byTap: boolean },
  ) => boolean | Promise<boolean>;
  /**
   * A page opens a window. True: the app creates a view with this `windowId`, within some seconds. A window that no view
   * takes is closed, and none of its requests ever left.
   */
  "webView.createWindow": (
    view: string,
    window: { windowId: string; url: string | null; byTap: boolean },
  ) => boolean | Promise<boolean>;
  "webView.login": (
    view: string,
    request: { host: string; realm: string },
  ) => Promise<{ user: string; password: string } | null>;
  /** `host`: whose page asks; empty where its address names nobody. */
  "webView.dialog": (
    view: string,
    dialog: { kind: "alert" | "confirm" | "prompt" | "beforeunload"; text: string; initial: string; host: string },
  ) => Promise<{ accept: boolean; text?: string }>;
  /** A page calls the app by a handler's name. What it throws rejects the page's promise. */
  "webView.handler": (
    view: string,
    call: { name: string; args: unknown[]; origin: string; url: string; isMainFrame: boolean },
  ) => unknown;
}
