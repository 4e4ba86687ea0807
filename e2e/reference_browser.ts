import type { Browser, Page } from "playwright-core";
import { readLastGamePort } from "../host/local_game.ts";
import { createContext } from "./browser.ts";
import type { Point } from "./fingers.ts";

/**
 * An ordinary browser of the same size with the same page of the local game. It tells tests how the app's picture
 * should look, and where elements lie in it.
 */
export class ReferenceBrowser {
  readonly page: Page;
  /** Address of the game's website, without "/" at its end. */
  readonly siteUrl: string;
  /** Top left corner of the web page's picture on the app's screen. Panels of the app can move it down. */
  pictureCornerInApp: Point;

  private constructor(page: Page, site: string, corner: Point) {
    this.page = page;
    this.siteUrl = site;
    this.pictureCornerInApp = corner;
  }

  /** `box`: position and size of the picture in the app. */
  static async create(browser: Browser, folder: string, box: { x: number; y: number; width: number; height: number }) {
    const viewport = { width: Math.round(box.width), height: Math.round(box.height) };
    const context = await createContext(browser, { viewport, hasTouch: true, isMobile: true });
    const page = await context.newPage();
    const site = `http://www.zendra.localhost:${await readLastGamePort(folder)}`;
    await page.goto(`${site}/`);
    return new ReferenceBrowser(page, site, box);
  }

  /** Address at which tests control the local game. */
  get gameControlUrl() {
    return `http://127.0.0.1:${new URL(this.siteUrl).port}/control`;
  }

  async logIn() {
    await this.page.getByLabel("Password").fill("kuvo");
    await this.page.getByRole("button", { name: "Log in" }).click();
    await this.page.getByText("Log out").waitFor();
  }

  /**
   * Opens `path` if given. Returns the middle of an element as it lies on the app's screen, provided that the app shows
   * the same page.
   */
  async getWebElementPointInApp(selector: string, path?: string): Promise<Point> {
    if (path !== undefined) await this.page.goto(`${this.siteUrl}/${path}`);
    const box = await this.page.locator(selector).first().boundingBox();
    if (!box) throw new Error(`The page has no ${selector}`);
    return {
      x: this.pictureCornerInApp.x + box.x + box.width / 2,
      y: this.pictureCornerInApp.y + box.y + box.height / 2,
    };
  }

  close() {
    return this.page.context().close();
  }
}
