import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { describeInstallation, findChromium, readVersion } from "./executable.ts";
import { initialPageSize, type LaunchedChromium, launch } from "./launcher.ts";
import { Page } from "./page.ts";
import type { EventOf, Session } from "./protocol.ts";
import { buildMobileUserAgent } from "./user_agent.ts";

const maxExitMs = 2000;
/** Delay before a spare page is created, as the page that has just come to the front needs the processor. */
const sparePageDelayMs = 1000;
/** Time to keep the spare page after the user has left the browser, as they may return soon and open a tab. */
const sparePageLifetimeMs = 60_000;

export interface ChromiumOptions {
  context: HostContext;
  proxyPort: number;
  /** Called for each new page before its first script runs. Must not wait. */
  onNewPage(page: Page): void;
  onPageClosed(page: Page): void;
  /** Called when the page in front begins to accept input. */
  onPageInFront: () => void;
  /** Lays out the page for the size of the box that shows it. */
  layOut(page: Page): void;
}

/** One run of the Chromium process, with its pages. */
export class Chromium {
  readonly browser: Session;
  readonly version: string;
  readonly pages = new Map<string, Page>();
  /** Resolves when the connection to Chromium has ended, for whatever reason. */
  readonly ended: Promise<void>;
  private readonly _options: ChromiumOptions;
  private readonly _launched: LaunchedChromium;
  private readonly _pageWaiters = new Map<string, (page: Page) => void>();
  private _helperPage: Page | undefined;
  private _frontPage: Page | undefined;
  /** Blank page for the next new tab. It is created in advance, as the start of its process takes most of the time. */
  private _sparePage: Page | undefined;
  private _sparePageTimer: NodeJS.Timeout | undefined;
  private _windowId = 0;
  private _pixelRatio = initialPageSize.ratio;

  private constructor(options: ChromiumOptions, launched: LaunchedChromium, version: string) {
    this._options = options;
    this._launched = launched;
    this.version = version;
    this.browser = launched.connection.browser;
    this.ended = new Promise((done) => launched.connection.onEnd(done));
  }

  static async start(options: ChromiumOptions): Promise<Chromium> {
    const { config, folder } = options.context;
    const path = findChromium(config.chromium);
    if (!path) throw new PlatformError("unsupported", describeInstallation(config.chromium));
    const profile = join(folder, "browser");
    const knownVersion = await readVersion(path, profile);
    const userAgent = knownVersion && buildMobileUserAgent(knownVersion, config.device);
    const launched = await launch({
      executablePath: path,
      profileFolder: profile,
      proxyPort: options.proxyPort,
      userAgent,
    });
    const { product } = await launched.connection.browser.send("Browser.getVersion");
    return new Chromium(options, launched, product.slice(product.indexOf("/") + 1));
  }

