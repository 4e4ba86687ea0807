import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry, register } from "../../../config/registry.ts";
import { VisitReporter } from "./visit_reporter.ts";

let visits: VisitReporter;
/** The addresses reported to the tab manager; those of history steps are in brackets. */
let told: string[];

beforeEach(() => {
  vi.useFakeTimers();
  clearRegistry();
  told = [];
  register("WebViewProvider", {
    areUrlsEquivalent: (one: string, other: string) => one === other,
    reportTabLoadUrl: (_: string, url: string) => void told.push(url),
    reportTabHistoryStep: (_: string, url: string) => void told.push(`(${url})`),
    reportTabNavigationCanceled: () => void told.push("stays"),
  } as never);
  visits = new VisitReporter("key");
});
afterEach(() => vi.useRealTimers());

const load = (url: string) => {
  visits.onLoadStart(url);
  visits.onAddressChanged(url);
  visits.onLoadStop(url);
};
const later = () => vi.advanceTimersByTime(4000);
const back = (from: string, to: string) => visits.onAppNavigation(true, from, to);

test("reports only the last of several quick address changes within a page", () => {
  load("a");
  visits.onAddressChanged("b");
  visits.onAddressChanged("c");
  expect(told).toEqual(["a"]);
  later();
  visits.onAddressChanged("b");
  visits.onAddressChanged("c");
  later();
  expect(told).toEqual(["a", "c", "b", "c"]);
});

test("reports a pending address before a quick step back", () => {
  load("a");
  visits.onAddressChanged("b");
  visits.reportPending();
  back("b", "a");
  load("a");
  later();
  expect(told).toEqual(["a", "b", "(a)"]);
});

test.each([
  ["to a page that loads", ["b"], ["(b)"]],
  ["to a page that redirects to the current one", ["c"], ["(c)"]],
  ["to a page that redirects to another one", ["d"], ["(d)"]],
  ["to a file that is downloaded", [], []],
  ["made twice in a row", ["b", "a"], ["(b)", "(a)"]],
])("a step back %s: the next page counts as a visit again", (_, arrivals, steps) => {
  load("c");
  later();
  back("c", "b");
  visits.onAddressChanged("c");
  if (arrivals.length === 2) {
    visits.onLoadStart("b");
    visits.onAppNavigation(true, "c", "a");
    load("a");
  } else arrivals.forEach(load);
  later();
  visits.onPageNavigation();
  load("next");
  expect(told).toEqual(["c", ...steps, "next"]);
});

test("counts two quick steps back on a slow connection as steps, even if the page between them still loads", () => {
  load("c");
  back("c", "b");
  back("c", "a");
  load("b");
  load("a");
  later();
  load("next");
  expect(told).toEqual(["c", "(a)", "next"]);
});

test("drops a step back that the user cancels in the page's own dialog", () => {
  load("b");
  visits.onNavigationCancelled();
  back("b", "a");
  visits.onNavigationCancelled();
  load("next");
  expect(told).toEqual(["b", "stays", "next"]);
});
