/*
 * Checks what Visits tells the tab manager when pages load, change their address or are sent back
 * by the app. A fake manager collects visits, steps and cancelled steps in one array, whose order
 * is compared at the end. Time is faked, since addresses that follow a report within 1500 ms wait
 * for a timer.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry, register } from "../../../config/registry.ts";
import { Visits } from "./visits.ts";

let visits: Visits;
/** What the tab manager heard; steps in brackets. */
let told: string[];

beforeEach(() => {
  vi.useFakeTimers();
  clearRegistry();
  told = [];
  register("WebViewProvider", {
    areUrlsEquivalent: (one: string, other: string) => one === other,
    reportTabLoadUrl: (_: string, url: string) => void told.push(url),
    reportTabStep: (_: string, url: string) => void told.push(`(${url})`),
    reportTabStay: () => void told.push("stays"),
  } as never);
  visits = new Visits("key");
});
afterEach(() => vi.useRealTimers());

const load = (url: string) => {
  visits.loaded(url);
  visits.changed(url);
  visits.completed(url);
};
const later = () => vi.advanceTimersByTime(4000);
/**
 * Passing true marks a step, which drops a waiting address instead of telling it.
 */
const back = (from: string, to: string) => visits.sent(true, from, to);

test("addresses within a page may change quickly: where it ends up counts", () => {
  load("a");
  visits.changed("b");
  visits.changed("c");
  expect(told).toEqual(["a"]);
  later();
  visits.changed("b");
  visits.changed("c");
  later();
  expect(told).toEqual(["a", "c", "b", "c"]);
});

test("whoever goes back quickly goes back from where the page is", () => {
  load("a");
  visits.changed("b");
  // Tells "b" while it still waits; the step on the next line would clear it.
  visits.tell();
  back("b", "a");
  load("a");
  later();
  expect(told).toEqual(["a", "b", "(a)"]);
});

test.each([
  ["straight", ["b"], ["(b)"]],
  ["to a page that redirects to the present one", ["c"], ["(c)"]],
  ["to one that redirects to another", ["d"], ["(d)"]],
  ["to a file that is only stored", [], []],
  ["twice at once", ["b", "a"], ["(b)", "(a)"]],
])("a step back %s: the next page is a visit again", (_, arrivals, steps) => {
  load("c");
  later();
  back("c", "b");
  visits.changed("c");
  if (arrivals.length === 2) {
    // Reaching "b" completes the first step, so the second one starts with an empty `via` and both
    // are told.
    visits.loaded("b");
    visits.sent(true, "c", "a");
    load("a");
  } else arrivals.forEach(load);
  later();
  // Ends a step that led to no page, as with the stored file. Otherwise "next" would be told as
  // "(next)".
  visits.leaves();
  load("next");
  expect(told).toEqual(["c", ...steps, "next"]);
});

test("two quick steps back on a slow line are both steps, although the page between them still comes", () => {
  load("c");
  back("c", "b");
  back("c", "a");
  // "b" is in the second step's `via`, so it is passed over and the step goes on waiting for "a".
  load("b");
  load("a");
  later();
  load("next");
  expect(told).toEqual(["c", "(a)", "next"]);
});

test("a step back that the player takes back, as the page asked first, is none", () => {
  load("b");
  // Does nothing without an open step, so the one "stays" comes from the second call.
  visits.stays();
  back("b", "a");
  visits.stays();
  load("next");
  expect(told).toEqual(["b", "stays", "next"]);
});
