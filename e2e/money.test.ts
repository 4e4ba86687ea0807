import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

let player: Player;
beforeEach(async () => {
  player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_tradePriceProvider: "zendraW3b" },
  });
  await player.getButton("Close browser").tap();
  await player.getButton("Use the local game's key").tap();
  await player.page.getByText("MaraQuill").first().waitFor();
  await player.getButton("Browser").tap();
});
afterEach(() => player.end());

test("adds up a growing trade, includes the last change in its receipt, and updates the shares of a vault", async () => {
  const { page, app } = player;
  await player.openGamePath("trade.php#step=view&ID=8001");
  const tradePanel = page.getByRole("region", { name: "Trade Calculator" });
  await tradePanel.getByText("$1,250,000", { exact: true }).waitFor();
  await player.tapWebPageElement("button[name=money]", "trade.php#step=view&ID=8001");
  await tradePanel.getByText("$1,251,000", { exact: true }).waitFor();
  const tradeTotals = tradePanel.locator("b.td-total").filter({ hasText: "$" });
  const copyReceiptLink = async () => {
    await tradePanel.getByRole("button", { name: "Copy the receipt's link" }).tap();
    const toast = page.getByText("Receipt URL copied to clipboard");
    await toast.tap();
    await toast.waitFor({ state: "detached" });
    return page.evaluate(() => navigator.clipboard.readText());
  };
  const [totalsBefore, firstReceiptLink] = [await tradeTotals.innerText(), await copyReceiptLink()];
  await controlGame(app.dataFolder, "player", { player: "TobiasFenn", trade: { trade: 8001, item: 8, amount: 5 } });
  await expect.poll(() => tradeTotals.innerText(), { timeout: 15_000 }).not.toBe(totalsBefore);
  expect(await copyReceiptLink()).not.toBe(firstReceiptLink);
  await tradePanel.getByRole("button", { name: "Edit the receipt's prices" }).tap();
  await page.getByLabel(/x5: price per item/).waitFor();
  await player.getButton("Cancel").tap();

  await player.openGamePath("properties.php#/p=options&tab=vault");
  await player.getButton("Vault configuration").tap();
  await player.getButton("Initialise").tap();
  const shareField = page.getByLabel("MaraQuill's share");
  await shareField.fill("179000000");
  // Replaces "79,0" by "20". The cursor must stay there while the commas move, and pass the comma that can't be deleted.
  for (const key of ["Home", "ArrowRight", "Delete", "Delete", "Delete", "Delete", "2", "0"])
    await shareField.press(key);
  await player.getButton("Set").tap();
  await player.getButton("Back").tap();
  await controlGame(app.dataFolder, "player", { player: "TobiasFenn", vault: { change: 5_000 } });
  await player.getButton("Reload").tap();
  const vaultPanel = page.getByRole("region", { name: "Vault share" });
  await vaultPanel.getByText("$30,005,000").waitFor();
  await vaultPanel.getByText("$12,000,000").waitFor();

  // Types "25k" as a phone's keyboard does, which composes words, deletes it at once and types "5k". The page writes out
  // both amounts meanwhile.
  const vaultPath = "properties.php#/p=options&tab=vault";
  await player.tapWebPageElement("input[name=amount]", vaultPath);
  const keyboard = await page.context().newCDPSession(page);
  const composeWord = (text: string) =>
    keyboard.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  for (const text of ["2", "25", "25k"]) await composeWord(text);
  await expect.poll(() => player.focusedWebFieldText).toBe("25,000");
  for (const text of ["", "5", "5k"]) await composeWord(text);
  await expect.poll(() => player.focusedWebFieldText).toBe("5,000");
  await player.tapWebPageElement("button[name=direction]", vaultPath);
  await vaultPanel.getByText("$12,005,000").waitFor();
});