  /** Starts to report pages. Listeners for browser events must be added before. */
  async startReportingPages() {
    const { browser } = this;
    browser.on("Target.attachedToTarget", (event) => this._onPageAttached(event));
    browser.on("Target.detachedFromTarget", ({ sessionId }) => {
      const page = [...this.pages.values()].find(({ session }) => session.id === sessionId);
      this._launched.connection.endSession(sessionId);
      if (!page) return;
      this.pages.delete(page.targetId);
      page.isClosed = true;
      page.documents.removeSession();
      if (this._frontPage === page) {
        // Without this, the engine would show the neighbouring tab.
        this._frontPage = undefined;
        this._scheduleSparePage();
        this._applyFrontPage().catch(() => undefined);
      }
      this._options.onPageClosed(page);
    });
    browser.on("Target.targetCrashed", ({ targetId, status }) => {
      const page = this.pages.get(targetId);
      page?.markAsLost(status === "crashed");
      if (page === this._helperPage) page?.navigate("Page.reload");
    });
    browser.post("Target.setDiscoverTargets", { discover: true });
    await browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page", exclude: false }, { exclude: true }],
    });
    this._helperPage = await this.newPage();
    this._windowId = await this._findWindowId(this._helperPage);
    await this._applyFrontPage();
  }

  /** Session of a blank page that no tab ever shows, for commands that the engine accepts only in a page. */
  get helperSession(): Session {
    return this._helperPage!.session;
  }

  async newPage(): Promise<Page> {
    const spare = this._sparePage;
    this._sparePage = undefined;
    this._scheduleSparePage();
    if (!spare || spare.isClosed) return this._createPage();
    if (spare.isLost) {
      this.closePage(spare);
      return this._createPage();
    }
    // The size may have changed since the spare page was created.
    this._options.layOut(spare);
    return spare;
  }

  /** Schedules the creation or removal of the spare page, which exists only while the user looks at the browser. */
  private _scheduleSparePage() {
    clearTimeout(this._sparePageTimer);
    const isWanted = this._frontPage !== undefined;
    if (isWanted === (this._sparePage !== undefined)) return;
    const change = isWanted ? this._createSparePage : this._closeSparePage;
    this._sparePageTimer = setTimeout(
      () => unawaited(change(), "browser"),
      isWanted ? sparePageDelayMs : sparePageLifetimeMs,
    );
    this._sparePageTimer.unref();
  }
  private _createSparePage = async () => {
    const page = await this._createPage();
    // Another spare page may have been created meanwhile, or the user may have left the browser.
    if (this._sparePage) this.closePage(page);
    else this._sparePage = page;
    this._scheduleSparePage();
  };
  private _closeSparePage = async () => {
    if (this._sparePage) this.closePage(this._sparePage);
    this._sparePage = undefined;
  };

  private async _createPage(): Promise<Page> {
    const { targetId } = await this.browser.send("Target.createTarget", { url: "about:blank", background: true });
    const page = this.pages.get(targetId) ?? (await new Promise<Page>((done) => this._pageWaiters.set(targetId, done)));
    // A navigation that starts before the page is set up would run without our scripts and events.
    await page.waitForCommands();
    return page;
  }

  closePage(page: Page) {
    this.browser.post("Target.closeTarget", { targetId: page.targetId });
  }

  /** Finds the page to which a frame belongs, by the frame's id. */
  findPageOfFrame(frame: string): Page | undefined {
    return this.pages.get(frame) ?? [...this.pages.values()].find(({ frameUrls }) => frameUrls.has(frame));
  }

  /**
   * Brings a page to the front, as the engine draws only that page. Undefined: brings the blank helper page to the
   * front, so that all tabs can rest.
   */
  async bringToFront(page: Page | undefined) {
    const old = this._frontPage;
    if (old === page) return;
    if (old) {
      old.isInFront = false;
      old.session.post("Emulation.setFocusEmulationEnabled", { enabled: false });
    }
    this._frontPage = page;
    this._scheduleSparePage();
    await this._applyFrontPage();
  }
  get frontPage() {
    return this._frontPage;
  }

  /** Sets the number of picture pixels per CSS pixel. */
  async setPixelRatio(ratio: number) {
    if (ratio === this._pixelRatio) return;
    this._pixelRatio = ratio;
    const { screenInfos } = await this.browser.send("Emulation.getScreenInfos");
    const screenId = screenInfos[0]?.id;
    if (screenId) await this.browser.send("Emulation.updateScreen", { screenId, devicePixelRatio: ratio });
  }

  /** Ends Chromium and lets it save its data first, as a killed Chromium loses its newest cookies. */
  async end() {
    this.browser.post("Browser.close");
    const timer = setTimeout(() => this._launched.process.kill("SIGKILL"), maxExitMs);
    await this._launched.exited;
    clearTimeout(timer);
  }

  private _onPageAttached({ sessionId, targetInfo }: EventOf<"Target.attachedToTarget">) {
    const { targetId, openerId, canAccessOpener } = targetInfo;
    const session = this._launched.connection.getSession(sessionId);
    const page = new Page(this._options.context, targetId, session, this.pages.get(openerId ?? ""), canAccessOpener);
    this.pages.set(targetId, page);
    this._options.layOut(page);
    this._options.onNewPage(page);
    // Replaces the blank first document. A popup of the same site would otherwise keep its script world, and start
    // scripts wouldn't run in the popup's first document.
    if (canAccessOpener) session.post("Runtime.evaluate", { expression: "document.open();document.close()" });
    session.post("Runtime.runIfWaitingForDebugger");
    this._pageWaiters.get(targetId)?.(page);
    this._pageWaiters.delete(targetId);
    // Brings the shown page to the front again, as the engine puts a popup in front of it.
    if (openerId && this._frontPage) unawaited(this._applyFrontPage(), "browser");
  }

  private async _findWindowId({ targetId }: Page): Promise<number> {
    return (await this.browser.send("Browser.getWindowForTarget", { targetId })).windowId;
  }

  private async _applyFrontPage() {
    const page = this._frontPage ?? this._helperPage;
    if (!page) return;
    // Minimizes the window while no page is shown, as it would otherwise animate a loading indicator that nobody sees.
    const windowState = this._frontPage ? "normal" : "minimized";
    this.browser.post("Browser.setWindowBounds", { windowId: this._windowId, bounds: { windowState } });
    // Keeps the page active. The engine would pause it, as the window is too small to show it.
    if (this._frontPage) page.session.post("Emulation.setFocusEmulationEnabled", { enabled: true });
    await page.session.send("Page.bringToFront");
    // Restores the size of the page, as the engine has just set it to that of the window.
    this._options.layOut(page);
    if (page !== this._frontPage || page.isInFront) return;
    page.isInFront = true;
    this._options.onPageInFront();
  }
}
