import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { mobileAgent } from "./agent.ts";
import { findChromium, howToInstall, versionOf } from "./executable.ts";
import { firstSize, type Launched, launch } from "./launcher.ts";
import { Page } from "./page.ts";
import type { EventOf, Session } from "./protocol.ts";

const patienceMs = 2000;
/** Delay before a spare page is created, as the page that has just come to the front needs the processor. */
const spareAfterMs = 1000;
/** Time to keep the spare page after the user has left the browser, as they may return soon and open a tab. */
const spareForMs = 60_000;

export interface ChromiumOptions {
  context: HostContext;
  proxyPort: number;
  /** Called for each new page before its first script runs. Must not wait. */
  onPage(page: Page): void;
  onPageClosed(page: Page): void;
  /** Called when the page in front begins to accept input. */
  onFront: () => void;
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
  private readonly _launched: Launched;
  private readonly _awaited = new Map<string, (page: Page) => void>();
  private _parking: Page | undefined;
  private _front: Page | undefined;
  /** Blank page for the next new tab. It is created in advance, as the start of its process takes most of the time. */
  private _spare: Page | undefined;
  private _spareTimer: NodeJS.Timeout | undefined;
  private _window = 0;
  private _ratio = firstSize.ratio;

  private constructor(options: ChromiumOptions, launched: Launched, version: string) {
    this._options = options;
    this._launched = launched;
    this.version = version;
    this.browser = launched.line.browser;
    this.ended = new Promise((done) => launched.line.onEnd(done));
  }

  static async start(options: ChromiumOptions): Promise<Chromium> {
    const { config, folder } = options.context;
    const path = findChromium(config.chromium);
    if (!path) throw new PlatformError("unsupported", howToInstall(config.chromium));
    const profile = join(folder, "browser");
    const known = await versionOf(path, profile);
    const agent = known && mobileAgent(known, config.device);
    const launched = await launch({ path, folder: profile, proxyPort: options.proxyPort, agent });
    const { product } = await launched.line.browser.send("Browser.getVersion");
    return new Chromium(options, launched, product.slice(product.indexOf("/") + 1));
  }

