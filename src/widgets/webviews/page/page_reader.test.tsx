import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../../host/testing.ts";
import { runInTestDocument, testPage } from "./testing.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await testPlatform();
});
afterEach(() => platform.end());

test("reads all values with one script, repeats that until they are there, and resets them for another trade", async () => {
  const toGameUrl = (path: string) => `${platform.config.gameSite}/${path}`;
  const runScript = vi.fn((source: string) =>
    runInTestDocument(source.replace("location.href", JSON.stringify(page.currentUrl))),
  );
  const { page, reader } = testPage({ runScript });
  const onTrade = { gamePages: ["trade"] as const };
  const money = page.query({ ...onTrade, read: () => document.querySelector(".money")?.textContent ?? undefined });
  const lines = page.query({
    ...onTrade,
    getArgument: () => "li",
    read: (tag: string) => document.querySelectorAll(tag).length,
  });
  const other = page.query({ gamePages: ["jail"], read: () => 1 });
  const openPage = (path: string) => runInAction(() => Object.assign(page, { currentUrl: toGameUrl(path) }));

  document.body.innerHTML = "<li></li>";
  openPage("trade.php#step=view&ID=5");
  await vi.waitFor(() => expect(lines.value).toBe(1));
  expect([money.value, other.value]).toEqual([null, null]);
  document.body.innerHTML = "<li></li><p class=money>$7</p>";
  await vi.waitFor(() => expect(money.value).toBe("$7"));

  document.body.innerHTML = "<li></li>";
  openPage("trade.php#step=log&ID=5");
  await vi.waitFor(() => expect(money.value).toBeNull());
  expect(lines.value).toBe(1);

  document.body.innerHTML = "";
  openPage("trade.php#step=view&ID=6");
  expect([money.value, lines.value]).toEqual([null, null]);
  await vi.waitFor(() => expect(lines.value).toBe(0));
  runScript.mockClear();
  openPage("item.php");
  await new Promise((done) => setTimeout(done, 300));
  expect(runScript).not.toHaveBeenCalled();
  reader.dispose();
});

test("ignores a response from a page that has been left", async () => {
  const answers: ((answer: unknown) => void)[] = [];
  const { page, reader } = testPage({ runScript: () => new Promise((done) => answers.push(done)) });
  const name = page.query({ gamePages: ["profile"], read: () => "" });
  const openProfile = (id: number) =>
    runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/profiles.php?XID=${id}` }));
  openProfile(1);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  openProfile(2);
  answers[0]!([{ it: "Ann" }]);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  expect(name.value).toBeNull();
  answers[1]!([{ it: "Bob" }]);
  await vi.waitFor(() => expect(name.value).toBe("Bob"));
  reader.dispose();
});

test("forgets a value 10 seconds after the page has stopped showing it", async () => {
  let lateMs = 0;
  const now = vi.spyOn(performance, "now").mockImplementation(() => Date.now() + lateMs);
  let shown: object = { it: "$7" };
  const runScript = vi.fn(async () => [shown]);
  const { page, reader } = testPage({ runScript });
  const money = page.query({ gamePages: ["trade"], read: () => "" });
  runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/trade.php#step=view&ID=5` }));
  await vi.waitFor(() => expect(money.value).toBe("$7"));
  shown = {};
  runScript.mockClear();
  reader.onPageChanged();
  await vi.waitFor(() => expect(runScript).toHaveBeenCalledTimes(2));
  expect(money.value).toBe("$7");
  lateMs = 11_000;
  await vi.waitFor(() => expect([money.value, money.isKnown]).toEqual([null, false]));
  now.mockRestore();
  reader.dispose();
});
