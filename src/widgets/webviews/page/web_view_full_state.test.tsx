import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, registerAndInitInstance, the } from "../../../config/registry.ts";
import type { OtherProfileKuvo } from "../../../models/profile/other_profile_kuvo.ts";
import { PlatformError } from "../../../platform/platform_error.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { loadSavedSeries } from "../../../providers/chain/saved_series.ts";
import { Navigation } from "../../../providers/navigation.ts";
import { OwnStatusController } from "../../../providers/own_status/own_status_controller.ts";
import { QuickItemsProvider } from "../../../providers/quick_items/quick_items_provider.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { ThemeProvider } from "../../../providers/theme_provider.ts";
import { UserController } from "../../../providers/user_controller.ts";
import { VaultProvider } from "../../../providers/vault/vault_provider.ts";
import { TerminalProvider } from "../../../providers/web_view/terminal_provider.ts";
import { resetControllersForTest } from "../../../providers/web_view/web_view_controller.ts";
import { WebViewProvider } from "../../../providers/web_view/web_view_provider.ts";
import { getAttackUrl, getGameUrl } from "../../../services/open_link.ts";
import { registerMock } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { pageModuleCreators } from "../tools/page_modules.ts";
import { WebViewFullView } from "./web_view_full.tsx";
import { WebViewFullState } from "./web_view_full_state.ts";

const [cityPath, gymPath] = ["city.php", "gym.php"];
let platform: TestPlatform;
let page: WebViewFullState;
/** The document that the engine shows. Scripts run in it, whichever page they were meant for. */
let shownDocument: { readyState: DocumentReadyState; window: object };
let scriptRuns: { readyState: DocumentReadyState; source: string }[];
const webViews = {
  getInstallationAdvice: vi.fn(async (): Promise<string | null> => null),
  prewarm: async () => undefined,
  create: vi.fn(async () => undefined),
  dispose: async () => undefined,
  tryToClosePage: vi.fn(async () => true),
  getOpenDialog: async () => null,
  answerDialog: vi.fn(async () => undefined),
  setSettings: vi.fn(async () => undefined),
  pause: async () => undefined,
  clearMatches: vi.fn(async () => undefined),
  resume: vi.fn(async () => undefined),
  resumeAllTabs: async () => undefined,
  loadUrl: vi.fn(async (_view: string, _url: string) => undefined),
  reload: vi.fn(async () => undefined),
  restoreScroll: vi.fn(async () => undefined),
  getReplacedUrls: vi.fn(async (): Promise<string[]> => []),
  getUrl: vi.fn(async (view: string): Promise<string | null> => (view === "gone on" ? getGameUrl(gymPath) : null)),
  async evaluate(_view: string, source: string) {
    scriptRuns.push({ readyState: shownDocument.readyState, source });
    if (!/isServed|^document\.readyState/.test(source)) return null;
    return new Function("window", "document", `return ${source}`)(shownDocument.window, shownDocument);
  },
};

beforeEach(async () => {
  vi.clearAllMocks();
  shownDocument = { readyState: "complete", window: {} };
  scriptRuns = [];
  platform = await createTestPlatform();
  Object.defineProperty(platform, "webViews", { value: webViews });
  provide("Navigation", () => new Navigation());
  provide("SettingsProvider", () => new SettingsProvider());
  provide("ThemeProvider", () => new ThemeProvider());
  provide("UserController", () => new UserController());
  provide("QuickItemsProvider", () => new QuickItemsProvider("own"));
  provide("VaultProvider", () => new VaultProvider());
  provide("OwnStatusController", () => new OwnStatusController());
  provide("TerminalProvider", () => new TerminalProvider());
  provide("WebViewPageFactory", () => ({
    create(properties) {
      page = new WebViewFullState(properties, pageModuleCreators);
      return page;
    },
  }));
  registerAndInitInstance("WebViewProvider", new WebViewProvider()).addTab({ url: getGameUrl(cityPath) });
  await expect.poll(() => page.controller).not.toBeNull();
});
afterEach(async () => {
  page.dispose();
  resetControllersForTest();
  await platform.end();
});

const emitLoadEvent = (is: "loadStart" | "loadStop", path: string) =>
  platform.context.emitToHostAndClient("webView", { viewId: page.engineViewLifecycle.id!, is, url: getGameUrl(path) });
