import { type Browser, chromium, type Locator, type Page } from "playwright-core";
import { createSettingsStore } from "../host/services/settings_file.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { type App, phoneSize, startApp } from "./app.ts";
import { Fingers, type Point } from "./fingers.ts";
import { ReferenceBrowser } from "./reference_browser.ts";
import { maxWaitMs } from "./timeouts.ts";

/** Ids of all tours of the app. Tests store them as finished, because a tour would cover what they tap. */
export const finishedTourIds = [
  "webview_titleBar",
  "webview_closeButton",
  "tabs_quickMenuButton2",
  "tabs_newTabButton",
  "tabs_general2",
  "profile_check_button",
  "webview_tradesOptions",
  "webview_playPauseChain",
  "profile_bars",
  "profile_clock",
  "profile_kuvoBrowserButton",
  "war",
  "foreign_flagIcon",
  "foreign_moneyIcon",
  "foreign_expandIcon",
  "foreign_swipeToHide",
];

interface PlayerOptions {
  browserOrWebSocketUrl: string | Browser;
  size?: { width: number; height: number };
  settings?: Record<string, SettingValue>;
}

/**
 * Returns an object that is kept up to date from the live view's messages: the text in the web page's focused field,
 * whether it shows and focuses any, and from which picture on the newest document can be seen.
 */
export function trackLiveViewState(page: Page) {
  const state = {
    focusedWebFieldText: "",
    hasVisibleField: false,
    hasFocusedField: false,
    lastDrawnPicture: 0,
    firstPictureOfDocument: Number.POSITIVE_INFINITY,
    documentReceivedAt: 0,
    onPressMissed: () => {},
  };
  page.on("websocket", (webSocket) => {
    if (!webSocket.url().includes("/pictures")) return;
    state.lastDrawnPicture = 0;
    state.firstPictureOfDocument = Number.POSITIVE_INFINITY;
    webSocket.on("framesent", ({ payload }) => {
      const request = JSON.parse(String(payload));
      if (request.is === "drawn") state.lastDrawnPicture = request.picture;
      if (request.is === "show") state.firstPictureOfDocument = Number.POSITIVE_INFINITY;
    });
    webSocket.on("framereceived", ({ payload }) => {
      const message = typeof payload === "string" ? JSON.parse(payload) : {};
      if (message.is === "focus") state.focusedWebFieldText = message.field?.value ?? "";
      if (message.is === "focus") state.hasFocusedField = message.field !== null;
      if (message.is === "fields") state.hasVisibleField = message.fields.length > 0;
      if (message.is === "missed") state.onPressMissed();
      // The web page has moved on, and no picture shows the new document yet.
      if (message.is === "listGone") state.firstPictureOfDocument = Number.POSITIVE_INFINITY;
      if (message.is === "document")
        Object.assign(state, { firstPictureOfDocument: message.from, documentReceivedAt: performance.now() });
    });
  });
  return state;
}
/** Time that a control must have been visible before the host accepts a press on it. */
const pressAcceptanceDelayMs = 200;

/**
 * Waits until an element has a position on the screen, and returns it. With many tabs, the web page's picture may
 * disappear again until the app knows the current tab.
 */
async function waitForBoundingBox(element: Locator) {
  for (;;) {
    await element.waitFor();
    const box = await element.boundingBox();
    if (box) return box;
  }
}

/** A simulated user who has the app's browser open, taps in its web pages and reads its bars. */
export class Player {
  readonly app: App;
  readonly page: Page;
  readonly fingers: Fingers;
  readonly referenceBrowser: ReferenceBrowser;
  private readonly _liveViewState: ReturnType<typeof trackLiveViewState>;

  private constructor(
    app: App,
    fingers: Fingers,
    referenceBrowser: ReferenceBrowser,
    liveViewState: ReturnType<typeof trackLiveViewState>,
  ) {
    this.app = app;
    this.page = app.page;
    this.fingers = fingers;
    this.referenceBrowser = referenceBrowser;
    this._liveViewState = liveViewState;
  }

  /** Starts the app, opens its browser and logs in to the local game. */
  static async start({ browserOrWebSocketUrl, size = phoneSize, settings = {} }: PlayerOptions): Promise<Player> {
    const connectedBrowser =
      typeof browserOrWebSocketUrl === "string" ? await chromium.connect(browserOrWebSocketUrl) : browserOrWebSocketUrl;
    const app = await startApp({
      browserOrWebSocketUrl: connectedBrowser,
      size,
      settings: { kuvo_showCases: finishedTourIds, ...settings },
    });
    try {
      return await Player._openBrowserAndLogIn(connectedBrowser, app);
    } catch (error) {
      await app.end();
      throw error;
    }
  }

