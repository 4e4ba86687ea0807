import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { getSeededRandomNumber, seededPick } from "../sandbox/seeded_random.ts";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

let player: Player;
beforeEach(async () => {
  const jailFilters = JSON.stringify({ levelMin: 30, levelMax: 70 });
  player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_jailOptions: jailFilters },
  });
});
afterEach(() => player.end());

/** Returns the names of the panels above and below the web page. */
const getPanelNames = () =>
  player.page
    .locator(".k-web:visible .k-panels section")
    .evaluateAll((all) => all.map((one) => one.getAttribute("aria-label")));

/** Returns the requests for this path that the game's website has received. */
async function getRequests(path: string): Promise<unknown[]> {
  const { visits } = await (await fetch(`${player.referenceBrowser.gameControlUrl}/log`)).json();
  return visits.filter((visit: { path: string }) => visit.path === path);
}

test("keeps the jail's filters and quick actions when the list changes page and after a reload", async () => {
  const { page, referenceBrowser } = player;
  const countShownPrisoners = async (listPage: number) => {
    await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/jailview.php`);
    await referenceBrowser.page.locator(`[data-turn]:nth-child(${listPage})`).click();
    await referenceBrowser.page.locator(`[data-turn]:nth-child(${listPage})[aria-current]`).waitFor();
    const levels = await referenceBrowser.page.locator(".users-list .level").allTextContents();
    return levels.map((text) => Number(/\d+/.exec(text))).filter((level) => level >= 30 && level <= 70).length;
  };
  // The prisoners change with time. Waits until so few match the filter that the list's page buttons are on the screen.
  const hasSuitableList = async () => {
    const count = await countShownPrisoners(1);
    return count >= 1 && count <= 5 && (await countShownPrisoners(2)) >= 1;
  };
  while (!(await hasSuitableList())) await controlGame(player.app.dataFolder, "clock", { step: 1800 });
  await player.openGamePath("jailview.php");
  await player.getButton(/^Quick bail: OFF/).tap();
  await page.getByLabel("Quick bust").tap();
  await player.getButton(/^JAIL/).tap();

  /** Changes the list in the reference browser to what the app should show with its filters and quick bust. */
  const applyFilters = async () => {
    await referenceBrowser.page.locator(".users-list").waitFor();
    await referenceBrowser.page.locator(".users-list > li").evaluateAll((rows) => {
      for (const row of rows) {
        const level = Number(/Level: (\d+)/.exec(row.textContent)?.[1]);
        if (level < 30 || level > 70) row.remove();
        const bust = row.querySelector<HTMLElement>(".bust")!;
        bust.style.background = "#288a0059";
        bust.querySelector("span")!.style.filter = "brightness(0.5)";
      }
    });
  };
  /**
   * Gives the reference browser the picture's current height, as the panel above it may still be growing. Returns
   * whether both look the same.
   */
  const matchesReference = async () => {
    const { height } = (await page.locator(".k-web:visible .k-picture").boundingBox())!;
    await referenceBrowser.page.setViewportSize({
      ...referenceBrowser.page.viewportSize()!,
      height: Math.round(height),
    });
    return player.matchesReferenceBrowserPicture();
  };
  const bustFirstPrisoner = async () => {
    const link = (await referenceBrowser.page.locator(".bust").first().getAttribute("href"))!;
    await player.tapWebPageElement(".bust");
    await expect.poll(() => getRequests(`/${link}1`)).toHaveLength(1);
  };

  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/jailview.php`);
  await applyFilters();
  await expect.poll(matchesReference).toBe(true);
  const nextPageSelector = "[data-turn]:nth-child(2)";
  await player.tapWebPageElement(nextPageSelector);
  await referenceBrowser.page.locator(nextPageSelector).click();
  await referenceBrowser.page.locator(`${nextPageSelector}[aria-current]`).waitFor();
  await applyFilters();
  await expect.poll(matchesReference).toBe(true);
  await bustFirstPrisoner();

  await player.openGamePath("jailview.php");
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/jailview.php`);
  await applyFilters();
  await expect.poll(matchesReference).toBe(true);
  await bustFirstPrisoner();
});

test("shows no panels on an error page", async () => {
  await player.openGamePath("jailview.php");
  await expect.poll(getPanelNames).toEqual(["JAIL"]);
  const { dataFolder } = player.app;
  await controlGame(dataFolder, "fault", { on: "jailview.php", times: 1000, answer: "502" });
  await player.getButton("Reload").tap();
  await expect.poll(getPanelNames).toEqual([]);
  await controlGame(dataFolder, "fault", { on: "jailview.php", times: 0 });
  await player.getButton("Reload").tap();
  await expect.poll(getPanelNames).toEqual(["JAIL"]);
});

test("shows the right panels on each page of the game, however slowly it loads", async () => {
  await player.getButton("Close browser").tap();
  await player.getButton("Use the local game's key").tap();
  await player.page.getByText("MaraQuill").first().waitFor();
  await player.getButton("Browser").tap();
  const stepCount = Number(process.env.KUVO_STEPS ?? 24);
  const { page, app } = player;
  /** Pages of the game with their expected panels. `from`: a page that links to this one. */
  const gamePages: { path: string; from?: string; shows: string[] }[] = [
    { path: "crimes.php", from: "index.php", shows: ["Quick crimes"] },
    { path: "gym.php", from: "index.php", shows: ["Gym gains"] },
    { path: "city.php", from: "index.php", shows: ["City Finder"] },
    { path: "events.php", from: "index.php", shows: [] },
    { path: "messages.php", from: "index.php", shows: [] },
    { path: "jailview.php", from: "city.php", shows: ["JAIL"] },
    { path: "bounties.php", from: "city.php", shows: ["BOUNTIES"] },
    { path: "newspaper.php", shows: [] },
    { path: "trade.php#step=view&ID=8001", shows: ["Trade Calculator"] },
    { path: "profiles.php?XID=2415838", shows: ["About TobiasFenn"] },
    { path: "profiles.php?XID=2423757", shows: ["About OdetteMarsh"] },
  ];
  /** Opens a page while the game responds slowly. Repeats `openPage` until the game has received a request. */
  const openSlowly = async (path: string, n: number, openPage: () => Promise<void>) => {
    const file = `/${path.split("#")[0]}`;
    const requestCountBefore = (await getRequests(file)).length;
    await controlGame(app.dataFolder, "fault", {
      on: `www${file}`,
      times: 1,
      seconds: getSeededRandomNumber("slow", n),
    });
    const tryToOpen = async () => {
      await openPage();
      for (let attempt = 0; attempt < 20 && (await getRequests(file)).length === requestCountBefore; attempt++)
        await page.waitForTimeout(150);
      return (await getRequests(file)).length;
    };
    await expect.poll(tryToOpen, { message: `step ${n}: ${path} is asked for` }).toBeGreaterThan(requestCountBefore);
  };
  for (let n = 0; n < stepCount; n++) {
    const currentGamePage = seededPick(gamePages, "walk", n);
    const { from } = currentGamePage;
    if (!from || getSeededRandomNumber("link", n) < 0.4)
      await openSlowly(currentGamePage.path, n, () => player.openGamePath(currentGamePage.path));
    else {
      await openSlowly(from, n, () => player.openGamePath(from));
      await expect.poll(getPanelNames).toEqual(from === "city.php" ? ["City Finder"] : []);
      await openSlowly(currentGamePage.path, n, () =>
        player.tapWebPageElement(`main a[href="${currentGamePage.path}"], nav a[href="${currentGamePage.path}"]`, from),
      );
    }
    // In some steps, goes on to the next page before this one has loaded.
    if (getSeededRandomNumber("hurry", n) < 0.3) continue;
    await expect.poll(getPanelNames, { message: `step ${n}: ${currentGamePage.path}` }).toEqual(currentGamePage.shows);
    await page.waitForTimeout(300);
    expect(await getPanelNames(), `step ${n}: ${currentGamePage.path}, a moment later`).toEqual(currentGamePage.shows);
  }
});
