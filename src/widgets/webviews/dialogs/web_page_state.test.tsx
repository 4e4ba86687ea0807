import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { registerAndInitInstance } from "../../../config/registry.ts";
import type { WebViewEvent } from "../../../platform/web_views.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { ThemeProvider } from "../../../providers/theme_provider.ts";
import { resetControllersForTest } from "../../../providers/web_view/web_view_controller.ts";
import { WebPageOutsideTabsState } from "./web_page_state.ts";

let platform: TestPlatform;
const webViews = {
  getInstallationAdvice: vi.fn(),
  create: vi.fn(),
  dispose: vi.fn(async () => undefined),
  getHtml: vi.fn(),
  loadUrl: vi.fn(),
  reload: vi.fn(),
};

beforeEach(async () => {
  vi.clearAllMocks();
  platform = await createTestPlatform();
  Object.defineProperty(platform, "webViews", { value: webViews });
  webViews.getInstallationAdvice.mockResolvedValue(null);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("ThemeProvider", new ThemeProvider());
});
afterEach(async () => {
  resetControllersForTest();
  await platform.end();
});

test("reports success only when a document contains the word in quotes", async () => {
  const onSuccess = vi.fn();
  const page = new WebPageOutsideTabsState("https://game.test/captcha", { onSuccessWordInHtml: onSuccess });
  const loadDocument = async (html: string | null) => {
    webViews.getHtml.mockResolvedValueOnce(html);
    const event: WebViewEvent = { viewId: page.controller.id, is: "loadStop", url: "https://game.test/captcha" };
    platform.context.emitToHostAndClient("webView", event);
    await new Promise((done) => setTimeout(done));
    return onSuccess.mock.calls.length;
  };
  expect([
    await loadDocument(null),
    await loadDocument("<p>No success yet</p>"),
    await loadDocument('{"success":true}'),
  ]).toEqual([0, 0, 1]);
  page.dispose();
});

test("creates no view after an early close, and shows how to install a missing engine", async () => {
  new WebPageOutsideTabsState("https://game.test/").dispose();
  webViews.getInstallationAdvice.mockResolvedValueOnce(null).mockResolvedValueOnce("Install Chromium");
  const secondPage = new WebPageOutsideTabsState("https://game.test/");
  const thirdPage = new WebPageOutsideTabsState("https://game.test/");
  await expect.poll(() => thirdPage.errorMessage).toBe("Install Chromium");
  expect(webViews.create.mock.calls.map(([view]) => view)).toEqual([secondPage.controller.id]);
  secondPage.dispose();
  thirdPage.dispose();
});

test("loads an address that is requested while the view is being created", async () => {
  const viewCreation = Promise.withResolvers<void>();
  webViews.create.mockReturnValueOnce(viewCreation.promise);
  const page = new WebPageOutsideTabsState("https://game.test/first");
  await expect.poll(() => webViews.create.mock.calls.length).toBe(1);
  page.loadUrl("https://game.test/second");
  await new Promise((done) => setTimeout(done));
  expect(webViews.loadUrl).not.toHaveBeenCalled();
  viewCreation.resolve();
  await expect.poll(() => webViews.loadUrl.mock.calls).toEqual([[page.controller.id, "https://game.test/second"]]);
  page.dispose();
});

test("reloads a crashing web page at most twice", () => {
  const page = new WebPageOutsideTabsState("https://game.test/");
  const emitEvent = (event: object) =>
    platform.context.emitToHostAndClient("webView", { viewId: page.controller.id, ...event } as never);
  for (let crash = 0; crash < 3; crash++) emitEvent({ is: "rendererGone", didCrash: true });
  expect([webViews.reload.mock.calls.length, page.errorMessage]).toEqual([2, expect.stringContaining("crashes")]);
  // Simulates that the user loads the web page again.
  emitEvent({ is: "loadStart", url: "https://game.test/" });
  expect(page.errorMessage).toBeNull();
  page.dispose();
});

test("requests the pending address again on a reload, not the previous one", async () => {
  const page = new WebPageOutsideTabsState("https://game.test/first");
  await expect.poll(() => webViews.create.mock.calls.length).toBe(1);
  page.loadUrl("https://game.test/second");
  page.reload();
  await expect
    .poll(() => webViews.loadUrl.mock.calls.map(([, url]) => url))
    .toEqual(Array(2).fill("https://game.test/second"));
  platform.context.emitToHostAndClient("webView", {
    viewId: page.controller.id,
    is: "loadStart",
    url: "https://game.test/second",
  } as never);
  page.reload();
  await expect.poll(() => webViews.reload.mock.calls.length).toBe(1);
  page.dispose();
});
