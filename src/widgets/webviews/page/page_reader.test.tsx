import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../../host/testing.ts";
import { runHere, testPage } from "./testing.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await testPlatform();
});
afterEach(() => platform.end());

test("a page is asked once for all, until it has what is asked for, and another trade starts with nothing", async () => {
  const at = (path: string) => `${platform.config.gameSite}/${path}`;
  const runScript = vi.fn((source: string) =>
    runHere(source.replace("location.href", JSON.stringify(page.currentUrl))),
  );
  const { page, reader } = testPage({ runScript });
  const onTrade = { on: ["trade"] as const };
  const money = page.ask({ ...onTrade, read: () => document.querySelector(".money")?.textContent ?? undefined });
  const lines = page.ask({
    ...onTrade,
    given: () => "li",
    read: (tag: string) => document.querySelectorAll(tag).length,
  });
  const other = page.ask({ on: ["jail"], read: () => 1 });
  const go = (path: string) => runInAction(() => Object.assign(page, { currentUrl: at(path) }));

  document.body.innerHTML = "<li></li>";
  go("trade.php#step=view&ID=5");
  await vi.waitFor(() => expect(lines.answer).toBe(1));
  expect([money.answer, other.answer]).toEqual([null, null]);
  document.body.innerHTML = "<li></li><p class=money>$7</p>";
  await vi.waitFor(() => expect(money.answer).toBe("$7"));

  document.body.innerHTML = "<li></li>";
  go("trade.php#step=log&ID=5");
  await vi.waitFor(() => expect(money.answer).toBeNull());
  expect(lines.answer).toBe(1);

  document.body.innerHTML = "";
  go("trade.php#step=view&ID=6");
  expect([money.answer, lines.answer]).toEqual([null, null]);
  await vi.waitFor(() => expect(lines.answer).toBe(0));
  runScript.mockClear();
  go("item.php");
  await new Promise((done) => setTimeout(done, 300));
  expect(runScript).not.toHaveBeenCalled();
  reader.dispose();
});

test("what a page says that has gone elsewhere meanwhile isn't believed", async () => {
  const answers: ((answer: unknown) => void)[] = [];
  const { page, reader } = testPage({ runScript: () => new Promise((done) => answers.push(done)) });
  const name = page.ask({ on: ["profile"], read: () => "" });
  const go = (id: number) =>
    runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/profiles.php?XID=${id}` }));
  go(1);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  go(2);
  answers[0]!([{ it: "Ann" }]);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  expect(name.answer).toBeNull();
  answers[1]!([{ it: "Bob" }]);
  await vi.waitFor(() => expect(name.answer).toBe("Bob"));
  reader.dispose();
});

test("what a page no longer shows is forgotten after a while: it may only be loading again", async () => {
  let lateMs = 0;
  const now = vi.spyOn(performance, "now").mockImplementation(() => Date.now() + lateMs);
  let shown: object = { it: "$7" };
  const runScript = vi.fn(async () => [shown]);
  const { page, reader } = testPage({ runScript });
  const money = page.ask({ on: ["trade"], read: () => "" });
  runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/trade.php#step=view&ID=5` }));
  await vi.waitFor(() => expect(money.answer).toBe("$7"));
  shown = {};
  runScript.mockClear();
  reader.look();
  await vi.waitFor(() => expect(runScript).toHaveBeenCalledTimes(2));
  expect(money.answer).toBe("$7");
  lateMs = 11_000;
  await vi.waitFor(() => expect([money.answer, money.isTold]).toEqual([null, false]));
  now.mockRestore();
  reader.dispose();
});
