/*
 * Tests the small changes that the app makes to the game's pages. Modules get a fake page from
 * `testPage` and are driven by `onLoadStop` or by a change of its observable address, while
 * functions that run inside a web page get an abort signal and real DOM events. Scripts that a
 * module would send to the web page run in the test document instead. All tests share that
 * document, so it is emptied after each one, and listeners are removed by aborting their signal.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../../host/testing.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { standIn } from "../../../testing.ts";
import { preventAmountFocus } from "../travel/foreign_shop.ts";
import { ageInWordsModule } from "./age_in_words.ts";
import { backToTradeModule } from "./back_to_trade.ts";
import { openPageOnBarDoubleTap } from "./bars_redirect.ts";
import { retiredAddressModule } from "./retired_address.ts";
import { createScriptModule } from "./script_module.ts";
import { runInTestDocument, testPage } from "./testing.ts";
import { scrollFocusedFieldToCenter } from "./text_fields.ts";

let platform: TestPlatform;
/**
 * Reads `platform` at the time of the call, so it works only inside a test. The `test.each` tables
 * are built before `beforeEach` has run and therefore contain bare paths.
 */
const toGameUrl = (path: string) => `${platform.config.gameSite}/${path}`;
beforeEach(async () => {
  platform = await testPlatform();
});
afterEach(() => {
  document.body.replaceChildren();
  return platform.end();
});

test("redirects from a retired address to the new one, without endless redirects", async () => {
  let text = "Please use the new endpoints instead (page.php).";
  const loadFromExterior = vi.fn();
  const { page } = testPage({
    loadFromExterior,
    // Answers as the web page would: takes the quoted sentence out of the script and looks for it
    // in the current text.
    runScript: async (source) => text.includes(/"(.+)"/.exec(source)![1]!),
  });
  const module = retiredAddressModule(page);
  const arrive = async (path: string, says = text) => {
    text = says;
    runInAction(() => Object.assign(page, { currentUrl: toGameUrl(path) }));
    await module.onLoadStop?.(toGameUrl(path));
    // `splice(0)` also empties the record, so each arrival returns only the redirects that it
    // caused itself.
    return loadFromExterior.mock.calls.splice(0).map(([, url]) => url.replace(toGameUrl(""), ""));
  };
  const old = text;
  expect(await arrive("loader.php?sid=racing")).toEqual(["page.php?sid=racing"]);
  expect(await arrive("page.php?sid=racing", "")).toEqual([]);
  // The new address has just led back to the old one, so another redirect would go round in a
  // circle. After visits to other pages, the last line expects the same address to redirect again.
  expect(await arrive("loader.php?sid=racing", old)).toEqual([]);
  expect(await arrive("index.php", "")).toEqual([]);
  expect(await arrive("loader.php?sid=attack&user2ID=5", "Attacking")).toEqual([]);
  expect(await arrive("loader.php?sid=racing", old)).toEqual(["page.php?sid=racing"]);
});

const [trade, vault] = ["trade.php#step=view&ID=5", "properties.php#/p=options&tab=vault"];
// Each row has the pages visited so far, the page opened next and whether the first button then
// closes the browser. Going from the trade to the vault keeps the way back, even with `item.php`
// in between, but `city.php` in between ends it.
test.each([
  [[trade], vault, false],
  [[trade, "item.php"], vault, false],
  [["index.php"], vault, true],
  [[trade, "city.php"], vault, true],
  [[trade], "gym.php", true],
  [[], vault, true],
])("from %j to %s, the first button closes the browser: %s", (before, now, expected) => {
  let closes = true;
  const tab = observable({ url: toGameUrl(before.at(-1) ?? now), historyBack: before.slice(0, -1).map(toGameUrl) });
  standIn("WebViewProvider", { getTabByUid: () => tab, areUrlsEquivalent: Object.is });
  const { page } = testPage({
    widget: { tabUid: "tab" } as never,
    attackNavigator: { series: null } as never,
    setBackButton: (closesBrowser) => {
      closes = closesBrowser;
    },
  });
  const module = backToTradeModule(page);
  // The page's address changes before the tab's history does, so the button must be right in both
  // states.
  runInAction(() => Object.assign(page, { currentUrl: toGameUrl(now) }));
  expect(closes).toBe(expected);
  // The tab's history contains the new page a moment later.
  runInAction(() => Object.assign(tab, { url: toGameUrl(now), historyBack: before.map(toGameUrl) }));
  expect(closes).toBe(expected);
  module.dispose?.();
});