const chainingPayload = {
  attackIdList: ["11", "12"],
  attackNameList: ["A", "B"],
  attackNotesList: ["", ""],
  attackNotesColorList: ["", ""],
  showNotes: false,
  showBlankNotes: false,
  showOnlineFactionWarning: false,
};
const waitForEvents = () => new Promise((done) => setTimeout(done, 20));

test.each(["loading", "interactive"] as const)(
  "runs all scripts on a page that is opened right after another one, while that is still %s",
  async (readyState) => {
    emitLoadEvent("loadStart", cityPath);
    emitLoadEvent("loadStop", cityPath);
    // Shows the next document, in which scripts meant for the first page already run.
    shownDocument = { readyState, window: {} };
    await waitForEvents();
    emitLoadEvent("loadStart", gymPath);
    shownDocument.readyState = "complete";
    emitLoadEvent("loadStop", gymPath);
    await waitForEvents();
    const barsScriptRuns = scriptRuns.filter(({ source }) => source.includes("running.barsRedirect"));
    expect(barsScriptRuns.map(({ readyState }) => readyState)).toContain("complete");
  },
);

test("skips a target in hospital when a series starts, also if its page is replaced, but not when it continues", async () => {
  the("SettingsProvider").changeTargetSkippingAll(true);
  the("SettingsProvider").changeTargetSkippingFirst(true);
  const profile = { statusColor: "red" } as OtherProfileKuvo;
  registerMock("ProfileCache", { getProfile: async (id) => (id === 11 ? profile : new ApiError()) });
  const browser = the("WebViewProvider");
  browser.addTab({ url: getAttackUrl("11"), chainingPayload });
  await new Promise((done) => setTimeout(done, 200));
  expect(webViews.loadUrl).not.toHaveBeenCalled();
  browser.convertToChainingBrowser(chainingPayload);
  const mainPage = browser.tabList[0]!.webView as WebViewFullState;
  mainPage.engineViewLifecycle.rebuildTab();
  await expect.poll(() => webViews.loadUrl.mock.calls.map(([, url]) => url)).toEqual([getAttackUrl("12")]);
});

test("ends a series an hour after the last attack, even if a crashed page was replaced meanwhile", async () => {
  onTestFinished(() => clock.reset());
  the("SettingsProvider").changeTargetSkippingAll(false);
  const browser = the("WebViewProvider");
  // Keeps the value observed, as the tab strip does. An observed value that misses a change stays outdated.
  onTestFinished(autorun(() => browser.tabList[0]!.isChainingBrowser));
  const openCityAfterMinutes = (minutes: number) => {
    clock.step(minutes * 60_000);
    emitLoadEvent("loadStart", cityPath);
    return [page.attackNavigator.series !== null, browser.tabList[0]!.isChainingBrowser];
  };
  browser.convertToChainingBrowser(chainingPayload);
  expect(openCityAfterMinutes(40)).toEqual([true, true]);
  page.nextChainAttack();
  page.engineViewLifecycle.rebuildTab();
  await expect.poll(() => page.controller).not.toBeNull();
  expect((await loadSavedSeries())?.attackNameList).toEqual(["B"]);
  expect(openCityAfterMinutes(59)).toEqual([true, true]);
  expect(openCityAfterMinutes(2)).toEqual([false, false]);
  await expect.poll(loadSavedSeries).toBeNull();
});

test("keeps an open menu open when a page loads", async () => {
  const browser = the("WebViewProvider");
  browser.browserShowInForeground = true;
  browser.verticalMenuOpen();
  for (const url of [cityPath, gymPath]) {
    emitLoadEvent("loadStart", url);
    expect(browser.verticalMenuIsOpen).toBe(true);
  }
});

test("ends the web page's full screen before the user can go back to the previous page", async () => {
  const browser = the("WebViewProvider");
  const previousUrl = getGameUrl(gymPath);
  Object.assign(browser.tabList[0]!, { historyBack: [previousUrl] });
  for (const goBack of [browser.closeFindBarMenuOrFullScreen, browser.tryGoBack]) {
    const viewId = page.engineViewLifecycle.id!;
    platform.context.emitToHostAndClient("webView", { viewId, is: "fullScreen", isFullScreen: true });
    expect(goBack()).toBe(true);
  }
  expect(scriptRuns.filter(({ source }) => source.includes("exitFullscreen"))).toHaveLength(2);
  expect(browser.closeFindBarMenuOrFullScreen()).toBe(false);
  expect(webViews.loadUrl).not.toHaveBeenCalled();
  browser.tryGoBack();
  await expect.poll(() => webViews.loadUrl.mock.calls.map(([, url]) => url)).toEqual([previousUrl]);
});

