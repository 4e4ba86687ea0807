import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { findChromium, findChromiumVersionBeforeLaunch, getInstallationAdvice } from "./executable.ts";
import { initialViewport, type LaunchedChromium, launchChromium } from "./launcher.ts";
import { Page } from "./page.ts";
import type { EventParams, ProtocolSession } from "./protocol.ts";
import { buildMobileUserAgent } from "./user_agent.ts";

/** Maximum time for Chromium to save its data and exit before it is killed. */
const exitTimeoutMs = 2000;
/** Delay before a spare page is created, as the page that has just come to the front needs the processor. */
const sparePageDelayMs = 1000;
/** Time to keep the spare page after the user has left the browser, as they may return soon and open a tab. */
const sparePageMsAfterLeaving = 60_000;

export interface ChromiumOptions {
  hostContext: HostContext;
  proxyPort: number;
  /** Called for each new page before its first script runs. Must not wait. */
  onPageCreated(page: Page): void;
  onPageClosed(page: Page): void;
  /** Called when the page in front begins to accept input. */
  onPageInFront: () => void;
  /** Gives the page the size of the box that shows web pages in the app. */
  applyViewSize(page: Page): void;
}

/** One run of the Chromium process, with its pages. */
export class Chromium {
  readonly browserSession: ProtocolSession;
  readonly version: string;
  /** All pages by the engine's id, which is also the id of their main frame. */
  readonly pages = new Map<string, Page>();
  /** Resolves when the connection to Chromium has ended, for whatever reason. */
  readonly whenEnded: Promise<void>;
  private readonly _options: ChromiumOptions;
  private readonly _launchedChromium: LaunchedChromium;
  /** Functions that resolve the creation of a page, by the page's id, until the engine has reported that page. */
  private readonly _resolversByNewPageId = new Map<string, (page: Page) => void>();
  /** Blank page that no tab ever shows. It is in front while the user doesn't look at any tab. */
  private _helperPage: Page | undefined;
  /** The page that the engine draws, or will draw in a moment. Undefined: none but the helper page. */
  private _frontPage: Page | undefined;
  /** The page that last requested a new tab for a link. The engine doesn't name it when it reports the tab. */
  private _lastPageRequestingNewTab: Page | undefined;
  /** Blank page for the next new tab. It is created in advance, as the start of its process takes most of the time. */
  private _sparePage: Page | undefined;
  private _sparePageCreationOrRemovalTimer: NodeJS.Timeout | undefined;
  private _windowId = 0;
  private _pixelRatio = initialViewport.ratio;

  private constructor(options: ChromiumOptions, launched: LaunchedChromium, version: string) {
    this._options = options;
    this._launchedChromium = launched;
    this.version = version;
    this.browserSession = launched.connection.browserSession;
    this.whenEnded = new Promise((done) => launched.connection.setEndListener(done));
  }

  static async start(options: ChromiumOptions): Promise<Chromium> {
    const { config, folder } = options.hostContext;
    const path = findChromium(config.chromiumExecutable);
    if (!path) throw new PlatformError("unsupported", getInstallationAdvice(config.chromiumExecutable));
    const profileFolder = join(folder, "browser");
    const knownVersion = await findChromiumVersionBeforeLaunch(path, profileFolder);
    const userAgent = knownVersion && buildMobileUserAgent(knownVersion, config.simulatedPhone);
    const launchedChromium = await launchChromium({
      executablePath: path,
      profileFolder,
      proxyPort: options.proxyPort,
      userAgent,
    });
    const { product } = await launchedChromium.connection.browserSession.send("Browser.getVersion");
    return new Chromium(options, launchedChromium, product.slice(product.indexOf("/") + 1));
  }