  private static async _openBrowserAndLogIn(browser: Browser, app: App): Promise<Player> {
    const { page } = app;
    await app.context.grantPermissions(["clipboard-read", "clipboard-write"]);
    const liveViewState = trackLiveViewState(page);
    await page.getByRole("button", { name: "Browser", exact: true }).click();
    const referenceBrowser = await ReferenceBrowser.create(
      browser,
      app.dataFolder,
      await waitForBoundingBox(page.locator(".k-picture")),
    );
    const player = new Player(app, await Fingers.create(page), referenceBrowser, liveViewState);
    await player.waitForTitle("Login");
    await player.typeIntoWebField("input[type=password]", "kuvo");
    await player.tapWebPageElement("main button");
    await player.waitForTitle("Home");
    await referenceBrowser.logIn();
    return player;
  }

  /** Closes the browser and enters the API key that the local game offers. */
  async enterLocalGameKey() {
    await this.getButton("Close browser").click();
    await this.getButton("Use the local game's key").click();
    await this.page.getByText("ZENDRA API USER LOADED").waitFor();
  }

  /** The title bar above the web page. */
  get browserTitleBar(): Locator {
    return this.page.locator(".k-web:visible .k-title");
  }
  getButton(name: string | RegExp): Locator {
    return this.page.getByRole("button", { name, exact: true });
  }

  /** Text in the focused field of the web page. Dots for a password. */
  get focusedWebFieldText(): string {
    return this._liveViewState.focusedWebFieldText;
  }