  /** Starts to report pages. Listeners for browser events must be added before. */
  async open() {
    const { browser } = this;
    browser.on("Target.attachedToTarget", (event) => this._attached(event));
    browser.on("Target.detachedFromTarget", ({ sessionId }) => {
      const page = [...this.pages.values()].find(({ session }) => session.id === sessionId);
      this._launched.line.endSession(sessionId);
      if (!page) return;
      this.pages.delete(page.target);
      page.isClosed = true;
      page.documents.forget();
      if (this._front === page) {
        // Without this, the engine would show the neighbouring tab.
        this._front = undefined;
        this._planSpare();
        this._bringToFront().catch(() => undefined);
      }
      this._options.onPageClosed(page);
    });
    browser.on("Target.targetCrashed", ({ targetId, status }) => {
      const page = this.pages.get(targetId);
      page?.lose(status === "crashed");
      if (page === this._parking) page?.go("Page.reload");
    });
    browser.post("Target.setDiscoverTargets", { discover: true });
    await browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page", exclude: false }, { exclude: true }],
    });
    this._parking = await this.newPage();
    this._window = await this._windowOf(this._parking);
    await this._bringToFront();
  }

  /** Session of a blank page that no tab ever shows, for commands that the engine accepts only in a page. */
  get helper(): Session {
    return this._parking!.session;
  }

  async newPage(): Promise<Page> {
    const spare = this._spare;
    this._spare = undefined;
    this._planSpare();
    if (!spare || spare.isClosed) return this._makePage();
    if (spare.isLost) {
      this.close(spare);
      return this._makePage();
    }
    // The size may have changed since the spare page was created.
    this._options.layOut(spare);
    return spare;
  }

  /** Schedules the creation or removal of the spare page, which exists only while the user looks at the browser. */
  private _planSpare() {
    clearTimeout(this._spareTimer);
    const isWanted = this._front !== undefined;
    if (isWanted === (this._spare !== undefined)) return;
    const change = isWanted ? this._makeSpare : this._dropSpare;
    this._spareTimer = setTimeout(() => unawaited(change(), "browser"), isWanted ? spareAfterMs : spareForMs);
    this._spareTimer.unref();
  }
  private _makeSpare = async () => {
    const page = await this._makePage();
    // Another spare page may have been created meanwhile, or the user may have left the browser.
    if (this._spare) this.close(page);
    else this._spare = page;
    this._planSpare();
  };
  private _dropSpare = async () => {
    if (this._spare) this.close(this._spare);
    this._spare = undefined;
  };

  private async _makePage(): Promise<Page> {
    const { targetId } = await this.browser.send("Target.createTarget", { url: "about:blank", background: true });
    const page = this.pages.get(targetId) ?? (await new Promise<Page>((done) => this._awaited.set(targetId, done)));
    // A navigation that starts before the page is set up would run without our scripts and events.
    await page.settled();
    return page;
  }

  close(page: Page) {
    this.browser.post("Target.closeTarget", { targetId: page.target });
  }

  /** Finds the page to which a frame belongs, by the frame's id. */
  pageOf(frame: string): Page | undefined {
    return this.pages.get(frame) ?? [...this.pages.values()].find(({ frames }) => frames.has(frame));
  }

  /**
   * Brings a page to the front, as the engine draws only that page. Undefined: brings the blank helper page to the
   * front, so that all tabs can rest.
   */
  async bringToFront(page: Page | undefined) {
    const old = this._front;
    if (old === page) return;
    if (old) {
      old.isInFront = false;
      old.session.post("Emulation.setFocusEmulationEnabled", { enabled: false });
    }
    this._front = page;
    this._planSpare();
    await this._bringToFront();
  }
  get front() {
    return this._front;
  }

  /** Sets the number of picture pixels per CSS pixel. */
  async setRatio(ratio: number) {
    if (ratio === this._ratio) return;
    this._ratio = ratio;
    const { screenInfos } = await this.browser.send("Emulation.getScreenInfos");
    const screenId = screenInfos[0]?.id;
    if (screenId) await this.browser.send("Emulation.updateScreen", { screenId, devicePixelRatio: ratio });
  }

  /** Ends Chromium and lets it save its data first, as a killed Chromium loses its newest cookies. */
  async end() {
    this.browser.post("Browser.close");
    const timer = setTimeout(() => this._launched.process.kill("SIGKILL"), patienceMs);
    await this._launched.exited;
    clearTimeout(timer);
  }

  private _attached({ sessionId, targetInfo }: EventOf<"Target.attachedToTarget">) {
    const { targetId, openerId, canAccessOpener } = targetInfo;
    const session = this._launched.line.session(sessionId);
    const page = new Page(this._options.context, targetId, session, this.pages.get(openerId ?? ""), canAccessOpener);
    this.pages.set(targetId, page);
    this._options.layOut(page);
    this._options.onPage(page);
    // Replaces the blank first document. A popup of the same site would otherwise keep its script world, and start
    // scripts wouldn't run in the popup's first document.
    if (canAccessOpener) session.post("Runtime.evaluate", { expression: "document.open();document.close()" });
    session.post("Runtime.runIfWaitingForDebugger");
    this._awaited.get(targetId)?.(page);
    this._awaited.delete(targetId);
    // Brings the shown page to the front again, as the engine puts a popup in front of it.
    if (openerId && this._front) unawaited(this._bringToFront(), "browser");
  }

  private async _windowOf({ target }: Page): Promise<number> {
    return (await this.browser.send("Browser.getWindowForTarget", { targetId: target })).windowId;
  }

  private async _bringToFront() {
    const page = this._front ?? this._parking;
    if (!page) return;
    // Minimizes the window while no page is shown, as it would otherwise animate a loading indicator that nobody sees.
    const windowState = this._front ? "normal" : "minimized";
    this.browser.post("Browser.setWindowBounds", { windowId: this._window, bounds: { windowState } });
    // Keeps the page active. The engine would pause it, as the window is too small to show it.
    if (this._front) page.session.post("Emulation.setFocusEmulationEnabled", { enabled: true });
    await page.session.send("Page.bringToFront");
    // Restores the size of the page, as the engine has just set it to that of the window.
    this._options.layOut(page);
    if (page !== this._front || page.isInFront) return;
    page.isInFront = true;
    this._options.onFront();
  }
}
