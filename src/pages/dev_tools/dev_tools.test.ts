/*
 * Tests the logic behind the developer tools: command history, formatting, the network table, page
 * storage and the comparison of user scripts. Most tests of pure functions compare several inputs
 * with a list of results in one assertion. The stateful tests replace the engine view and methods
 * of `app.webViews` with mocks, load a state object and check what it exposes. Promises that stay
 * pending or are rejected on demand reproduce slow pages and failed requests.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Cookie } from "../../platform/web_views.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { getIsoDateEndMs } from "../../utils/days.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createTestPage } from "../../widgets/webviews/page/testing.ts";
import { CommandHistory } from "./command_history.ts";
import { NetworkState } from "./network_state.ts";
import {
  formatBytes,
  formatMilliseconds,
  getFileNameHostAndImageType,
  getGridLineValues,
  getRequestPhaseDurations,
} from "./resources.ts";
import { countChangedUserScripts, guessMatchingPatternForDisplay } from "./script_changes.ts";
import { WebPageStorageState } from "./storage_state.ts";

/**
 * Replaced before each test, because some tests overwrite methods of `app.webViews`.
 */
let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(() => app.end());

/** Creates a web page whose engine view is this mock. */
const createPageWithView = (view: object) => createTestPage({ controller: { view } as never }).page;

test("recalls commands from the newest to the oldest, and an empty field after the newest", () => {
  const history = new CommandHistory();
  // With no commands, both directions return undefined, which differs from the "" that follows the
  // newest command.
  expect([history.recallPrevious(), history.recallNext()]).toEqual([undefined, undefined]);
  // The repeated "two" is stored once, so the list is "one", "two" and the index starts at 2.
  for (const command of ["one", "two", "two"]) history.add(command);
  // The index moves 2 → 1 → 0, stays at 0 for the third call, then goes to 1 and 2. Index 2 is
  // past the end and gives "".
  const recalledCommands = [
    history.recallPrevious(),
    history.recallPrevious(),
    history.recallPrevious(),
    history.recallNext(),
    history.recallNext(),
  ];
  expect(recalledCommands).toEqual(["two", "one", "one", "two", ""]);
});

test("formats sizes, times, file names and chart steps", () => {
  // Zero has no decimals. GB is the largest unit here, so 2 ** 50 bytes become 2 ** 20 GB instead
  // of moving to a higher unit.
  expect([0, 3, 500, 1024, 1536, 2 ** 50].map(formatBytes)).toEqual([
    "0 B",
    "3.00 B",
    "500.00 B",
    "1.00 KB",
    "1.50 KB",
    "1048576.00 GB",
  ]);
  // The unit is chosen before rounding: 999.6 is below 1000 and becomes "1000 ms", and 59,999
  // becomes "60.0 s" rather than "1.0 m".
  expect([87.4, 999.6, 2500, 59_999, 60_000].map(formatMilliseconds)).toEqual([
    "87 ms",
    "1000 ms",
    "2.5 s",
    "60.0 s",
    "1.0 m",
  ]);
  const parsedUrls = ["https://www.a.test/img/x.SVG?v=1", "https://www.a.test/", "no address"].map((name) =>
    getFileNameHostAndImageType({ name }),
  );
  expect(parsedUrls).toEqual([
    { fileName: "x.SVG", host: "a.test", imageType: "image/svg+xml" },
    { fileName: "a.test", host: "a.test", imageType: "" },
    null,
  ]);
  // The connection ends before it starts (3 - 4), which must give 0 and not -1. The only positive
  // phase is the wait for the response, 9 - 5 = 4. Phases with missing timestamps count as 0.
  expect(
    getRequestPhaseDurations({ requestStart: 5, responseStart: 9, connectStart: 4, connectEnd: 3 }).map(([, ms]) => ms),
  ).toEqual([0, 0, 0, 4, 0]);
  // Browsers report zeros for the detailed timestamps of a cross-origin resource that doesn't
  // allow timing access. A plain subtraction would show 4200 - 0 as a download of 4200 ms.
  const resourceOfAnotherSite = { requestStart: 0, responseStart: 0, responseEnd: 4200 };
  expect(getRequestPhaseDurations(resourceOfAnotherSite).every(([, ms]) => ms === 0)).toBe(true);
  // Lines stand at multiples of the step, without 0 and within the maximum: 700 gets a step of
  // 200, and 800 would be too far. A maximum of 0.3 is below the first line at 1.
  expect([getGridLineValues(700), getGridLineValues(2.5), getGridLineValues(0.3)]).toEqual([
    [200, 400, 600],
    [1, 2],
    [],
  ]);
});

