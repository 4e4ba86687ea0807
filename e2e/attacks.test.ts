import { expect, inject, onTestFinished, test, vi } from "vitest";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

test("opens the panic browser on the first target who can be attacked when the chain is about to break", async () => {
  const targets = [
    { id: 2_423_757, name: "OdetteMarsh" },
    { id: 2_431_676, name: "PietNovice" },
  ];
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: {
      kuvo_chainWatcherSettings: JSON.stringify({ panicEnabled: true, panicValue: 250 }),
      kuvo_chainWatcherPanicTargets: targets.map((target) => JSON.stringify(target)),
    },
  });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const getVisibleButton = (name: string) => player.getButton(name).locator("visible=true").first();
  const title = page.locator("[data-page=WebViewPanic] .k-title");

  await getVisibleButton("Close browser").click();
  await getVisibleButton("Use the local game's key").click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await controlGame(app.dataFolder, "player", { player: "OdetteMarsh", hospital: 600 });
  await controlGame(app.dataFolder, "player", { player: "MaraQuill", chain: { hits: 47, timeout: 240 } });
  await getVisibleButton("Menu").click();
  await page.getByRole("link", { name: "Chaining" }).click();
  await getVisibleButton("Panic mode").click();

  await title.getByText("PietNovice").waitFor();
  await page.getByText(/^Skipped OdetteMarsh,/).waitFor();
  // Hides the chain panel, so that the picture has the same position as in a tab.
  await getVisibleButton("Chain panel").click();
  await vi.waitFor(
    async () => {
      await player.tapWebPageElement("main button", "page.php?sid=attack&user2ID=2431676");
      expect(await controlGame(app.dataFolder, "player", { player: "PietNovice" })).toMatchObject({
        status: { state: "Hospital" },
      });
    },
    { interval: 1000 },
  );
});

test("skips targets in hospital and shows the user's notes on the others", async () => {
  const targetIds = [2_423_757, 2_431_676, 2_439_595, 2_415_838, 2_447_514];
  const notes = { 2431676: "Easy", 2415838: "Hits back" };
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: {
      kuvo_targetSkippingFirst: true,
      kuvo_targetsList: targetIds.map((id, index) => JSON.stringify({ player_id: id, name: `Target ${index + 1}` })),
      kuvo_playerNotes: JSON.stringify(Object.entries(notes).map(([playerId, note]) => ({ playerId, note }))),
    },
  });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const getVisibleButton = (name: string) => player.getButton(name).locator("visible=true").first();
  await getVisibleButton("Close browser").click();
  await getVisibleButton("Use the local game's key").click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  for (const [index, id] of targetIds.entries()) {
    const hospital = index % 2 === 0 && index < 4 ? 3600 : 0;
    await controlGame(app.dataFolder, "player", {
      player: id,
      travel: { to: "Zendra", seconds: 0 },
      jail: 0,
      hospital,
    });
  }

  await getVisibleButton("Menu").click();
  await page.getByRole("link", { name: "Chaining" }).click();
  // Waits for everything at once, as the messages disappear after some seconds.
  await Promise.all([
    page.getByText("Target 1", { exact: true }).click(),
    player.waitForTitle("Target 2"),
    page.getByText("Skipped Target 1,").waitFor(),
    page.locator(".k-toast").getByText("Easy").waitFor(),
  ]);
  await Promise.all([
    getVisibleButton("Next attack").click(),
    player.waitForTitle("Target 4"),
    page.locator(".k-toast").getByText("Hits back").waitFor(),
  ]);
  const waitForTargetCard = async (name: string) => {
    await getVisibleButton("Menu").click();
    await page.getByRole("link", { name: "Chaining" }).click();
    await vi.waitFor(
      async () => {
        await controlGame(app.dataFolder, "clock", { step: 15 });
        expect(await page.getByRole("article", { name }).count()).toBe(1);
      },
      { interval: 1000 },
    );
  };
  await page.reload();
  await waitForTargetCard("PietNovice");
  await getVisibleButton("Browser").click();
  await getVisibleButton("Next attack").click();
  await player.waitForTitle("Target 5");
  await getVisibleButton("End the series").click();
  await player.waitForTitle("Attacking");

  await page.getByText("2 attacked targets will auto update").waitFor();
  await getVisibleButton("Close browser").click();
  await waitForTargetCard("MidnightOtter");
});
