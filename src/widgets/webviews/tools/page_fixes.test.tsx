import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { registerMock } from "../../../testing.ts";
import { defineScriptModule } from "../page/script_module.ts";
import { createTestPage, runScriptInTestDocument } from "../page/testing.ts";
import { centerFieldsOnFocus } from "../page/text_fields.ts";
import { openGymOrCrimesOnBarDoubleTap } from "./every_page/bar_double_tap.ts";
import { retiredAddressRedirectModule } from "./every_page/retired_address.ts";
import { bugForumWarningModule } from "./forum/bug_report_warning.ts";
import { playerAgeInYearsAndMonthsModule } from "./profile/age_in_words.ts";
import { returnToTradeOnBackModule } from "./trades/back_to_trade.ts";
import { reloadOnLinkToOpenTrade } from "./trades/open_trade_link.ts";
import { preventAmountAutofocus } from "./travel/foreign_shop.ts";

let platform: TestPlatform;
const toGameUrl = (path: string) => `${platform.config.gameSite}/${path}`;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(() => {
  document.body.replaceChildren();
  return platform.end();
});

test("redirects from a retired address to the new one, without endless redirects", async () => {
  let pageText = "Please use the new endpoints instead (page.php).";
  const loadFromExterior = vi.fn();
  const { page } = createTestPage({
    loadFromExterior,
    runScript: async (source) => pageText.includes(/"(.+)"/.exec(source)![1]!),
  });
  const module = retiredAddressRedirectModule(page);
  const openPage = async (path: string, says = pageText) => {
    pageText = says;
    runInAction(() => Object.assign(page, { currentUrl: toGameUrl(path) }));
    await module.onLoadStop?.(toGameUrl(path));
    return loadFromExterior.mock.calls.splice(0).map(([, url]) => url.replace(toGameUrl(""), ""));
  };
  const retiredText = pageText;
  expect(await openPage("loader.php?sid=racing")).toEqual(["page.php?sid=racing"]);
  expect(await openPage("page.php?sid=racing", "")).toEqual([]);
  expect(await openPage("loader.php?sid=racing", retiredText)).toEqual([]);
  expect(await openPage("index.php", "")).toEqual([]);
  expect(await openPage("loader.php?sid=attack&user2ID=5", "Attacking")).toEqual([]);
  expect(await openPage("loader.php?sid=racing", retiredText)).toEqual(["page.php?sid=racing"]);
});

test("warns of the bug forum when a thread is started there, and not again after a reload of the app", async () => {
  const openDialog = vi.fn(async () => undefined);
  registerMock("Navigation", { openDialog });
  const warningCounts: number[] = [];
  for (const path of ["newthread&f=2", "newthread&f=19", "newthread&f=19"]) {
    // Each start of the app creates the module again, while the web page stays.
    const { page } = createTestPage({ runScript: runScriptInTestDocument });
    const { dispose } = bugForumWarningModule(page);
    runInAction(() => Object.assign(page, { currentUrl: toGameUrl(`forums.php#/p=${path}&b=0&a=0`) }));
    await new Promise((done) => setTimeout(done));
    dispose?.();
    warningCounts.push(openDialog.mock.calls.length);
  }
  expect(warningCounts).toEqual([0, 1, 1]);
});

const [trade, vault] = ["trade.php#step=view&ID=5", "properties.php#/p=options&tab=vault"];
test.each([
  [[trade], vault, false],
  [[trade, "item.php"], vault, false],
  [["index.php"], vault, true],
  [[trade, "city.php"], vault, true],
  [[trade], "gym.php", true],
  [[], vault, true],
])("from %j to %s, the first button closes the browser: %s", (before, now, expected) => {
  let isCloseButton = true;
  const tab = observable({ url: toGameUrl(before.at(-1) ?? now), historyBack: before.slice(0, -1).map(toGameUrl) });
  registerMock("WebViewProvider", { getTabByUid: () => tab, areUrlsEquivalent: Object.is });
  const { page } = createTestPage({
    properties: { tabUid: "tab" } as never,
    attackNavigator: { series: null } as never,
    setBackButtonClosesBrowser: (closesBrowser) => {
      isCloseButton = closesBrowser;
    },
  });
  const module = returnToTradeOnBackModule(page);
  runInAction(() => Object.assign(page, { currentUrl: toGameUrl(now) }));
  expect(isCloseButton).toBe(expected);
  // Adds the new page to the tab's history, as the app does a moment later.
  runInAction(() => Object.assign(tab, { url: toGameUrl(now), historyBack: before.map(toGameUrl) }));
  expect(isCloseButton).toBe(expected);
  module.dispose?.();
});

