/*
 * Checks when values read from a web page appear, stay and vanish. `createTestPage` supplies a
 * page and its reader, and the `runScript` given to it plays the web page, either by running the
 * real script in the test document or by returning prepared results. A test registers its values
 * first, then changes `currentUrl` in a MobX action, which makes the reader schedule a read. The
 * expectations depend on the reader's delays, so changing those can break them.
 */
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { createTestPage, runScriptInTestDocument } from "./testing.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(() => platform.end());

test("reads all values with one script, repeats that until they are there, and resets them for another trade", async () => {
  const toGameUrl = (path: string) => `${platform.config.gameSite}/${path}`;
  // The script compares `location.href` with the page's address and returns null if they differ.
  // The test document has another address, so the page's own is put in.
  const runScript = vi.fn((source: string) =>
    runScriptInTestDocument(source.replace("location.href", JSON.stringify(page.currentUrl))),
  );
  const { page, reader } = createTestPage({ runScript });
  const tradeQuery = { gamePages: ["trade"] as const };
  const moneyQuery = page.watchPageValueAsObservable({
    ...tradeQuery,
    // A missing element has to give `undefined`, as null would count as a value that was found.
    readValue: () => document.querySelector(".money")?.textContent ?? undefined,
  });
  const lineCountQuery = page.watchPageValueAsObservable({
    ...tradeQuery,
    // Reaches `readValue` as JSON within the script's text, since that function can't use
    // variables from here.
    getArgument: () => "li",
    readValue: (tag: string) => document.querySelectorAll(tag).length,
  });
  const jailQuery = page.watchPageValueAsObservable({ gamePages: ["jail"], readValue: () => 1 });
  const openPage = (path: string) => runInAction(() => Object.assign(page, { currentUrl: toGameUrl(path) }));

  document.body.innerHTML = "<li></li>";
  openPage("trade.php#step=view&ID=5");
  await vi.waitFor(() => expect(lineCountQuery.value).toBe(1));
  expect([moneyQuery.value, jailQuery.value]).toEqual([null, null]);
  document.body.innerHTML = "<li></li><p class=money>$7</p>";
  await vi.waitFor(() => expect(moneyQuery.value).toBe("$7"));

  document.body.innerHTML = "<li></li>";
  openPage("trade.php#step=log&ID=5");
  await vi.waitFor(() => expect(moneyQuery.value).toBeNull());
  // Still 1 because the trade is the same, so the values weren't all reset. Only the money went,
  // being missing at the new address.
  expect(lineCountQuery.value).toBe(1);

  document.body.innerHTML = "";
  openPage("trade.php#step=view&ID=6");
  // Checked without waiting, as the reset for another trade happens before `openPage` returns.
  expect([moneyQuery.value, lineCountQuery.value]).toEqual([null, null]);
  // Zero is a value like any other; only `undefined` means that the page doesn't show it yet.
  await vi.waitFor(() => expect(lineCountQuery.value).toBe(0));
  runScript.mockClear();
  openPage("item.php");
  // Longer than the read delay of 200 ms, so a scheduled read would have run by now.
  await new Promise((done) => setTimeout(done, 300));
  expect(runScript).not.toHaveBeenCalled();
  reader.dispose();
});

test("ignores a response from a page that has been left", async () => {
  const resolveScripts: ((answer: unknown) => void)[] = [];
  const { page, reader } = createTestPage({ runScript: () => new Promise((done) => resolveScripts.push(done)) });
  const nameQuery = page.watchPageValueAsObservable({ gamePages: ["profile"], readValue: () => "" });
  const openProfile = (id: number) =>
    runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/profiles.php?XID=${id}` }));
  openProfile(1);
  await vi.waitFor(() => expect(resolveScripts).toHaveLength(1));
  openProfile(2);
  // Answers the first read only after the address has changed. The reader drops "Ann", counts the
  // value as missing and reads again after 300 ms (200 × 1.5).
  resolveScripts[0]!([{ it: "Ann" }]);
  await vi.waitFor(() => expect(resolveScripts).toHaveLength(2));
  expect(nameQuery.value).toBeNull();
  resolveScripts[1]!([{ it: "Bob" }]);
  await vi.waitFor(() => expect(nameQuery.value).toBe("Bob"));
  reader.dispose();
});

test("forgets a value 10 seconds after the page has stopped showing it", async () => {
  let clockOffsetMs = 0;
  // Lets the test jump ahead in time while the real timers keep running.
  const now = vi.spyOn(performance, "now").mockImplementation(() => Date.now() + clockOffsetMs);
  let scriptResult: object = { it: "$7" };
  const runScript = vi.fn(async () => [scriptResult]);
  const { page, reader } = createTestPage({ runScript });
  const moneyQuery = page.watchPageValueAsObservable({ gamePages: ["trade"], readValue: () => "" });
  runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/trade.php#step=view&ID=5` }));
  await vi.waitFor(() => expect(moneyQuery.value).toBe("$7"));
  scriptResult = {};
  runScript.mockClear();
  reader.onPageContentMayHaveChanged();
  await vi.waitFor(() => expect(runScript).toHaveBeenCalledTimes(2));
  expect(moneyQuery.value).toBe("$7");
  // Beyond the 10 seconds for keeping a value, but within the 30 seconds of retries, so another
  // read still comes and resets it.
  clockOffsetMs = 11_000;
  await vi.waitFor(() => expect([moneyQuery.value, moneyQuery.isValueKnown]).toEqual([null, false]));
  now.mockRestore();
  reader.dispose();
});

test("reads data that the web page draws seconds after fetching them, and newer data without that delay", async () => {
  vi.useFakeTimers();
  let balance = "$1";
  const { page, reader } = createTestPage({ runScript: async () => [{ it: balance }] });
  const balanceQuery = page.watchPageValueAsObservable({ gamePages: ["trade"], readValue: () => "" });
  runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/trade.php#step=view&ID=5` }));
  await vi.advanceTimersByTimeAsync(2000);
  balance = "$2";
  // Reads happen at 200, 1200 and 3700 ms. Only the last one, 2500 ms after the second, can see
  // "$2", which is set at 2000 ms.
  await vi.advanceTimersByTimeAsync(2000);
  const lateBalance = balanceQuery.value;
  reader.onPageContentMayHaveChanged();
  await vi.advanceTimersByTimeAsync(1500);
  balance = "$3";
  reader.onPageContentMayHaveChanged();
  // The next late read would be more than 2 seconds away. The reported change replaces it with a
  // read after 200 ms, so 300 ms are enough.
  await vi.advanceTimersByTimeAsync(300);
  vi.useRealTimers();
  expect([lateBalance, balanceQuery.value]).toEqual(["$2", "$3"]);
});
