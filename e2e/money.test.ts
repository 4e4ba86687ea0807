import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

let player: Player;
beforeEach(async () => {
  player = await Player.start({ browser: inject("browser"), settings: { kuvo_tradePriceProvider: "zendraW3b" } });
  await player.button("Close browser").tap();
  await player.button("Use the local game's key").tap();
  await player.page.getByText("MaraQuill").first().waitFor();
  await player.button("Browser").tap();
});
afterEach(() => player.end());

test("adds up a growing trade, includes the last change in its receipt, and updates the shares of a vault", async () => {
  const { page, app } = player;
  await player.openPath("trade.php#step=view&ID=8001");
  const panel = page.getByRole("region", { name: "Trade Calculator" });
  await panel.getByText("$1,250,000", { exact: true }).waitFor();
  await player.tapElement("button[name=money]", "trade.php#step=view&ID=8001");
  await panel.getByText("$1,251,000", { exact: true }).waitFor();
  const list = panel.locator("b.td-total").filter({ hasText: "$" });
  const copyReceiptLink = async () => {
    await panel.getByRole("button", { name: "Copy the receipt's link" }).tap();
    const toast = page.getByText("Receipt URL copied to clipboard");
    await toast.tap();
    await toast.waitFor({ state: "detached" });
    return page.evaluate(() => navigator.clipboard.readText());
  };
  const [before, first] = [await list.innerText(), await copyReceiptLink()];
  await controlGame(app.folder, "player", { player: "TobiasFenn", trade: { trade: 8001, item: 8, amount: 5 } });
  await expect.poll(() => list.innerText(), { timeout: 15_000 }).not.toBe(before);
  expect(await copyReceiptLink()).not.toBe(first);
  await panel.getByRole("button", { name: "Edit the receipt's prices" }).tap();
  await page.getByLabel(/x5: price per item/).waitFor();
  await player.button("Cancel").tap();

  await player.openPath("properties.php#/p=options&tab=vault");
  await player.button("Vault configuration").tap();
  await player.button("Initialise").tap();
  await page.getByLabel("MaraQuill's share").fill("12000000");
  await player.button("Set").tap();
  await player.button("Back").tap();
  await controlGame(app.folder, "player", { player: "TobiasFenn", vault: { change: 5_000 } });
  await player.button("Reload").tap();
  const vault = page.getByRole("region", { name: "Vault share" });
  await vault.getByText("$30,005,000").waitFor();
  await vault.getByText("$12,000,000").waitFor();
});