test("remembers the network table's sort order, and ignores invalid data from the web page", async () => {
  // The durations 1, 9 and 5 identify the rows in the assertions below. The middle row has a name
  // and a start time of the wrong type, but must still be listed.
  const resources = [
    { name: "https://a.test/b?z", startTime: 2, duration: 1 },
    { name: 7, startTime: "never", duration: 9 },
    { name: "https://a.test/a", startTime: 1, duration: 5 },
  ];
  const page = createPageWithView({ evaluate: async () => JSON.stringify(resources) });
  const state = new NetworkState(page);
  await state.loadSortAndResources();
  const getDurations = () => state.sortedResources.map(({ duration }) => duration);
  expect(getDurations()).toEqual([9, 5, 1]);
  // The order 1, 5, 9 stands for the start times 2, 1 and "never", so the latest start comes first
  // and the invalid one last. After sorting by time, the same numbers mean shortest first.
  state.tableSort.sortBy("start");
  expect(getDurations()).toEqual([1, 5, 9]);
  state.tableSort.sortBy("time");
  expect(getDurations()).toEqual([1, 5, 9]);
  // The column is saved in the background, so the test polls until the index of the last chosen
  // column is stored.
  await vi.waitFor(async () => expect(await prefs.getDevToolsNetworkSortColumn()).toBe(3));
  // Stores an invalid column index. The nearest column is then selected.
  await prefs.setDevToolsNetworkSortColumn(-1);
  const nextState = new NetworkState(page);
  await nextState.loadSortAndResources();
  expect([nextState.tableSort.columnName, nextState.tableSort.isAscending]).toEqual(["name", true]);
  // "{}" is valid JSON but not an array, and must leave an empty list.
  const brokenState = new NetworkState(createPageWithView({ evaluate: async () => "{}" }));
  await brokenState.loadResources();
  expect(brokenState.resources).toEqual([]);
});

test("keeps a cookie's other attributes when it is edited, and reports a rejected cookie", async () => {
  const url = "https://www.a.test/x";
  const storedCookie: Cookie = {
    name: "a",
    value: "1",
    domain: "www.a.test",
    path: "/x",
    httpOnly: true,
    sameSite: "Strict",
  };
  const setCookie = vi.fn(async () => undefined);
  Object.assign(app.webViews, { getCookies: async () => [storedCookie], setCookie, getHttpAuthLogins: async () => [] });
  const engineView = {
    getUrl: async () => url,
    getStorageItems: async () => [],
    getStorageUsageAndQuota: async () => ({ usage: 1, quota: 2 }),
  };
  const state = new WebPageStorageState(createPageWithView(engineView));
  await state.load();
  expect(await state.changeCookieValueAndExpiry(storedCookie, { value: "2", expiresMs: 5 })).toBe(true);
  // The stored domain equals the page's host, so it is left out: naming it would turn a host-only
  // cookie into one that subdomains receive too. The edit below keeps ".a.test", because that
  // cookie already covers subdomains.
  expect(setCookie).toHaveBeenCalledWith(url, { ...storedCookie, value: "2", expiresMs: 5, domain: undefined });
  await state.changeCookieValueAndExpiry({ ...storedCookie, domain: ".a.test" }, { value: "2", expiresMs: undefined });
  expect(setCookie).toHaveBeenLastCalledWith(url, {
    ...storedCookie,
    value: "2",
    expiresMs: undefined,
    domain: ".a.test",
  });
  // Rejects just the next call. `addCookie` must turn the error into false instead of throwing.
  setCookie.mockRejectedValueOnce(new Error("no"));
  expect(await state.addCookie({ name: "b", value: "" })).toBe(false);
});

