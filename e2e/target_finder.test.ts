import { expect, inject, onTestFinished, test } from "vitest";
import { game } from "./game.ts";
import { Player } from "./player.ts";

test("a player agrees to the battle-score service, registers, finds targets and attacks the third", async () => {
  const player = await Player.start({ browser: inject("browser"), settings: { kuvo_chainingCurrentPage: 4 } });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const cards = page.locator("article");
  await player.button("Close browser").tap();
  await player.button("Use the local game's key").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await player.button("Menu").tap();
  await page.getByRole("link", { name: "Chaining" }).tap();
  await player.button("Review & Enable").tap();
  await player.button("Accept & Enable FFScouter").tap();
  await player.button("Find Targets").tap();
  await player.button("Register Key").tap();
  const { key } = (await game(app.folder, "player", { player: "MaraQuill" })) as { key: string };
  await page.getByLabel("FFScouter API key").fill(key);
  await player.button("Check if key is registered").tap();
  await page.getByLabel("I have read and agree").tap();
  await player.button("Register Key with FFScouter").tap();
  await page.getByText("Key registered successfully").waitFor();
  await player.button("Back").tap();

  await page.getByLabel("Max results").fill("5");
  await player.button("Find Targets").tap();
  await cards.nth(4).waitFor();
  const names = await cards.evaluateAll((all) => all.map((card) => card.getAttribute("aria-label")!));
  expect(names).toHaveLength(5);
  await player.button("Refresh all statuses").tap();
  await page.getByText("Updated 5 targets").waitFor();

  // Beside everything on it that answers by itself.
  const { width, height } = (await cards.nth(2).boundingBox())!;
  await cards.nth(2).tap({ position: { x: width / 2, y: height - 8 } });
  await player.sees(names[2]!);
  await page.getByText(/BS: .+ \| FF: \d\.\d\d/).waitFor();
});