test("reloads the page after a tap on a link to the open trade, but not to another trade or for a new tab", () => {
  const reload = vi.spyOn(location, "reload").mockReturnValue();
  const abortController = new AbortController();
  reloadOnLinkToOpenTrade(abortController.signal);
  const countReloadsAfterTap = (id: number, options: MouseEventInit = {}) => {
    reload.mockClear();
    location.hash = "step=view&ID=5";
    document.body.innerHTML = `<a href="#step=view&ID=${id}">Trade</a>`;
    document.querySelector("a")!.dispatchEvent(new MouseEvent("click", { bubbles: true, ...options }));
    return reload.mock.calls.length;
  };
  const reloadCounts = [countReloadsAfterTap(6), countReloadsAfterTap(5, { ctrlKey: true }), countReloadsAfterTap(5)];
  expect(reloadCounts).toEqual([0, 0, 1]);
  reload.mockRestore();
  abortController.abort();
});

test.each([
  ["400", "1 years, 1 months, 4 days"],
  ["20", "20 days"],
  ["1,826", "5 years, 0 days"],
])("shows an age of %s days in words", async (days, expected) => {
  document.body.innerHTML = `<div class="age"><ul class="box-value">${days}</ul><div class="box-name">Days</div></div>`;
  const { page } = createTestPage({
    currentUrl: toGameUrl("profiles.php?XID=5"),
    runScript: (source) => runScriptInTestDocument(source.replace(/; 123;$/, "")),
  });
  await playerAgeInYearsAndMonthsModule(page).onLoadStop?.("");
  expect(document.querySelector(".box-name")!.textContent).toBe(expected);
});

test("opens the gym or the crimes page after a double tap on the energy or nerve bar", () => {
  const assign = vi.spyOn(location, "assign").mockImplementation(() => {});
  const abortController = new AbortController();
  openGymOrCrimesOnBarDoubleTap(abortController.signal);
  document.body.innerHTML = `<a class="bar___x energy___x"><b></b></a><a class="bar___x nerve___x"><b></b></a><a class="bar___x life___x"><b></b></a>`;
  for (const part of document.querySelectorAll("b")) part.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  expect(assign.mock.calls).toEqual([["/gym.php"], ["/crimes.php"]]);
  abortController.abort();
  assign.mockRestore();
});

test("focuses an amount field abroad only after a tap or the Tab key", () => {
  document.body.innerHTML = `<input class="input-money"><input id="search">`;
  const [amount, search] = document.querySelectorAll("input");
  const abortController = new AbortController();
  preventAmountAutofocus(abortController.signal, true);
  amount!.focus();
  expect(document.activeElement).toBe(document.body);
  search!.focus();
  expect(document.activeElement).toBe(search);
  amount!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  amount!.focus();
  expect(document.activeElement).toBe(amount);
  search!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  search!.focus();
  search!.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
  amount!.focus();
  expect(document.activeElement).toBe(amount);
  abortController.abort();
});

test("scrolls a field to the middle only if a touch gave it the focus and it still has that", () => {
  vi.useFakeTimers();
  document.body.innerHTML = `<input id="left"><input id="kept"><input id="clicked"><input id="tabbed">`;
  const scrolledFieldIds: string[] = [];
  const abortController = new AbortController();
  centerFieldsOnFocus(abortController.signal);
  for (const field of document.querySelectorAll("input")) {
    field.scrollIntoView = () => void scrolledFieldIds.push(field.id);
    const pointerType = field.id === "clicked" ? "mouse" : "touch";
    field.dispatchEvent(new PointerEvent("pointerdown", { pointerType, bubbles: true }));
    if (field.id === "tabbed") field.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
    field.focus();
    if (field.id === "left") field.blur();
    vi.advanceTimersByTime(1000);
  }
  expect(scrolledFieldIds).toEqual(["kept"]);
  abortController.abort();
  vi.useRealTimers();
});

test("runs the server's newer script in place of the app's own, with the same variables", async () => {
  const createModule = defineScriptModule({
    uniqueScriptName: "replaced",
    getArgumentsIfEnabled: () => ["a"],
    pageScript: (_, mark: string) => {
      document.title = `own ${mark}`;
    },
    idAndVersionForRemoteUpdate: { id: "replaced", version: "1.0.0" },
  });
  const getTitleAfterLoad = async () => {
    const { page } = createTestPage({ runScript: (source) => runScriptInTestDocument(source.replace(/; 123;$/, "")) });
    await createModule(page).onLoadStop?.("");
    return document.title;
  };
  expect(await getTitleAfterLoad()).toBe("own a");
  RemoteSnippets.applyRemoteConfig({
    snippet_replaced_version: "1.0.1",
    snippet_replaced_js: "document.title = given[0] + signal.aborted // newest",
  });
  expect(await getTitleAfterLoad()).toBe("afalse");
  RemoteSnippets.applyRemoteConfig({});
  expect(await getTitleAfterLoad()).toBe("own a");
});
