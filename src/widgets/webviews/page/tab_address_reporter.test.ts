/*
 * Runs TabAddressReporter against a fake tab manager that turns its reports into strings in one
 * array, so an expectation checks their kind as well as their order. The tests fire load events,
 * address changes and navigations by the app, and move fake time past the reporting delay. The
 * array, the registry and the reporter are renewed before each test, because state left in them
 * would change the next result.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry, registerAndInitInstance } from "../../../config/registry.ts";
import { TabAddressReporter } from "./tab_address_reporter.ts";

let visitReporter: TabAddressReporter;
/** The addresses reported to the tab manager; those without a history entry are in brackets. */
let reportedUrls: string[];

beforeEach(() => {
  vi.useFakeTimers();
  clearRegistry();
  reportedUrls = [];
  registerAndInitInstance("WebViewProvider", {
    areUrlsEquivalent: (one: string, other: string) => one === other,
    reportTabLoadUrl: (_: string, url: string, replacedUrls: string[]) =>
      void reportedUrls.push([...replacedUrls, url].join(" > ")),
    reportTabUnrecordedLoad: (_: string, url: string) => void reportedUrls.push(`(${url})`),
    restoreTabAfterCanceledNavigation: () => void reportedUrls.push("stays"),
  } as never);
  visitReporter = new TabAddressReporter("key");
});
afterEach(() => vi.useRealTimers());

/**
 * The three calls carry the same address but leave one entry at most: the last call sends what
 * still waits, and an address equal to the last reported one is skipped.
 */
const loadPage = (url: string) => {
  visitReporter.onLoadStart(url);
  visitReporter.onAddressChanged(url);
  visitReporter.onLoadStop(url);
};
const waitFourSeconds = () => vi.advanceTimersByTime(4000);
const goBack = (from: string, to: string) => visitReporter.onNavigationByApp(true, from, to);

test("reports only the last of several quick address changes within a page", () => {
  loadPage("a");
  visitReporter.onAddressChanged("b");
  visitReporter.onAddressChanged("c");
  expect(reportedUrls).toEqual(["a"]);
  waitFourSeconds();
  // The timer reported "c" after 1500 ms, so 2500 ms have passed since: "b" goes out at once, and
  // only "c" has to wait.
  visitReporter.onAddressChanged("b");
  visitReporter.onAddressChanged("c");
  waitFourSeconds();
  expect(reportedUrls).toEqual(["a", "c", "b", "c"]);
});

test("leaves out addresses that log in, or that free somebody from jail each time they are opened", () => {
  loadPage("https://game.test/jailview.php?XID=7&action=rescue&step=breakout");
  waitFourSeconds();
  loadPage("https://game.test/jailview.php?XID=7&action=rescue&step=breakout1");
  loadPage("https://game.test/jailview.php?XID=7&step=buy1#/");
  loadPage("https://game.test/citywatch-auth.php?hash=1");
  waitFourSeconds();
  loadPage("next");
  expect(reportedUrls).toEqual(["https://game.test/jailview.php?XID=7&action=rescue&step=breakout", "next"]);
});

test("reports a pending address before a quick step back", () => {
  loadPage("a");
  visitReporter.onAddressChanged("b");
  // A step back discards the waiting address, so "b" would be missing from the history without
  // this call.
  visitReporter.sendDelayedReportNow();
  goBack("b", "a");
  loadPage("a");
  waitFourSeconds();
  expect(reportedUrls).toEqual(["a", "b", "(a)"]);
});

test.each([
  ["to a page that loads", ["b"], ["(b)"]],
  ["to a page that redirects to the current one", ["c"], ["(c)"]],
  ["to a page that redirects to another one", ["d"], ["(d)"]],
  ["to a file that is downloaded", [], []],
  ["made twice in a row", ["b", "a"], ["(b)", "(a)"]],
])("a step back %s: the next page counts as a visit again", (_, arrivals, steps) => {
  loadPage("c");
  waitFourSeconds();
  goBack("c", "b");
  // The old page repeats its address after the step was requested. As it equals the step's
  // `fromUrl`, it isn't taken for the arrival.
  visitReporter.onAddressChanged("c");
  if (arrivals.length === 2) {
    visitReporter.onLoadStart("b");
    visitReporter.onNavigationByApp(true, "c", "a");
    loadPage("a");
  } else arrivals.forEach(loadPage);
  waitFourSeconds();
  // After a download the step is still open, and "next" would be reported as "(next)" without this
  // call.
  visitReporter.forgetUnrecordedLoad();
  loadPage("next");
  expect(reportedUrls).toEqual(["c", ...steps, "next"]);
});

test("counts two quick steps back on a slow connection as steps, even if the page between them still loads", () => {
  loadPage("c");
  goBack("c", "b");
  goBack("c", "a");
  // The second step keeps "b" as a preceding unfinished address, so this late load is ignored and
  // the step stays open until "a" arrives.
  loadPage("b");
  loadPage("a");
  waitFourSeconds();
  loadPage("next");
  expect(reportedUrls).toEqual(["c", "(a)", "next"]);
});

test("drops a step back that the user cancels in the page's own dialog", () => {
  loadPage("b");
  // No step is under way yet, so this adds no "stays".
  visitReporter.onNavigationCancelled();
  goBack("b", "a");
  visitReporter.onNavigationCancelled();
  loadPage("next");
  expect(reportedUrls).toEqual(["b", "stays", "next"]);
});

test("reports where a page has led by itself before the user goes on from there", () => {
  loadPage("a");
  waitFourSeconds();
  loadPage("forwards");
  visitReporter.setReplacedUrls(["forwards"]);
  visitReporter.onLoadStart("b");
  // Emptying the list sends the waiting "b" first, while "forwards" still counts as replaced. That
  // gives "forwards > b".
  visitReporter.setReplacedUrls([]);
  loadPage("c");
  expect(reportedUrls).toEqual(["a", "forwards", "forwards > b", "c"]);
});