  /**
   * Whether the picture of the web page looks the same as the page in an ordinary browser, apart from its sharpness.
   */
  async matchesReferenceBrowserPicture(): Promise<boolean> {
    const referenceScreenshot = (await this.referenceBrowser.page.screenshot()).toString("base64");
    return this.page.evaluate(async (png) => {
      const bytes = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0));
      const pictures = [...document.querySelectorAll<HTMLCanvasElement>(".k-picture canvas")];
      const visibleCanvas = pictures.find((one) => one.checkVisibility({ visibilityProperty: true }))!;
      const [one, other] = [visibleCanvas, await createImageBitmap(new Blob([bytes]))].map((picture) => {
        const small = new OffscreenCanvas(40, 80).getContext("2d")!;
        small.imageSmoothingQuality = "high";
        small.drawImage(picture, 0, 0, 40, 80);
        return small.getImageData(0, 0, 40, 80).data;
      });
      return one!.every((shade, at) => Math.abs(shade - other![at]!) < 40);
    }, referenceScreenshot);
  }

  /** Whether this colour occurs anywhere in the picture of the web page. */
  isColorInPicture(...color: [red: number, green: number, blue: number]): Promise<boolean> {
    return this.page.evaluate((wanted) => {
      const pictures = [...document.querySelectorAll<HTMLCanvasElement>(".k-picture canvas")];
      const { width, height } = pictures[0]!;
      return pictures.some((picture) => {
        if (!picture.checkVisibility({ visibilityProperty: true })) return false;
        const canvasCopy = new OffscreenCanvas(width, height).getContext("2d")!;
        canvasCopy.drawImage(picture, 0, 0, width, height);
        const { data } = canvasCopy.getImageData(0, 0, width, height);
        for (let at = 0; at < data.length; at += 4) {
          if (wanted.every((shade, part) => Math.abs(shade - data[at + part]!) < 24)) return true;
        }
        return false;
      });
    }, color);
  }

  async waitForTitle(title: string) {
    await this.browserTitleBar.getByText(title, { exact: true }).waitFor();
  }

  /**
   * Taps an element of the web page that the app shows. `path`: the web page's path, if the reference browser shows
   * another one.
   */
  async tapWebPageElement(selector: string, path?: string) {
    await this.tapPointRetryingIfRejected(await this.getWebElementPointInApp(selector, path));
  }
  /** Taps a point, and taps again if the host rejects the press because the page has just changed there. */
  async tapPointRetryingIfRejected(point: Point) {
    const { fingers, page } = this;
    await fingers.tap(point);
    const { sentTouchEventCount: touchCountBefore } = fingers;
    const retryTap = async () => {
      await page.waitForTimeout(pressAcceptanceDelayMs);
      if (fingers.sentTouchEventCount === touchCountBefore) await this.tapPointRetryingIfRejected(point);
    };
    // Ignores errors, as the test may be over by then.
    this._liveViewState.onPressMissed = () => void retryTap().catch(() => undefined);
  }
  /**
   * Clicks an element of the web page with the mouse, and again if the host rejects the press. `path`: see
   * `tapWebPageElement`.
   */
  async clickWebPageElement(selector: string, { path, button }: { path?: string; button?: "right" | "middle" } = {}) {
    const { x, y } = await this.getWebElementPointInApp(selector, path);
    const click = () => this.page.mouse.click(x, y, button && { button });
    const retryClick = () => this.page.waitForTimeout(pressAcceptanceDelayMs).then(click);
    // Ignores errors, as the test may be over by then.
    this._liveViewState.onPressMissed = () => void retryClick().catch(() => undefined);
    await click();
  }
  /** Waits until the newest document of the web page is on the screen. */
  async waitUntilNewestDocumentShown() {
    await this.page.locator(".k-web:visible .k-no-picture").waitFor({ state: "detached" });
    const state = this._liveViewState;
    const start = performance.now();
    while (
      state.lastDrawnPicture < state.firstPictureOfDocument ||
      performance.now() - state.documentReceivedAt < pressAcceptanceDelayMs
    ) {
      if (performance.now() - start > maxWaitMs) throw new Error("The page doesn't come to the screen");
      await this.page.waitForTimeout(20);
    }
  }
  /**
   * Returns the middle of a web page's element on the app's screen, where panels above the page may have moved it.
   * `path`: see `tapWebPageElement`.
   */
  async getWebElementPointInApp(selector: string, path?: string): Promise<Point> {
    await this.waitUntilNewestDocumentShown();
    this.referenceBrowser.pictureCornerInApp = (await this.page
      .locator(".k-picture")
      .locator("visible=true")
      .last()
      .boundingBox())!;
    return this.referenceBrowser.getWebElementPointInApp(selector, path);
  }

  /** Taps a field of the web page, types as soon as it has the focus, and waits until the text has arrived. */
  async typeIntoWebField(selector: string, text: string) {
    const waitForFieldState = async (name: "hasVisibleField" | "hasFocusedField") => {
      const start = performance.now();
      while (!this._liveViewState[name]) {
        if (performance.now() - start > maxWaitMs) throw new Error(`The page's field is missing: ${name}`);
        await this.page.waitForTimeout(20);
      }
    };
    // The page may draw the field late.
    await waitForFieldState("hasVisibleField");
    await this.tapWebPageElement(selector);
    // The app's own field has the focus sooner, even if the host has rejected the press. The text would then be lost.
    await waitForFieldState("hasFocusedField");
    await this.page.locator(".k-web:visible .k-picture :focus").waitFor({ state: "attached" });
    await this.page.keyboard.type(text);
    const start = performance.now();
    while (!this.focusedWebFieldText.includes(text) && !this.focusedWebFieldText.includes("•".repeat(text.length))) {
      if (performance.now() - start > maxWaitMs)
        throw new Error(`The page's field holds "${this.focusedWebFieldText}" in place of "${text}"`);
      await this.page.waitForTimeout(20);
    }
  }

  /** Follows a link in the menu that all pages of the game have. */
  async followGameMenuLink(title: string) {
    await this.tapWebPageElement(`nav a:text-is("${title}")`);
    await this.waitForTitle(title);
  }

  /** Opens a page of the game through the address dialog. */
  async openGamePath(path: string) {
    await this.browserTitleBar.click();
    const field = this.page.getByRole("textbox", { name: "Browse URL" });
    await field.fill(`${this.referenceBrowser.siteUrl}/${path}`);
    await field.press("Enter");
  }

  /** Swipes over the title bar: to the right to go back, to the left to go forward. */
  async swipeTitleBar(distance: number, middle: Point = { x: 200, y: 25 }) {
    await this.fingers.swipe({ x: middle.x - distance / 2, y: middle.y }, { x: middle.x + distance / 2, y: middle.y });
  }

  /** Stops the host, changes settings and starts the host again. Waits until the client has reloaded itself. */
  async restartWithSettings(settings: Record<string, SettingValue> = {}) {
    await this.app.killHost();
    await createSettingsStore({ folder: this.app.dataFolder }).putAll(Object.entries(settings));
    await Promise.all([this.page.waitForEvent("load"), this.app.startHostAgain()]);
  }

  async end() {
    await this.referenceBrowser.close();
    await this.app.end();
  }
}
