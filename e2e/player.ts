import { type Browser, chromium, type Locator, type Page } from "playwright-core";
import type { HostContext } from "../host/context.ts";
import { createSettings } from "../host/services/settings_file.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { type App, phone, startApp } from "./app.ts";
import { Fingers, type Point } from "./fingers.ts";
import { patience } from "./patience.ts";
import { Twin } from "./twin.ts";

/** Marks the app's tours as finished, as they would cover what a test wants to touch. */
export const toursSeen = [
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

interface Options {
  browser: string | Browser;
  size?: { width: number; height: number };
  settings?: Record<string, SettingValue>;
}

/**
 * Follows the messages between app and host about the web page: the text in the focused field, and which document is
 * shown.
 */
export function heardOf(page: Page) {
  const heard = { value: "", drawn: 0, shownFrom: Number.POSITIVE_INFINITY, shownAt: 0, onMissed: () => {} };
  page.on("websocket", (line) => {
    if (!line.url().includes("/pictures")) return;
    heard.drawn = 0;
    heard.shownFrom = Number.POSITIVE_INFINITY;
    line.on("framesent", ({ payload }) => {
      const request = JSON.parse(String(payload));
      if (request.is === "drawn") heard.drawn = request.picture;
      if (request.is === "show") heard.shownFrom = Number.POSITIVE_INFINITY;
    });
    line.on("framereceived", ({ payload }) => {
      const news = typeof payload === "string" ? JSON.parse(payload) : {};
      if (news.is === "focus") heard.value = news.field?.value ?? "";
      if (news.is === "missed") heard.onMissed();
      // A new document exists, but isn't on the screen yet.
      if (news.is === "listGone") heard.shownFrom = Number.POSITIVE_INFINITY;
      if (news.is === "document") Object.assign(heard, { shownFrom: news.from, shownAt: performance.now() });
    });
  });
  return heard;
}
/** Time that something must have been visible before the host accepts a press on it. */
const lookMs = 200;

/**
 * Waits until an element has a position. With many tabs, the picture may disappear again until the current tab is
 * known.
 */
async function boxOf(element: Locator) {
  for (;;) {
    await element.waitFor();
    const box = await element.boundingBox();
    if (box) return box;
  }
}

/** A user of the app's browser, who touches its pictures and reads its bars. */
export class Player {
  readonly app: App;
  readonly page: Page;
  readonly fingers: Fingers;
  readonly twin: Twin;
  private readonly _heard: ReturnType<typeof heardOf>;

  private constructor(app: App, fingers: Fingers, twin: Twin, heard: ReturnType<typeof heardOf>) {
    this.app = app;
    this.page = app.page;
    this.fingers = fingers;
    this.twin = twin;
    this._heard = heard;
  }

  /** Starts the app, opens its browser and logs in to the local game. */
  static async start({ browser, size = phone, settings = {} }: Options): Promise<Player> {
    const client = typeof browser === "string" ? await chromium.connect(browser) : browser;
    const app = await startApp({ browser: client, size, settings: { kuvo_showCases: toursSeen, ...settings } });
    try {
      return await Player._logIn(client, app);
    } catch (error) {
      await app.end();
      throw error;
    }
  }

  private static async _logIn(client: Browser, app: App): Promise<Player> {
    const { page } = app;
    await app.context.grantPermissions(["clipboard-read", "clipboard-write"]);
    const heard = heardOf(page);
    await page.getByRole("button", { name: "Browser", exact: true }).click();
    const twin = await Twin.of(client, app.folder, await boxOf(page.locator(".k-picture")));
    const player = new Player(app, await Fingers.on(page), twin, heard);
    await player.sees("Login");
    await player.write("input[type=password]", "kuvo");
    await player.tapIn("main button");
    await player.sees("Home");
    await twin.logIn();
    return player;
  }

  /** The title bar above the web page. */
  get bar(): Locator {
    return this.page.locator(".k-web:visible .k-title");
  }
  button(name: string | RegExp): Locator {
    return this.page.getByRole("button", { name, exact: true });
  }

  /** Text in the focused field of the web page. Dots for a password. */
  get typed(): string {
    return this._heard.value;
  }

  /**
   * Whether the picture of the web page looks the same as the page in an ordinary browser, apart from its sharpness.
   */
  async looksRight(): Promise<boolean> {
    const plain = (await this.twin.page.screenshot()).toString("base64");
    return this.page.evaluate(async (png) => {
      const bytes = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0));
      const pictures = [...document.querySelectorAll<HTMLCanvasElement>(".k-picture canvas")];
      const shown = pictures.find((one) => one.checkVisibility({ visibilityProperty: true }))!;
      const [one, other] = [shown, await createImageBitmap(new Blob([bytes]))].map((picture) => {
        const small = new OffscreenCanvas(40, 80).getContext("2d")!;
        small.imageSmoothingQuality = "high";
        small.drawImage(picture, 0, 0, 40, 80);
        return small.getImageData(0, 0, 40, 80).data;
      });
      return one!.every((shade, at) => Math.abs(shade - other![at]!) < 40);
    }, plain);
  }

  /** Whether this colour occurs anywhere in the picture of the web page. */
  hasColor(...color: [red: number, green: number, blue: number]): Promise<boolean> {
    return this.page.evaluate((wanted) => {
      const pictures = [...document.querySelectorAll<HTMLCanvasElement>(".k-picture canvas")];
      const { width, height } = pictures[0]!;
      return pictures.some((picture) => {
        if (!picture.checkVisibility({ visibilityProperty: true })) return false;
        const copy = new OffscreenCanvas(width, height).getContext("2d")!;
        copy.drawImage(picture, 0, 0, width, height);
        const { data } = copy.getImageData(0, 0, width, height);
        for (let at = 0; at < data.length; at += 4) {
          if (wanted.every((shade, part) => Math.abs(shade - data[at + part]!) < 24)) return true;
        }
        return false;
      });
    }, color);
  }

  async sees(title: string) {
    await this.bar.getByText(title, { exact: true }).waitFor();
  }

  /**
   * Taps the element that this selector finds in the web page on the screen. `path`: the page's address, if the
   * reference browser shows another one.
   */
  async tapIn(selector: string, path?: string) {
    await this.tapAt(await this.placeIn(selector, path));
  }
  /** Taps a point, and taps again if the host rejects the press because the page has just changed there. */
  async tapAt(place: Point) {
    const { fingers, page } = this;
    await fingers.tap(place);
    const { touches } = fingers;
    const again = async () => {
      await page.waitForTimeout(lookMs);
      if (fingers.touches === touches) await this.tapAt(place);
    };
    // Ignores errors, as the test may be over by then.
    this._heard.onMissed = () => void again().catch(() => undefined);
  }
  /** Waits until the newest document of the web page is on the screen. */
  async looks() {
    await this.page.locator(".k-web:visible .k-no-picture").waitFor({ state: "detached" });
    const heard = this._heard;
    const start = performance.now();
    while (heard.drawn < heard.shownFrom || performance.now() - heard.shownAt < lookMs) {
      if (performance.now() - start > patience) throw new Error("The page doesn't come to the screen");
      await this.page.waitForTimeout(20);
    }
  }
  /** Returns where an element of the web page lies now. Panels above the page may have moved it. */
  async placeIn(selector: string, path?: string): Promise<Point> {
    await this.looks();
    this.twin.corner = (await this.page.locator(".k-picture").locator("visible=true").last().boundingBox())!;
    return this.twin.place(selector, path);
  }

  /** Taps a field of the web page, types as soon as it has the focus, and waits until the text has arrived. */
  async write(selector: string, text: string) {
    await this.tapIn(selector);
    await this.page.locator(".k-web:visible .k-picture :focus").waitFor({ state: "attached" });
    await this.page.keyboard.type(text);
    const start = performance.now();
    while (!this.typed.includes(text) && !this.typed.includes("•".repeat(text.length))) {
      if (performance.now() - start > patience)
        throw new Error(`The page's field holds "${this.typed}" in place of "${text}"`);
      await this.page.waitForTimeout(20);
    }
  }

  /** Follows a link in the menu that all pages of the game have. */
  async goTo(title: string) {
    await this.tapIn(`nav a:text-is("${title}")`);
    await this.sees(title);
  }

  /** Opens a page of the game through the address dialog. */
  async open(path: string) {
    await this.bar.click();
    const field = this.page.getByRole("textbox", { name: "Browse URL" });
    await field.fill(`${this.twin.site}/${path}`);
    await field.press("Enter");
  }

  /** Swipes over the title bar: to the right to go back, to the left to go forward. */
  async swipeBar(by: number, at: Point = { x: 200, y: 25 }) {
    await this.fingers.swipe({ x: at.x - by / 2, y: at.y }, { x: at.x + by / 2, y: at.y });
  }

  /** Stops the host, changes settings and starts the host again. Waits until the client has reloaded itself. */
  async startAgain(settings: Record<string, SettingValue> = {}) {
    await this.app.kill();
    await createSettings({ folder: this.app.folder } as HostContext).putAll(Object.entries(settings));
    const anew = this.page.waitForEvent("load");
    await this.app.start();
    await anew;
  }

  async end() {
    await this.twin.close();
    await this.app.end();
  }
}
