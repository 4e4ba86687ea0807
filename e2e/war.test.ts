import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test, vi } from "vitest";
import { startTestDesktop } from "../host/desktop/testing.ts";
import { startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds, Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

const createButtonTapper = (page: Page) => (name: string) =>
  page.getByRole("button", { name, exact: true }).first().tap();

/** Opens the war page and adds an enemy faction to it. */
async function openWarPage(page: Page) {
  const tapButton = createButtonTapper(page);
  await tapButton("Menu");
  await page.getByRole("link", { name: "Chaining" }).tap();
  await tapButton("Add faction");
  await page.getByLabel("Insert faction ID").fill("9533");
  await page.keyboard.press("Enter");
  await page.getByText("Added Fox & Thistle").waitFor();
  await tapButton("Close");
}

test("adds an enemy faction from the ranked wars, and sorts its members by weights that a finger sets, also after a reload", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_rankedWarsInMenu: true };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  const tapButton = (name: string | RegExp) => page.getByRole("button", { name }).first().tap();
  const tapTab = (name: string) => page.getByRole("tab", { name }).tap();
  const openSection = async (section: string) => {
    await page.getByRole("button", { name: "Menu", exact: true }).first().tap();
    await page.getByRole("link", { name: section }).tap();
  };
  const levelLabels = page.getByRole("article").locator(".pc-level");
  const expectWeakestFirst = () =>
    expect
      .poll(async () => (await levelLabels.allInnerTexts()).slice(0, 4).map((text) => Number(text.slice(1))), {
        timeout: maxWaitMs,
      })
      .toSatisfy(
        ([first, ...others]: number[]) =>
          others.length === 3 && first! < 10 && others.every((level) => level >= first!),
      );

  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await openSection("Ranked Wars");
  await tapTab("Upcoming");
  await tapButton("Add Fox & Thistle to War page");
  await page.getByRole("button", { name: "Remove Fox & Thistle from War page" }).waitFor();

  await openSection("Chaining");
  await tapTab("War");
  await tapButton("Sort and filter");
  await tapTab("Smart Score");
  await tapButton("Activate Smart Score sorting");
  const levelKnobRect = await page
    .locator(".MuiSlider-thumb", { has: page.getByRole("slider", { name: "Level" }) })
    .boundingBox();
  const knobPoint = { x: levelKnobRect!.x + levelKnobRect!.width / 2, y: levelKnobRect!.y + levelKnobRect!.height / 2 };
  await (await Fingers.create(page)).swipe(knobPoint, { x: knobPoint.x - 100, y: knobPoint.y });
  await page.getByText("Target: Low level • Importance: High").waitFor();
  await page.keyboard.press("Escape");
  await expectWeakestFirst();
  await page.reload();
  await openSection("Chaining");
  await expectWeakestFirst();
});

test("finds enemies who can be attacked now, pins one, attacks, and updates the list afterwards", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_chainingCurrentPage: 2 },
  });
  onTestFinished(() => player.end());
  const { app, page, fingers } = player;
  const tapButton = createButtonTapper(page);
  await tapButton("Close browser");
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await controlGame(app.dataFolder, "player", { player: "MaraQuill", war: 0 });

  await openWarPage(page);

  const cards = page.getByRole("article");
  const getMemberNames = () => cards.evaluateAll((all) => all.map((card) => card.getAttribute("aria-label")!));
  const expectFirstMember = async (name: string) =>
    expect.poll(async () => (await getMemberNames())[0], { timeout: maxWaitMs }).toBe(name);
  await tapButton("Only who is okay");
  await cards.nth(1).waitFor();
  await expect.poll(() => cards.filter({ hasNotText: "Okay" }).count()).toBe(0);
  const [firstName = "", secondName = ""] = await getMemberNames();
  const card = page.getByRole("article", { name: secondName, exact: true });
  // Waits until the card has moved to its place.
  await card.tap({ trial: true });
  const { x, y } = (await card.boundingBox())!;
  await fingers.swipe({ x: x + 60, y: y + 60 }, { x: x + 320, y: y + 60 });
  await tapButton(`Pin: ${secondName}`);
  await expectFirstMember(secondName);

  // Makes the list so recent that only a tap in the game causes another update.
  await tapButton("Update");
  await page.getByText(/^Successfully updated/).waitFor();
  await cards.first().getByText(secondName, { exact: true }).tap();
  await page.locator(".k-web:visible .k-title").getByText(secondName, { exact: true }).waitFor();
  for (const name of [firstName, secondName])
    await controlGame(app.dataFolder, "player", { player: name, hit: { by: "MaraQuill", seconds: 3_000 } });
  await player.tapWebPageElement("main button", "page.php?sid=attack&user2ID=2431676");
  await tapButton("Close browser");
  // Expects both to disappear. Without the tap, the app would soon request only the one whose attack page was open.
  await expect
    .poll(getMemberNames, { timeout: 20_000 })
    .toSatisfy((names: string[]) => [firstName, secondName].every((name) => !names.includes(name)));
});

test("reports an enemy's release just before it while the page is closed", async () => {
  const desktopFolder = mkdtempSync(join(tmpdir(), "kuvo-desk-"));
  const desktop = await startTestDesktop(desktopFolder);
  const settings = { kuvo_showCases: finishedTourIds, kuvo_chainingCurrentPage: 2 };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(async () => {
    await app.end();
    await desktop.end();
    await rm(desktopFolder, { recursive: true, force: true });
  });
  const { page } = app;
  const tapButton = createButtonTapper(page);
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await openWarPage(page);

  const name = (await page.getByRole("article").first().getAttribute("aria-label"))!;
  await controlGame(app.dataFolder, "player", { player: name, hit: { by: "MaraQuill", seconds: 600 } });
  await tapButton("Update");
  await Promise.all([
    page.getByText(`${name}'s hospital release notification set`).waitFor(),
    tapButton(`Tap to activate notification release of ${name}`),
  ]);
  await page.close();
  await controlGame(app.dataFolder, "clock", { step: 560 });
  await new Promise((done) => setTimeout(done, 2000));
  expect(desktop.notifications).toEqual([]);
  await controlGame(app.dataFolder, "clock", { step: 25 });
  // On a busy machine, the text begins with how late it comes.
  const body = expect.stringContaining(`${name} is about to be released from hospital!`);
  await vi.waitFor(() => expect(desktop.notifications).toEqual([{ title: "War target", body }]), {
    timeout: maxWaitMs,
  });
});