// A part that is zero is left out for years and months but not for days: 1,826 days give "5 years,
// 0 days". The comma in the number must not end the parsing.
test.each([
  ["400", "1 years, 1 months, 4 days"],
  ["20", "20 days"],
  ["1,826", "5 years, 0 days"],
])("shows an age of %s days in words", async (days, expected) => {
  document.body.innerHTML = `<div class="age"><ul class="box-value">${days}</ul><div class="box-name">Days</div></div>`;
  const { page } = testPage({
    currentUrl: toGameUrl("profiles.php?XID=5"),
    runScript: (source) => runInTestDocument(source.replace(/; 123;$/, "")),
  });
  await ageInWordsModule(page).onLoadStop?.("");
  expect(document.querySelector(".box-name")!.textContent).toBe(expected);
});

test("opens the gym or the crimes page after a double tap on the energy or nerve bar", () => {
  const assign = vi.spyOn(location, "assign").mockImplementation(() => {});
  const on = new AbortController();
  openPageOnBarDoubleTap(on.signal);
  document.body.innerHTML = `<a class="bar___x energy___x"><b></b></a><a class="bar___x nerve___x"><b></b></a><a class="bar___x life___x"><b></b></a>`;
  // The events start on the inner element and must bubble up to the bar. The life bar gets one
  // too, but leads nowhere.
  for (const part of document.querySelectorAll("b")) part.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  expect(assign.mock.calls).toEqual([["/gym.php"], ["/crimes.php"]]);
  on.abort();
  assign.mockRestore();
});

test("focuses an amount field abroad only after a tap or the Tab key", () => {
  document.body.innerHTML = `<input class="input-money"><input id="search">`;
  const [amount, search] = document.querySelectorAll("input");
  const on = new AbortController();
  preventAmountFocus(on.signal, true);
  amount!.focus();
  expect(document.activeElement).toBe(document.body);
  search!.focus();
  expect(document.activeElement).toBe(search);
  amount!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  amount!.focus();
  expect(document.activeElement).toBe(amount);
  // Moves the focus away from the amount field by a tap elsewhere, so that only the Tab key can
  // account for its next focus.
  search!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  search!.focus();
  search!.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
  amount!.focus();
  expect(document.activeElement).toBe(amount);
  on.abort();
});

test("scrolls only a field that still has the focus to the middle", () => {
  vi.useFakeTimers();
  document.body.innerHTML = `<input id="left"><input id="kept">`;
  const moved: string[] = [];
  const on = new AbortController();
  scrollFocusedFieldToCenter(on.signal);
  for (const field of document.querySelectorAll("input")) {
    field.scrollIntoView = () => void moved.push(field.id);
    field.focus();
    // The scroll comes after a delay, so this field has lost the focus by the time the timer runs.
    if (field.id === "left") field.blur();
    vi.advanceTimersByTime(1000);
  }
  expect(moved).toEqual(["kept"]);
  on.abort();
  vi.useRealTimers();
});

test("runs the server's newer script in place of the app's own, with the same variables", async () => {
  const make = createScriptModule({
    name: "replaced",
    getArguments: () => ["a"],
    run: (_, mark: string) => {
      document.title = `own ${mark}`;
    },
    snippet: { id: "replaced", version: "1.0.0" },
  });
  const load = async () => {
    const { page } = testPage({ runScript: (source) => runInTestDocument(source.replace(/; 123;$/, "")) });
    await make(page).onLoadStop?.("");
    return document.title;
  };
  expect(await load()).toBe("own a");
  // A higher version than the app's 1.0.0 wins. Its code finds the arguments in `given`, so "a"
  // plus an unaborted signal's false gives "afalse". As it ends in a line comment, anything placed
  // after it must start on a new line.
  RemoteSnippets.configure({
    snippet_replaced_version: "1.0.1",
    snippet_replaced_js: "document.title = given[0] + signal.aborted // newest",
  });
  expect(await load()).toBe("afalse");
  RemoteSnippets.configure({});
  expect(await load()).toBe("own a");
});
