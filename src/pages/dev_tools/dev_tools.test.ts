import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Cookie } from "../../platform/web_views.ts";
import { prefs } from "../../services/prefs.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { endOf } from "../../utils/days.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { testPage } from "../../widgets/webviews/page/testing.ts";
import { CommandHistory } from "./command_history.ts";
import { NetworkState } from "./network_state.ts";
import { fileOf, formatBytes, formatMilliseconds, phasesOf, stepsTo } from "./resources.ts";
import { changesBetween, matchRuleOf } from "./script_changes.ts";
import { StorageState } from "./storage_state.ts";

let app: TestApp;
beforeEach(async () => {
  app = await testApp();
});
afterEach(() => app.end());

/** A page whose engine answers this. */
const pageWith = (view: object) => testPage({ controller: { view } as never }).page;

test("commands are recalled from the newest back, and behind it the field is empty", () => {
  const history = new CommandHistory();
  expect([history.previous(), history.next()]).toEqual([undefined, undefined]);
  for (const command of ["one", "two", "two"]) history.add(command);
  const recalled = [history.previous(), history.previous(), history.previous(), history.next(), history.next()];
  expect(recalled).toEqual(["two", "one", "one", "two", ""]);
});

test("sizes, times and names of files read as a developer expects", () => {
  expect([0, 3, 500, 1024, 1536, 2 ** 50].map(formatBytes)).toEqual([
    "0 B",
    "3.00 B",
    "500.00 B",
    "1.00 KB",
    "1.50 KB",
    "1048576.00 GB",
  ]);
  expect([87.4, 999.6, 2500, 59_999, 60_000].map(formatMilliseconds)).toEqual([
    "87 ms",
    "1000 ms",
    "2.5 s",
    "60.0 s",
    "1.0 m",
  ]);
  const named = ["https://www.a.test/img/x.SVG?v=1", "https://www.a.test/", "no address"].map((name) =>
    fileOf({ name }),
  );
  expect(named).toEqual([
    { file: "x.SVG", host: "a.test", type: "image/svg+xml" },
    { file: "a.test", host: "a.test", type: "" },
    null,
  ]);
  expect(phasesOf({ requestStart: 5, responseStart: 9, connectStart: 4, connectEnd: 3 }).map(([, ms]) => ms)).toEqual([
    0, 0, 0, 4, 0,
  ]);
  const fromAnotherSite = { requestStart: 0, responseStart: 0, responseEnd: 4200 };
  expect(phasesOf(fromAnotherSite).every(([, ms]) => ms === 0)).toBe(true);
  expect([stepsTo(700), stepsTo(2.5), stepsTo(0.3)]).toEqual([[200, 400, 600], [1, 2], []]);
});

test("the network table keeps how it was sorted, whatever a page claims to have loaded", async () => {
  const resources = [
    { name: "https://a.test/b?z", startTime: 2, duration: 1 },
    { name: 7, startTime: "never", duration: 9 },
    { name: "https://a.test/a", startTime: 1, duration: 5 },
  ];
  const page = pageWith({ evaluate: async () => JSON.stringify(resources) });
  const state = new NetworkState(page);
  await state.start();
  const durations = () => state.sorted.map(({ duration }) => duration);
  expect(durations()).toEqual([9, 5, 1]);
  state.sort.choose("start");
  expect(durations()).toEqual([1, 5, 9]);
  state.sort.choose("time");
  expect(durations()).toEqual([1, 5, 9]);
  await vi.waitFor(async () => expect(await prefs.getDevToolsNetworkSortColumn()).toBe(3));
  // A number from elsewhere counts as the nearest column.
  await prefs.setDevToolsNetworkSortColumn(-1);
  const next = new NetworkState(page);
  await next.start();
  expect([next.sort.column, next.sort.isAscending]).toEqual(["name", true]);
  const broken = new NetworkState(pageWith({ evaluate: async () => "{}" }));
  await broken.load();
  expect(broken.resources).toEqual([]);
});