  /** Starts to report pages, and creates the helper page. Listeners for browser events must be added before. */
  async startReportingPages() {
    const { browserSession } = this;
    browserSession.on("Target.attachedToTarget", (event) => this._onPageAttached(event));
    browserSession.on("Target.detachedFromTarget", ({ sessionId }) => {
      const page = [...this.pages.values()].find(({ session }) => session.id === sessionId);
      this._launchedChromium.connection.endSession(sessionId);
      if (!page) return;
      this.pages.delete(page.targetId);
      page.isClosed = true;
      page.onCloseDecided?.(true);
      page.documents.removeDocumentsOfSession();
      if (this._frontPage === page) {
        // Replaces the closed front page by the helper page. The engine would otherwise show the neighbouring tab.
        this._frontPage = undefined;
        this._scheduleSparePageCreationOrRemoval();
        this._applyFrontPage().catch(() => undefined);
      }
      this._options.onPageClosed(page);
    });
    browserSession.on("Target.targetCrashed", ({ targetId, status }) => {
      const page = this.pages.get(targetId);
      page?.markCrashedAndReportToClient(status === "crashed");
      if (page === this._helperPage) page?.navigation.startForApp("Page.reload");
    });
    browserSession.post("Target.setDiscoverTargets", { discover: true });
    await browserSession.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page", exclude: false }, { exclude: true }],
    });
    this._helperPage = await this.takeSpareOrCreateBlankPage();
    this._windowId = await this._findWindowId(this._helperPage);
    await this._applyFrontPage();
  }

  /** Session of a blank page that no tab ever shows, for commands that the engine accepts only in a page. */
  get helperSession(): ProtocolSession {
    return this._helperPage!.session;
  }

  /** Returns a blank page for a new tab: the spare page if it is ready, otherwise a new one. */
  async takeSpareOrCreateBlankPage(): Promise<Page> {
    const sparePage = this._sparePage;
    this._sparePage = undefined;
    this._scheduleSparePageCreationOrRemoval();
    if (!sparePage || sparePage.isClosed) return this._createPage();
    if (sparePage.hasCrashedOrHung) {
      this.closePage(sparePage);
      return this._createPage();
    }
    // The size may have changed since the spare page was created.
    this._options.applyViewSize(sparePage);
    return sparePage;
  }

  /** Schedules the creation or removal of the spare page, which exists only while the user looks at the browser. */
  private _scheduleSparePageCreationOrRemoval() {
    clearTimeout(this._sparePageCreationOrRemovalTimer);
    const isSparePageNeeded = this._frontPage !== undefined;
    if (isSparePageNeeded === (this._sparePage !== undefined)) return;
    const createOrClosePage = isSparePageNeeded ? this._createSparePage : this._closeSparePage;
    this._sparePageCreationOrRemovalTimer = setTimeout(
      () => unawaited(createOrClosePage(), "browser"),
      isSparePageNeeded ? sparePageDelayMs : sparePageMsAfterLeaving,
    );
    this._sparePageCreationOrRemovalTimer.unref();
  }
  private _createSparePage = async () => {
    const page = await this._createPage();
    // Another spare page may have been created meanwhile, or the user may have left the browser.
    if (this._sparePage) this.closePage(page);
    else this._sparePage = page;
    this._scheduleSparePageCreationOrRemoval();
  };
  private _closeSparePage = async () => {
    if (this._sparePage) this.closePage(this._sparePage);
    this._sparePage = undefined;
  };

  private async _createPage(): Promise<Page> {
    const { targetId } = await this.browserSession.send("Target.createTarget", {
      url: "about:blank",
      background: true,
    });
    const page =
      this.pages.get(targetId) ?? (await new Promise<Page>((done) => this._resolversByNewPageId.set(targetId, done)));
    // A navigation that starts before the page is set up would run without our scripts and events.
    await page.waitForCommandsUnlessNavigating();
    return page;
  }

  closePage(page: Page) {
    this.browserSession.post("Target.closeTarget", { targetId: page.targetId });
  }

  /** Finds the page to which a frame belongs, by the frame's id. */
  findPageOfFrame(frameId: string): Page | undefined {
    return this.pages.get(frameId) ?? [...this.pages.values()].find(({ frameUrls }) => frameUrls.has(frameId));
  }

  /**
   * Brings a page to the front, as the engine draws only that page. Undefined: brings the blank helper page to the
   * front, so that all tabs can rest.
   */
  async bringToFront(page: Page | undefined) {
    const previousPage = this._frontPage;
    if (previousPage === page) return;
    if (previousPage) {
      previousPage.isInFront = false;
      previousPage.session.post("Emulation.setFocusEmulationEnabled", { enabled: false });
    }
    this._frontPage = page;
    this._scheduleSparePageCreationOrRemoval();
    await this._applyFrontPage();
  }
  get frontPage() {
    return this._frontPage;
  }

  /** Sets the number of picture pixels per CSS pixel. */
  async setPixelRatio(ratio: number) {
    if (ratio === this._pixelRatio) return;
    this._pixelRatio = ratio;
    const { screenInfos } = await this.browserSession.send("Emulation.getScreenInfos");
    const screenId = screenInfos[0]?.id;
    if (screenId) await this.browserSession.send("Emulation.updateScreen", { screenId, devicePixelRatio: ratio });
  }

  /** Ends Chromium and lets it save its data first, as a killed Chromium loses its newest cookies. */
  async end() {
    this.browserSession.post("Browser.close");
    const timer = setTimeout(() => this._launchedChromium.process.kill("SIGKILL"), exitTimeoutMs);
    await this._launchedChromium.whenExited;
    clearTimeout(timer);
  }

  private _onPageAttached({ sessionId, targetInfo }: EventParams<"Target.attachedToTarget">) {
    const { targetId, openerId = "", canAccessOpener, url } = targetInfo;
    const session = this._launchedChromium.connection.getOrCreateSession(sessionId);
    // Pages that the host creates have the URL "about:blank".
    const isLinkInNewTab = openerId === "" && url === "";
    const opener = isLinkInNewTab ? this._lastPageRequestingNewTab : this.pages.get(openerId);
    if (isLinkInNewTab) opener?.onNewTabOpened();
    const page = new Page(this._options.hostContext, targetId, session, opener, canAccessOpener);
    page.events.on("newTabRequested", () => {
      this._lastPageRequestingNewTab = page;
    });
    this.pages.set(targetId, page);
    this._options.applyViewSize(page);
    this._options.onPageCreated(page);
    // Replaces the blank first document. A popup of the same site would otherwise keep its script world, and start
    // scripts wouldn't run in the popup's first document.
    if (canAccessOpener) session.post("Runtime.evaluate", { expression: "document.open();document.close()" });
    session.post("Runtime.runIfWaitingForDebugger");
    this._resolversByNewPageId.get(targetId)?.(page);
    this._resolversByNewPageId.delete(targetId);
    // Brings the shown page to the front again, as the engine puts a popup in front of it.
    if (opener && this._frontPage) unawaited(this._applyFrontPage(), "browser");
  }

  private async _findWindowId({ targetId }: Page): Promise<number> {
    return (await this.browserSession.send("Browser.getWindowForTarget", { targetId })).windowId;
  }

  private async _applyFrontPage() {
    const page = this._frontPage ?? this._helperPage;
    if (!page) return;
    // Minimizes the window while no page is shown, as it would otherwise animate a loading indicator that nobody sees.
    const windowState = this._frontPage ? "normal" : "minimized";
    this.browserSession.post("Browser.setWindowBounds", { windowId: this._windowId, bounds: { windowState } });
    // Keeps the page active. The engine would pause it, as the window is too small to show it.
    if (this._frontPage) page.session.post("Emulation.setFocusEmulationEnabled", { enabled: true });
    await page.session.send("Page.bringToFront");
    // Restores the size of the page, as the engine has just set it to that of the window.
    this._options.applyViewSize(page);
    if (page !== this._frontPage || page.isInFront) return;
    page.isInFront = true;
    this._options.onPageInFront();
  }
}