test("shows the cookies of a web page that doesn't respond", async () => {
  Object.assign(app.webViews, {
    getCookies: async () => [{ name: "a", value: "1" }],
    getHttpAuthLogins: async () => [],
  });
  // This promise never settles, so the test polls for the cookies instead of waiting for the whole
  // load.
  const hangingView = { getStorageItems: () => new Promise(() => undefined) };
  const state = new WebPageStorageState(
    createPageWithView({
      getUrl: async () => "https://a.test/",
      getStorageUsageAndQuota: async () => undefined,
      ...hangingView,
    }),
  );
  unawaited(state.load, "storage");
  await vi.waitFor(() => expect(state.cookies).toHaveLength(1));
  // Undefined means that no items have arrived yet, unlike an empty list.
  expect(state.localAndSessionItems.local).toBeUndefined();
});

test("removes deleted entries from the list at once, and restores them after an error", async () => {
  const logins = ["a", "b"].map((user) => ({ host: "a.test", realm: user, user, password: "" }));
  // Both deletions wait for this one promise, so they stay pending until `refuse` is called and
  // then fail together.
  const { promise: answer, reject: refuse } = Promise.withResolvers<void>();
  Object.assign(app.webViews, {
    getCookies: async () => [],
    getHttpAuthLogins: async () => logins,
    deleteGivenHttpAuthLogins: () => answer,
  });
  const items = [{ key: "a", value: "1" }];
  const engineView = {
    getUrl: async () => "https://a.test/",
    getStorageItems: async () => items,
    getStorageUsageAndQuota: async () => undefined,
  };
  const state = new WebPageStorageState(createPageWithView({ ...engineView, removeStorageItem: () => answer }));
  await state.load();
  // Starts a load before the deletions. Its response still contains the deleted entries.
  const earlierLoad = state.load();
  // Both deletions start before the earlier load is awaited. This order makes the outdated
  // response arrive while they are pending, and it must not bring the entries back.
  const deletions = [state.deleteGivenHttpAuthLogins(logins.slice(0, 1)), state.removeItem("local", "a")];
  await earlierLoad;
  // The mock returns the same items for local and session storage. Only the local list loses "a",
  // although the session list has the same key.
  expect([
    state.httpAuthLoginsOfAllSites,
    state.localAndSessionItems.local,
    state.localAndSessionItems.session,
  ]).toEqual([[logins[1]], [], items]);
  refuse(new Error("no"));
  expect(await Promise.all(deletions)).toEqual([false, false]);
  // The entries may return after the deletions have resolved to false, hence the polling.
  await vi.waitFor(() =>
    expect([state.httpAuthLoginsOfAllSites, state.localAndSessionItems.local]).toEqual([logins, items]),
  );
});

test("sets a cookie to expire at the end of the chosen day", () => {
  const expiryDate = new Date(getIsoDateEndMs("2031-05-17"));
  // These getters use local time, so the expected end is 23:59 on the 17th in the user's time
  // zone, not in UTC.
  expect([expiryDate.getDate(), expiryDate.getHours(), expiryDate.getMinutes()]).toEqual([17, 23, 59]);
});

test("counts changed and removed scripts by name and source", () => {
  const previousScripts = new Map([
    ["kept", "1"],
    ["changed", "1"],
    ["gone", "1"],
  ]);
  const currentScripts = new Map([
    ["kept", "1"],
    ["changed", "2"],
    ["new", "1"],
  ]);
  // "changed" has a new source and "new" has a new name, which makes 2. "gone" is the one removed,
  // and "kept" counts nowhere.
  expect(countChangedUserScripts(previousScripts, currentScripts)).toEqual({
    addedOrChangedScriptCount: 2,
    removedScriptCount: 1,
  });
  const url = "https://a.test/city.php";
  // The pattern for another host is passed over, and "*" fits any URL. Below, a fixed start with a
  // trailing wildcard is recognised too, while a wildcard inside the host gives "Unknown".
  expect(guessMatchingPatternForDisplay(["https://b.test/*", "*"], url)).toBe("*");
  expect(guessMatchingPatternForDisplay(["https://a.test/city*"], url)).toBe("https://a.test/city*");
  expect(guessMatchingPatternForDisplay(["https://*.test/*"], url)).toBe("Unknown");
});
