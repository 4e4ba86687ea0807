/*
 * Checks which reports VisitReporter makes out of load events, address changes and navigations by
 * the app. A fake tab manager writes visits, history steps and cancelled navigations into one
 * array, so each expectation covers both their kind and their order. Fake time lets delayed
 * reports come due without real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry, register } from "../../../config/registry.ts";
import { VisitReporter } from "./visit_reporter.ts";

let reporter: VisitReporter;
/** The addresses reported to the tab manager; those of history steps are in brackets. */
let reports: string[];

beforeEach(() => {
  vi.useFakeTimers();
  clearRegistry();
  reports = [];
  register("WebViewProvider", {
    areUrlsEquivalent: (one: string, other: string) => one === other,
    reportTabLoadUrl: (_: string, url: string) => void reports.push(url),
    reportTabHistoryStep: (_: string, url: string) => void reports.push(`(${url})`),
    reportTabNavigationCanceled: () => void reports.push("stays"),
  } as never);
  reporter = new VisitReporter("key");
});
afterEach(() => vi.useRealTimers());

const load = (url: string) => {
  reporter.onLoadStart(url);
  reporter.onAddressChanged(url);
  reporter.onLoadStop(url);
};
/**
 * Has to be longer than the reporter's delay, as the tests expect waiting addresses to be out
 * afterwards.
 */
const waitFourSeconds = () => vi.advanceTimersByTime(4000);
const goBack = (from: string, to: string) => reporter.onAppNavigation(true, from, to);

test("reports only the last of several quick address changes within a page", () => {
  load("a");
  reporter.onAddressChanged("b");
  reporter.onAddressChanged("c");
  // "b" and "c" came right after the report of "a", so neither may be out yet.
  expect(reports).toEqual(["a"]);
  waitFourSeconds();
  reporter.onAddressChanged("b");
  reporter.onAddressChanged("c");
  waitFourSeconds();
  expect(reports).toEqual(["a", "c", "b", "c"]);
});

test("reports a pending address before a quick step back", () => {
  load("a");
  reporter.onAddressChanged("b");
  // Has to come before the step, as the history needs "b" ahead of "(a)".
  reporter.reportPending();
  goBack("b", "a");
  load("a");
  waitFourSeconds();
  expect(reports).toEqual(["a", "b", "(a)"]);
});

test.each([
  ["to a page that loads", ["b"], ["(b)"]],
  ["to a page that redirects to the current one", ["c"], ["(c)"]],
  ["to a page that redirects to another one", ["d"], ["(d)"]],
  ["to a file that is downloaded", [], []],
  ["made twice in a row", ["b", "a"], ["(b)", "(a)"]],
])("a step back %s: the next page counts as a visit again", (_, arrivals, steps) => {
  load("c");
  waitFourSeconds();
  goBack("c", "b");
  // The old page's address, arriving late. It must not pass for the end of the step: the first
  // case expects "(b)" and no "(c)".
  reporter.onAddressChanged("c");
  if (arrivals.length === 2) {
    reporter.onLoadStart("b");
    reporter.onAppNavigation(true, "c", "a");
    load("a");
  } else arrivals.forEach(load);
  waitFourSeconds();
  // In the download case no page has ended the step. Afterwards "next" has to appear without
  // brackets, as a visit.
  reporter.onPageNavigation();
  load("next");
  expect(reports).toEqual(["c", ...steps, "next"]);
});

test("counts two quick steps back on a slow connection as steps, even if the page between them still loads", () => {
  load("c");
  goBack("c", "b");
  goBack("c", "a");
  // The page of the overtaken first step. Neither "b" nor "(b)" is expected, and the step to "a"
  // must survive it.
  load("b");
  load("a");
  waitFourSeconds();
  load("next");
  expect(reports).toEqual(["c", "(a)", "next"]);
});

test("drops a step back that the user cancels in the page's own dialog", () => {
  load("b");
  reporter.onNavigationCancelled();
  goBack("b", "a");
  reporter.onNavigationCancelled();
  load("next");
  expect(reports).toEqual(["b", "stays", "next"]);
});