test("shows the page's title again when the memory display is switched off", () => {
  const settings = the("SettingsProvider");
  settings.showMemoryInWebview = true;
  page.toggleAppMemoryUseDisplay();
  expect(page.isAppMemoryUseShown).toBe(true);
  settings.showMemoryInWebview = false;
  expect(page.isAppMemoryUseShown).toBe(false);
});

test("reloads a lost page when the user returns to it, but not one that only responds late", async () => {
  webViews.getUrl.mockRejectedValueOnce(new PlatformError("timeout", "webViews.getUrl took too long"));
  await page.resumeThisWebview();
  await waitForEvents();
  expect(webViews.loadUrl).not.toHaveBeenCalled();
  await page.resumeThisWebview();
  await expect.poll(() => webViews.loadUrl.mock.calls.length).toBe(1);
});

test("opens the requested page after a restart of the host", async () => {
  webViews.loadUrl.mockRejectedValueOnce(new PlatformError("gone", "The host was started anew"));
  emitLoadEvent("loadStop", cityPath);
  page.loadUrl(getGameUrl(gymPath));
  const { tabList } = the("WebViewProvider");
  await expect.poll(() => tabList).toMatchObject([{ url: getGameUrl(gymPath), historyBack: [getGameUrl(cityPath)] }]);
});

test("resumes a view that was paused before the app was reloaded", async () => {
  const adoptedPage = new WebViewFullState(page.properties, pageModuleCreators, "a view of before");
  // Simulates that the tab becomes visible while the view is still being connected.
  await adoptedPage.resumeThisWebview();
  await expect.poll(() => webViews.resume.mock.calls).toContainEqual(["a view of before"]);
  adoptedPage.dispose();
});

test("starts the page's tools if the app was reloaded while the page was loading", async () => {
  shownDocument.readyState = "interactive";
  const onLoadStart = vi.fn();
  const adoptedPage = new WebViewFullState(page.properties, [() => ({ onLoadStart })], "gone on");
  await expect.poll(() => onLoadStart.mock.calls).toEqual([[getGameUrl(gymPath)]]);
  adoptedPage.dispose();
});

test.each([
  ["keeps the previous one in its history", [], [cityPath]],
  ["drops the previous one if that has led there by itself", [cityPath], []],
])(
  "continues with the page that a tab opened during a reload of the app, and %s",
  async (_, replacedPaths, historyPaths) => {
    webViews.getReplacedUrls.mockResolvedValueOnce(replacedPaths.map(getGameUrl));
    page.dispose();
    page = new WebViewFullState(page.properties, pageModuleCreators, "gone on");
    await expect.poll(() => page.currentUrl).toBe(getGameUrl(gymPath));
    emitLoadEvent("loadStop", gymPath);
    expect(webViews.clearMatches).toHaveBeenCalledWith("gone on");
    expect(webViews.loadUrl).not.toHaveBeenCalled();
    expect(the("WebViewProvider").tabList).toMatchObject([
      { url: getGameUrl(gymPath), historyBack: historyPaths.map(getGameUrl) },
    ]);
  },
);

test("applies settings that were changed during a reload of the app", async () => {
  the("SettingsProvider").changeAndroidBrowserTextZoom(150);
  page.dispose();
  shownDocument.window = { __zendrakuvo: { isServed: true } };
  page = new WebViewFullState(page.properties, pageModuleCreators, "gone on");
  await expect.poll(() => scriptRuns.some(({ source }) => source.includes("running.barsRedirect"))).toBe(true);
  expect(webViews.setSettings).toHaveBeenCalledWith("gone on", expect.objectContaining({ textZoom: 150 }));
});