test("an edited cookie stays the one that it was, and one that is refused is said to be", async () => {
  const url = "https://www.a.test/x";
  const kept: Cookie = { name: "a", value: "1", domain: "www.a.test", path: "/x", httpOnly: true, sameSite: "Strict" };
  const setCookie = vi.fn(async () => undefined);
  Object.assign(app.webViews, { cookies: async () => [kept], setCookie, logins: async () => [] });
  const view = { url: async () => url, storageItems: async () => [], quota: async () => ({ usage: 1, quota: 2 }) };
  const state = new StorageState(pageWith(view));
  await state.load();
  expect(await state.editCookie(kept, { value: "2", expiresMs: 5 })).toBe(true);
  expect(setCookie).toHaveBeenCalledWith(url, { ...kept, value: "2", expiresMs: 5, domain: undefined });
  await state.editCookie({ ...kept, domain: ".a.test" }, { value: "2", expiresMs: undefined });
  expect(setCookie).toHaveBeenLastCalledWith(url, { ...kept, value: "2", expiresMs: undefined, domain: ".a.test" });
  setCookie.mockRejectedValueOnce(new Error("no"));
  expect(await state.addCookie({ name: "b", value: "" })).toBe(false);
});

test("of a page that hangs the browser still tells the cookies", async () => {
  Object.assign(app.webViews, { cookies: async () => [{ name: "a", value: "1" }], logins: async () => [] });
  const hangs = { storageItems: () => new Promise(() => undefined) };
  const state = new StorageState(
    pageWith({ url: async () => "https://a.test/", quota: async () => undefined, ...hangs }),
  );
  unawaited(state.load, "storage");
  await vi.waitFor(() => expect(state.cookies).toHaveLength(1));
  expect(state.items.local).toBeUndefined();
});

test("what is deleted is gone from the list before a slow line has answered, and back if it couldn't be", async () => {
  const logins = ["a", "b"].map((user) => ({ host: "a.test", realm: user, user, password: "" }));
  const { promise: answer, reject: refuse } = Promise.withResolvers<void>();
  Object.assign(app.webViews, { cookies: async () => [], logins: async () => logins, forgetLogins: () => answer });
  const items = [{ key: "a", value: "1" }];
  const view = { url: async () => "https://a.test/", storageItems: async () => items, quota: async () => undefined };
  const state = new StorageState(pageWith({ ...view, removeStorageItem: () => answer }));
  await state.load();
  // It was under way when the player deleted something.
  const read = state.load();
  const work = [state.forgetLogins(logins.slice(0, 1)), state.removeItem("local", "a")];
  await read;
  expect([state.logins, state.items.local, state.items.session]).toEqual([[logins[1]], [], items]);
  refuse(new Error("no"));
  expect(await Promise.all(work)).toEqual([false, false]);
  await vi.waitFor(() => expect([state.logins, state.items.local]).toEqual([logins, items]));
});

test("a cookie that ends today is still there today", () => {
  const end = new Date(endOf("2031-05-17"));
  expect([end.getDate(), end.getHours(), end.getMinutes()]).toEqual([17, 23, 59]);
});

test("what changed among a page's scripts is counted by name and source", () => {
  const before = new Map([
    ["kept", "1"],
    ["changed", "1"],
    ["gone", "1"],
  ]);
  const after = new Map([
    ["kept", "1"],
    ["changed", "2"],
    ["new", "1"],
  ]);
  expect(changesBetween(before, after)).toEqual({ changed: 2, removed: 1 });
  const url = "https://a.test/city.php";
  expect(matchRuleOf(["https://b.test/*", "*"], url)).toBe("*");
  expect(matchRuleOf(["https://a.test/city*"], url)).toBe("https://a.test/city*");
  expect(matchRuleOf(["https://*.test/*"], url)).toBe("Unknown");
});
