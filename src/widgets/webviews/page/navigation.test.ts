/*
 * Drives `PageNavigationPolicy` as the engine does, through its `webView.navigate` handler, and
 * calls its dialog and lock checks directly. Each test starts with a new platform, script list and
 * policy, and with a plain object in place of the tab's page. As false from the handler means
 * either refused or taken over, the tests also look at `loadUrl`, dialogs, toasts and opened apps.
 * Requests for web addresses pass the lock check first and so need a `WebViewProvider` mock; one
 * that finds no tab switches the lock off.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, the } from "../../../config/registry.ts";
import { Navigation } from "../../../providers/navigation.ts";
import { UserScriptModel } from "../../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../../providers/userscripts/user_scripts_provider.ts";
import { registerMock } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { PageNavigationPolicy } from "./navigation.ts";
import { TabAddressReporter } from "./tab_address_reporter.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

const cityUrl = "https://a.test/city.php";
const gymUrl = "https://a.test/gym.php";
let platform: TestPlatform;
let scriptsProvider: UserScriptsProvider;
let page: Pick<WebViewFullState, "currentUrl" | "hasLoadedPage" | "loadUrl"> & Record<string, unknown>;
let navigation: PageNavigationPolicy;

beforeEach(async () => {
  platform = await createTestPlatform();
  scriptsProvider = new UserScriptsProvider(() => [], { retryMs: 0, firstSaveDelayMs: 0 });
  provide("UserScriptsProvider", () => scriptsProvider);
  provide("Navigation", () => new Navigation());
  page = {
    properties: { tabUid: "1" },
    historyReporter: new TabAddressReporter("1"),
    currentUrl: "",
    hasLoadedPage: true,
    loadUrl: vi.fn(),
    setRequestedUrl: () => undefined,
    countOpenedPage: () => undefined,
  };
  // The policy keeps a reference to this object, so a test can still replace `loadUrl`,
  // `currentUrl` or `countOpenedPage` afterwards.
  navigation = new PageNavigationPolicy(page as unknown as WebViewFullState);
});
afterEach(() => platform.end());

function addScript(name: string, match: string, code = "") {
  const source = `// ==UserScript==\n// @name ${name}\n// @match ${match}\n// @run-at document-start\n// ==/UserScript==\n${code}`;
  const script = UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(source));
  scriptsProvider.addUserScriptByModel(script);
  return script;
}
const navigateByPage = (url: string) =>
  navigation.engineRequestHandlers["webView.navigate"]!({ url, isMainFrame: true } as never);

test("opens the userscript dialog for a script file, with the script that is already installed from there", () => {
  const script = addScript("one", "*");
  script.url = "https://a.test/one.user.js";
  const openDialogFor = (url: string) =>
    navigation.openDialogIfUserScript(url) && the("Navigation").dialogs.at(-1)?.props;
  expect(openDialogFor("https://a.test/one.user.js")).toEqual({ script, url: script.url });
  expect(openDialogFor("https://a.test/two.user.js")).toEqual({ script: undefined, url: "https://a.test/two.user.js" });
  expect(openDialogFor("https://a.test/one.js")).toBe(false);
});

test("opens a userscript file after a tap, one at a time, and asks first without a tap", async () => {
  const shownToasts = recordToasts((toast) => toast);
  registerMock("WebViewProvider", { getTabByUid: () => undefined });
  // The policy only calls `loadUrl` for an accepted script file, so the mock passes the address on
  // to the method that opens the dialog.
  page.loadUrl = vi.fn((url: string) => void navigation.openDialogIfUserScript(url));
  const navigateToScript = (name: string, byTap: boolean) =>
    navigation.engineRequestHandlers["webView.navigate"]!({
      url: `https://a.test/${name}.user.js`,
      isMainFrame: true,
      method: "GET",
      byTap,
    });
  // Both requests return false at once, as the handler doesn't wait for the user's answer. The
  // second one adds no further question.
  for (const name of ["1", "2"]) expect(await navigateToScript(name, false)).toBe(false);
  expect([the("Navigation").dialogs, shownToasts.map(({ text }) => text)]).toEqual([
    [],
    ["This page wants to add a script: a.test"],
  ]);
  // Script 3 opens the dialog. Script 4 is ignored in spite of its tap, because
  // `UserScriptsAddDialog` is then already among the dialogs.
  for (const name of ["3", "4"]) await navigateToScript(name, true);
  expect(the("Navigation").dialogs.map(({ props }) => props)).toEqual([{ url: "https://a.test/3.user.js" }]);
});

test("opens pages by https, and leaves an address within an address unchanged", async () => {
  registerMock("WebViewProvider", { getTabByUid: () => undefined });
  expect(await navigateByPage("https://a.test/?next=http://b.test/")).toBe(true);
  expect(await navigateByPage("http://a.test/?next=http://b.test/")).toBe(false);
  expect(page.loadUrl).toHaveBeenCalledWith("https://a.test/?next=http://b.test/");
});

test("counts the pages that the user opens by a tap, not a web page's own redirects", () => {
  registerMock("WebViewProvider", { getTabByUid: () => undefined });
  const countOpenedPage = vi.fn();
  page.countOpenedPage = countOpenedPage;
  for (const byTap of [true, false])
    navigation.engineRequestHandlers["webView.navigate"]!({ url: gymUrl, isMainFrame: true, method: "GET", byTap });
  expect(countOpenedPage).toHaveBeenCalledTimes(1);
});

test("opens another app after a tap in the web page, and asks first without a tap", async () => {
  const shownToasts = recordToasts((toast) => toast);
  const navigateTo = (url: string, byTap: boolean) =>
    navigation.engineRequestHandlers["webView.navigate"]!({ url, isMainFrame: true, method: "GET", byTap });
  // A `mailto:` address branches off before the lock check, so this test needs no
  // `WebViewProvider`.
  expect(await navigateTo("mailto:a@b.test", true)).toBe(false);
  await navigateTo("mailto:c@d.test", false);
  // Sends another request while the question about the last one is still open. The new request is ignored.
  await navigateTo("mailto:e@f.test", false);
  expect(platform.deviceCalls.openedUrls).toEqual(["mailto:a@b.test"]);
  expect(shownToasts.map(({ text }) => text)).toEqual(["This page wants to open another app: mailto:"]);
  // The handler has long returned false by now. Accepting lets the pending question go on
  // asynchronously, so the test has to poll for the opened address.
  shownToasts[0]!.action!.run();
  await expect.poll(() => platform.deviceCalls.openedUrls).toEqual(["mailto:a@b.test", "mailto:c@d.test"]);
});

test("keeps a fully locked tab on its page while the tab is visible", () => {
  const settings = { lockedTabsNavigationExceptions: [[cityUrl, gymUrl]], showTabLockWarnings: false };
  const tab = { tabUid: "1", isLocked: true, isLockFull: true };
  const browser = { getTabByUid: () => tab, isTabUidActive: () => true };
  registerMock("SettingsProvider", settings);
  registerMock("WebViewProvider", browser);
  page.currentUrl = `${cityUrl}?page=1`;
  const isRefused = (url: string) => navigation.refuseIfFullyLocked(url);
  // The first address differs from the current one only in query and fragment, which the lock
  // permits. The gym has another path, but the exception pair joins it with the city page.
  expect([`${cityUrl}?page=2#end`, gymUrl].map(isRefused)).toEqual([false, false]);
  // The last address has the same path as the current page but another origin, so it counts as a
  // different page.
  expect(["https://a.test/", "https://b.test/", "https://b.test/city.php"].map(isRefused)).toEqual([true, true, true]);
  browser.isTabUidActive = () => false;
  expect(isRefused("https://a.test/")).toBe(false);
});

test("shows the lock warning at once and again after 3 seconds, even if the app's clock is corrected", () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const toasts = recordToasts(({ text }) => text);
  registerMock("SettingsProvider", { lockedTabsNavigationExceptions: [], showTabLockWarnings: true });
  const tab = { isLocked: true, isLockFull: true };
  registerMock("WebViewProvider", { getTabByUid: () => tab, isTabUidActive: () => true });
  page.currentUrl = cityUrl;
  // The attempts come 0, 2,100, 2,999 and 3,000 ms after the first on the monotonic clock, so only
  // the first and last reach the interval. The app's clock jumps 900 ms ahead before the second
  // attempt, which would make 2,100 look like 3,000 if the policy used that clock.
  const toastCounts = [0, 2_100, 899, 1].map((wait) => {
    vi.advanceTimersByTime(wait);
    clock.step(wait === 2_100 ? 900 : -60_000);
    navigation.refuseIfFullyLocked(gymUrl);
    return toasts.length;
  });
  vi.useRealTimers();
  expect(toastCounts).toEqual([1, 1, 1, 2]);
});