test("starts the app's tools in a page that is still open after a reload of the app only when the user opens its tab", async () => {
  const browser = the("WebViewProvider");
  const { webPageCreationOptions } = browser.addTab({ tabUid: "letter" });
  page.dispose();
  const onAppReloaded = vi.fn();
  const openPage = new WebViewFullState(webPageCreationOptions, [() => ({ onAppReloaded })], "gone on");
  browser.tabList[1]!.webView = openPage;
  await waitForEvents();
  expect([openPage.controller?.id, onAppReloaded.mock.calls.length]).toEqual(["gone on", 0]);
  // Closes the tab, whose page has unsaved text.
  webViews.tryToClosePage.mockResolvedValueOnce(false);
  browser.removeTab({ position: 1 });
  await expect.poll(() => openPage.questions.first).toMatchObject({ kind: "beforeunload" });
  await expect.poll(() => onAppReloaded.mock.calls.length).toBe(1);
  expect(browser.currentTab).toBe(1);
  browser.clearOnDispose();
});

test("closes a tab at once, or after the user has agreed to lose what they entered", async () => {
  const browser = the("WebViewProvider");
  for (const tabUid of ["empty", "letter"]) {
    browser.addTab({ tabUid });
    await expect.poll(() => page.controller).not.toBeNull();
  }
  const { questions } = page;
  const getTabsAndVisibleIndex = () => [browser.tabList.slice(1).map(({ tabUid }) => tabUid), browser.currentTab];
  browser.removeTab({ position: 1 });
  await expect.poll(getTabsAndVisibleIndex).toEqual([["letter"], 0]);

  webViews.tryToClosePage.mockResolvedValue(false);
  onTestFinished(() => void webViews.tryToClosePage.mockResolvedValue(true));
  for (const accept of [false, true]) {
    browser.activateTab(0);
    // Closes the tab twice, as by a double click.
    browser.removeTab({ position: 1 });
    browser.removeTab({ position: 1 });
    await expect.poll(() => questions.first).toMatchObject({ kind: "beforeunload" });
    expect(getTabsAndVisibleIndex()).toEqual([["letter"], 1]);
    // Leaves the question for another tab, and returns to it by closing the tab again.
    browser.activateTab(0);
    browser.removeTab({ position: 1 });
    expect(getTabsAndVisibleIndex()).toEqual([["letter"], 1]);
    questions.first!.close(accept ? questions.first!.fields : null);
    await waitForEvents();
    expect([questions.first, ...getTabsAndVisibleIndex()]).toEqual([
      undefined,
      ...(accept ? [[], 0] : [["letter"], 1]),
    ]);
  }
  browser.clearOnDispose();
});

test("tells whether the user has left a web page that asks first", async () => {
  const viewId = page.engineViewLifecycle.id!;
  const dialog = { number: 7, kind: "beforeunload", message: "", initial: "", host: "game.test" } as const;
  for (const hasLeft of [false, true]) {
    const opening = the("WebViewProvider").openBrowserPreference("short", getGameUrl(hasLeft ? gymPath : "bank.php"));
    await expect.poll(() => webViews.loadUrl.mock.calls.length).toBe(hasLeft ? 2 : 1);
    platform.context.emitToHostAndClient("webView", { viewId, is: "dialog", dialog });
    await expect.poll(() => page.questions.first).toMatchObject({ kind: "beforeunload" });
    page.questions.first!.close(hasLeft ? page.questions.first!.fields : null);
    if (hasLeft) emitLoadEvent("loadStart", gymPath);
    expect(await opening).toBe(hasLeft);
  }
});

test("lets each tab ask by itself, until its page is gone", async () => {
  const browser = the("WebViewProvider");
  const pages: WebViewFullState[] = [];
  for (const tabUid of ["left", "asks", "wiped"]) {
    browser.addTab({ tabUid });
    await expect.poll(() => page.controller).not.toBeNull();
    pages.push(page);
  }
  const emit = (at: number, event: object) =>
    platform.context.emitToHostAndClient("webView", { viewId: pages[at]!.engineViewLifecycle.id!, ...event } as never);
  const dialog = { number: 7, kind: "prompt", message: "Name?", initial: "Bo", host: "game.test" };
  for (const at of [0, 1, 2]) emit(at, { is: "dialog", dialog });
  const getAskingTabs = () =>
    pages.filter(({ questions }) => questions.first).map(({ properties }) => properties.tabUid);
  await expect.poll(getAskingTabs).toEqual(["left", "asks", "wiped"]);
  emit(0, { is: "loadStart", url: getGameUrl(gymPath) });
  await expect.poll(getAskingTabs).toEqual(["asks", "wiped"]);
  pages[1]!.questions.first!.close({ text: "Cy", user: "", password: "" });
  await expect
    .poll(() => webViews.answerDialog.mock.calls)
    .toEqual([[pages[1]!.engineViewLifecycle.id, 7, { accept: true, typedText: "Cy" }]]);
  browser.wipeTabs(true, "any");
  expect(getAskingTabs()).toEqual([]);
  browser.clearOnDispose();
});

