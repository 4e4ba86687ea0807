import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, registerAndInitInstance, the } from "../../../config/registry.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import type { CreatePageModule } from "../page/page_module.ts";
import { createTestPage, runScriptInTestDocument } from "../page/testing.ts";
import { bountiesFilterModule } from "./bounties/bounties_modules.tsx";
import { jailFilterModule, quickBailAndBustModule } from "./jail/jail_modules.tsx";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  provide("SettingsProvider", () => new SettingsProvider());
  registerAndInitInstance("UserController", { playerName: "MaraQuill" } as never);
});
afterEach(() => platform.end());

/** Loads a page of the game and runs the scripts of these modules in it. */
async function loadGamePage(path: string, content: string, ...make: CreatePageModule[]) {
  document.body.innerHTML = content;
  const { page } = createTestPage({
    currentUrl: `${platform.config.gameSite}/${path}`,
    runScript: runScriptInTestDocument,
  });
  for (const module of make.map((one) => one(page))) {
    onTestFinished(() => module.dispose?.());
    await module.onLoadStop?.("");
  }
}
const waitForUpdate = () => new Promise((done) => setTimeout(done, 10));
const getVisibleIds = () =>
  [...document.querySelectorAll<HTMLElement>("li")].flatMap((row) => (row.style.display === "none" ? [] : row.id));

const createInmateRow = (
  id: string,
  level: number,
  time: string,
) => `<li id="${id}"><span class="user name">${id}</span>
  <i class="level">LEVEL: ${level}</i><i class="time">TIME LEFT: ${time}</i>
  <a class="bye" href="?XID=1&step=buy"></a><a class="bust" href="?XID=1&step=breakout"></a></li>`;

test("jail: shows only matching inmates, also in newly loaded rows, and everybody without filters", async () => {
  const settings = the("SettingsProvider");
  settings.jailFilter = { ...settings.jailFilter, levelMin: 10, timeMax: 2, scoreMax: 900, excludeSelf: true };
  const rows =
    createInmateRow("low", 9, "10m") + createInmateRow("edge", 10, "1h 30m") + createInmateRow("high", 11, "1h 30m");
  await loadGamePage("jailview.php", `<ul class="users-list">${rows}</ul>`, jailFilterModule);
  expect(getVisibleIds()).toEqual(["edge"]);

  const inmateList = document.querySelector("ul")!;
  inmateList.innerHTML =
    createInmateRow("long", 10, "2h 1m") + createInmateRow("MARAQUILL", 1, "90h") + createInmateRow("short", 50, "59s");
  await waitForUpdate();
  expect(getVisibleIds()).toEqual(["MARAQUILL", "short"]);
  settings.jailFilter = { ...settings.jailFilter, levelMin: 51 };
  expect(getVisibleIds()).toEqual(["MARAQUILL"]);
  inmateList.innerHTML = rows;
  await waitForUpdate();
  expect(getVisibleIds()).toEqual([]);
  settings.jailFilter = { ...settings.jailFilter, timeMin: 1 };
  inmateList.innerHTML += `<li id="nobody else">No more players in jail</li>`;
  await waitForUpdate();
  expect(getVisibleIds()).toEqual(["nobody else"]);
  inmateList.lastElementChild!.remove();
  settings.jailFilter = { ...settings.jailFilter, enabled: false };
  expect(getVisibleIds()).toEqual(["low", "edge", "high"]);
});

test("jail: quick bail and bust change the links only while they are switched on", async () => {
  const settings = the("SettingsProvider");
  settings.jailFilter = { ...settings.jailFilter, bailTicked: true };
  await loadGamePage(
    "jailview.php",
    `<ul class="users-list">${createInmateRow("one", 1, "1m")}</ul>`,
    quickBailAndBustModule,
  );
  const getLinkSteps = () =>
    [...document.querySelectorAll("a")].map((link) => link.getAttribute("href")!.split("step=")[1]);
  expect(getLinkSteps()).toEqual(["buy1", "breakout"]);
  settings.jailFilter = { ...settings.jailFilter, bustTicked: true };
  expect(getLinkSteps()).toEqual(["buy1", "breakout1"]);
  document.querySelector("ul")!.innerHTML += createInmateRow("two", 1, "1m");
  await waitForUpdate();
  expect(getLinkSteps()).toEqual(["buy1", "breakout1", "buy1", "breakout1"]);
  settings.jailFilter = { ...settings.jailFilter, bailTicked: false };
  expect(getLinkSteps()).toEqual(["buy", "breakout1", "buy", "breakout1"]);
});

test("jail: filters reused rows again and keeps the links of their new inmates", async () => {
  const settings = the("SettingsProvider");
  settings.jailFilter = { ...settings.jailFilter, levelMin: 10, bailTicked: true };
  const rows = `<ul class="users-list">${createInmateRow("row", 9, "1m")}</ul>`;
  await loadGamePage("jailview.php", rows, jailFilterModule, quickBailAndBustModule);
  expect(getVisibleIds()).toEqual([]);
  const bailLink = document.querySelector(".bye")!;
  (document.querySelector(".level")!.firstChild as Text).data = "LEVEL: 10";
  bailLink.setAttribute("href", "?XID=2&step=buy");
  await waitForUpdate();
  expect([getVisibleIds(), bailLink.getAttribute("href")]).toEqual([["row"], "?XID=2&step=buy1"]);
  bailLink.setAttribute("href", "?XID=3&step=buy");
  settings.jailFilter = { ...settings.jailFilter, bailTicked: false };
  expect(bailLink.getAttribute("href")).toBe("?XID=3&step=buy");
});

test("bounties: hides targets above a level, and on demand those who can't be attacked", async () => {
  const settings = the("SettingsProvider");
  const createBountyRow = (id: string, level: number, color: string) =>
    `<li id="${id}"><i class="level">Level: ${level}</i><i class="user-${color}-status"></i></li>`;
  const rows =
    createBountyRow("a", 35, "green") +
    createBountyRow("b", 36, "green") +
    createBountyRow("c", 1, "red") +
    createBountyRow("d", 1, "blue");
  await loadGamePage(
    "bounties.php",
    `<ul class="bounties-list">${rows}<li id="end" class="clear"></li></ul>`,
    bountiesFilterModule,
  );
  expect(getVisibleIds()).toEqual(["a", "b", "c", "d", "end"]);
  settings.bountiesFilter = { levelMax: 35, removeRed: false };
  expect(getVisibleIds()).toEqual(["a", "c", "d", "end"]);
  settings.bountiesFilter = { levelMax: 35, removeRed: true };
  expect(getVisibleIds()).toEqual(["a", "end"]);
});
