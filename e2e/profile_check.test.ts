import type { Locator } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

test("shows the card of the current player for every way to open a profile, and warns before an attack", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_accesibilityNoTextColors: true },
  });
  onTestFinished(() => player.end());
  const { page, app, referenceBrowser } = player;
  const getVisibleButton = (name: string | RegExp) => player.getButton(name).locator("visible=true").first();
  const visibleCard = page.locator("section[aria-label^='About ']").locator("visible=true");
  const visitPath = async (path: string) => {
    await player.browserTitleBar.click();
    await page.getByLabel("Browse URL").fill(`${referenceBrowser.siteUrl}/${path}`);
    await getVisibleButton("Go").click();
  };
  await getVisibleButton("Close browser").click();
  await getVisibleButton("Use the local game's key").click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await getVisibleButton("Browser").click();

  // Delays the game's response about the first player until the second one is on the screen.
  await controlGame(app.dataFolder, "fault", { on: "id=2415838", seconds: 2 });
  await visitPath("profiles.php?XID=2415838");
  await player.waitForTitle("TobiasFenn's Profile");
  await visitPath("profiles.php?XID=2407919");
  await visibleCard.getByText("This is you, you're beautiful!").waitFor();
  await page.waitForTimeout(2000);
  expect(await visibleCard.getAttribute("aria-label")).toBe("About MaraQuill");

  // Follows four links to other profiles: by id and by name, each with and without loading a new document.
  let currentPath = "profiles.php?XID=2407919";
  for (const linkNumber of [1, 2, 3, 4]) {
    const link = `.neighbours a:nth-of-type(${linkNumber})`;
    await player.tapWebPageElement(link, currentPath);
    const name = await referenceBrowser.page.locator(link).textContent();
    await visibleCard.and(page.getByLabel(`About ${name}`, { exact: true })).waitFor();
    await player.waitForTitle(`${name}'s Profile`);
    currentPath = `profiles.php?NID=${name}`;
  }

  // The warning appears later than the attack page, and leaves the page where it is.
  await controlGame(app.dataFolder, "fault", { on: "id=2423757", seconds: 4 });
  await visitPath("loader.php?sid=attack&user2ID=2423757");
  await player.waitForTitle("Attacking");
  const startButtonPoint = await player.getWebElementPointInApp("main button", "loader.php?sid=attack&user2ID=2423757");
  await visibleCard.getByText("CAUTION: this is a fellow faction member!").waitFor();
  expect(await player.getWebElementPointInApp("main button")).toEqual(startButtonPoint);
  // Without text colours, those colours stay that say what no word says.
  const isColored = (element: Locator) =>
    element.evaluate((one) => getComputedStyle(one).color !== getComputedStyle(one.closest("section")!).color);
  expect(await isColored(visibleCard.getByRole("img", { name: /^Xanax: / }))).toBe(true);
  expect(await isColored(visibleCard.getByRole("img", { name: "Idle" }))).toBe(true);
  expect(await isColored(visibleCard.getByText("Hi! Thank you"))).toBe(false);

  await getVisibleButton("Notes on OdetteMarsh:").click();
  await page.getByLabel("Insert note").fill("Not her,\nshe heals");
  await getVisibleButton("Save").click();
  expect(await getVisibleButton("Notes on OdetteMarsh: Not her, she heals").innerText()).toBe("Not her,\nshe heals");
  await getVisibleButton("Add OdetteMarsh to a list").click();
  await getVisibleButton("Add panic target").click();
  await getVisibleButton("Remove panic target").waitFor();
  await getVisibleButton("Close").click();
  await getVisibleButton("OdetteMarsh is in your lists").waitFor();
});