test("checks for the engine again when a tab is reloaded or gets another address", async () => {
  const browser = the("WebViewProvider");
  for (const tryAgain of [() => page.reloadFromOutside(), () => page.loadUrl(getGameUrl(gymPath))]) {
    webViews.getInstallationAdvice.mockResolvedValueOnce("Install one");
    browser.rebuildUnresponsiveWebView(null);
    await expect.poll(() => page.engineViewLifecycle.browserUnavailableReason).toBe("Install one");
    void tryAgain();
    await expect.poll(() => page.controller).not.toBeNull();
  }
  await expect.poll(() => webViews.loadUrl.mock.calls.map(([, url]) => url)).toEqual([getGameUrl(gymPath)]);
});

test("loads the last of several addresses that were requested before the view was created", async () => {
  const browser = the("WebViewProvider");
  const advanceTime = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const createdAfter of [60, 2600]) {
    const viewCreation = Promise.withResolvers<undefined>();
    webViews.create.mockReturnValueOnce(viewCreation.promise);
    webViews.loadUrl.mockClear();
    browser.rebuildUnresponsiveWebView(null);
    browser.loadMainTabUrl(getGameUrl("bank.php"));
    await advanceTime(50);
    browser.loadMainTabUrl(getGameUrl(gymPath));
    await advanceTime(createdAfter);
    viewCreation.resolve(undefined);
    await advanceTime(300);
    expect(webViews.loadUrl.mock.calls.map(([, url]) => url)).toEqual([getGameUrl(gymPath)]);
  }
});

test.each([
  ["before it has started to load", [gymPath]],
  ["while it starts to load", [cityPath, gymPath]],
])("keeps a restored page in the tab's history if a link replaces it %s", async (_, loadedPaths) => {
  the("WebViewProvider").loadMainTabUrl(getGameUrl(gymPath));
  for (const path of loadedPaths) {
    emitLoadEvent("loadStart", path);
    await waitForEvents();
  }
  emitLoadEvent("loadStop", gymPath);
  expect(the("WebViewProvider").tabList).toMatchObject([
    { url: getGameUrl(gymPath), historyBack: [getGameUrl(cityPath)] },
  ]);
});

test("reloads a crashing page twice, then waits for the user", async () => {
  const crashPage = async () => {
    const crashedPage = page;
    platform.context.emitToHostAndClient("webView", {
      viewId: page.engineViewLifecycle.id!,
      is: "rendererGone",
      didCrash: true,
    });
    await waitForEvents();
    return page !== crashedPage;
  };
  expect([await crashPage(), await crashPage(), await crashPage()]).toEqual([true, true, false]);
  expect(page.engineViewLifecycle.needsManualReload).toBe(true);
  // Simulates that the user returns to the tab.
  await page.resumeThisWebview();
  expect([webViews.loadUrl.mock.calls, webViews.reload.mock.calls]).toEqual([[], []]);
  await page.reloadFromOutside();
  expect(page.engineViewLifecycle.needsManualReload).toBe(false);
});

test("replaces a failed view when the user opens its tab, or reloads the visible one", async () => {
  const browser = the("WebViewProvider");
  const failNextCreation = () =>
    webViews.create.mockRejectedValueOnce(new PlatformError("disposed", "The browser ended"));
  failNextCreation();
  browser.addTab({ url: getGameUrl(gymPath) });
  await waitForEvents();
  browser.activateTab(1);
  await expect.poll(() => page.controller).not.toBeNull();

  for (let tries = 0; tries < 3; tries++) failNextCreation();
  browser.rebuildUnresponsiveWebView(null);
  await expect.poll(() => page.engineViewLifecycle.needsManualReload).toBe(true);
  await page.reloadFromOutside();
  await expect.poll(() => page.controller).not.toBeNull();
  browser.clearOnDispose();
});

test("keeps a crashed page's console until its tab is closed", async () => {
  const { tabUid } = page.properties;
  const writeToConsole = (text: string) =>
    platform.context.emitToHostAndClient("webView", {
      viewId: page.engineViewLifecycle.id!,
      is: "console",
      level: "error",
      text,
    });
  const terminal = the("TerminalProvider");
  writeToConsole("my script ran away");
  writeToConsole("GM already defined");
  platform.context.emitToHostAndClient("webView", {
    viewId: page.engineViewLifecycle.id!,
    is: "rendererGone",
    didCrash: true,
  });
  await expect.poll(() => terminal.getTerminal(tabUid)).toBe("[ERR] ! my script ran away");
  the("WebViewProvider").clearOnDispose();
  expect(terminal.getTerminal(tabUid)).toBe("");
});

test("returns to full screen after a search that was started there", () => {
  const browser = the("WebViewProvider");
  browser.enterFullScreenWithChatSetting();
  browser.setCurrentUiMode("window");
  page.textSearch.open(true);
  page.textSearch.close({ fromAppBar: true });
  expect([browser.currentUiMode, browser.fullScreenChatsRemoved]).toEqual(["fullScreen", true]);
});

test("restores the scroll position after a reload of the same page, and requests a page again that is still loading", async () => {
  const loadPage = async (path: string) => {
    emitLoadEvent("loadStart", path);
    emitLoadEvent("loadStop", path);
    await waitForEvents();
  };
  await loadPage(cityPath);
  await page.reloadFromOutside();
  await loadPage(gymPath);
  expect(webViews.restoreScroll).not.toHaveBeenCalled();
  await page.reloadFromOutside();
  await loadPage(gymPath);
  expect(webViews.restoreScroll).toHaveBeenCalledTimes(1);

  page.loadUrl(getGameUrl(cityPath));
  platform.context.emitToHostAndClient("webView", {
    viewId: page.engineViewLifecycle.id!,
    is: "loadPhase",
    phase: "requested",
  });
  await waitForEvents();
  await page.reloadFromOutside();
  expect(webViews.loadUrl.mock.calls.map(([, url]) => url)).toEqual([getGameUrl(cityPath), getGameUrl(cityPath)]);
});

test("loads the visible page again instead of reloading when another page was requested in between", async () => {
  emitLoadEvent("loadStart", gymPath);
  emitLoadEvent("loadStop", gymPath);
  await waitForEvents();
  for (const path of [gymPath, cityPath, gymPath]) page.loadUrl(getGameUrl(path));
  await waitForEvents();
  expect(webViews.reload).toHaveBeenCalledTimes(1);
  expect(webViews.loadUrl.mock.calls.map(([, url]) => url)).toEqual([getGameUrl(cityPath), getGameUrl(gymPath)]);
});

test("opens the jail's list instead of repeating a bust when the user reloads the page", async () => {
  const bustPath = "jailview.php?XID=7&action=rescue&step=breakout1";
  emitLoadEvent("loadStart", bustPath);
  emitLoadEvent("loadStop", bustPath);
  await waitForEvents();
  await page.reload();
  expect([webViews.reload.mock.calls, webViews.loadUrl.mock.calls.map(([, url]) => url)]).toEqual([
    [],
    [getGameUrl("jailview.php")],
  ]);
});

test("opens the address dialog by a long press anywhere on the bottom bar, except on a button with a long press of its own", () => {
  onTestFinished(cleanup);
  const browser = the("WebViewProvider");
  browser.bottomBarStyleEnabled = true;
  const tryGoBack = vi.spyOn(browser, "tryGoBack");
  // Shows a message in place of the live picture, which needs a worker.
  page.engineViewLifecycle.browserUnavailableReason = "No engine";
  render(<WebViewFullView page={page} isShown={false} />);
  const countOpenedDialogs = (name: RegExp) => {
    const button = screen.getByRole("button", { name });
    vi.useFakeTimers();
    fireEvent.pointerDown(button, { clientX: 10 });
    vi.advanceTimersByTime(600);
    // Moves the finger sideways before lifting it, which must not count as a swipe.
    fireEvent.pointerUp(button, { clientX: 90 });
    fireEvent.click(button);
    fireEvent.keyDown(button, { key: "ContextMenu" });
    vi.useRealTimers();
    return the("Navigation")
      .dialogs.splice(0)
      .filter(({ name }) => name === "WebviewUrlDialog").length;
  };
  expect([/^Back/, /^Reload/, /^CLOSE/, /chat/].map(countOpenedDialogs)).toEqual([1, 1, 1, 0]);
  expect(tryGoBack).not.toHaveBeenCalled();
  expect(webViews.reload).not.toHaveBeenCalled();
});
