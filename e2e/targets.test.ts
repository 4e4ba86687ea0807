import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("imports targets from the game's list, restores a removed one, and starts attacks with a tap on the first", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  page.setDefaultTimeout(maxWaitMs);
  const clickButton = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const getPositionLabels = () => page.locator("article .k-brown").allInnerTexts();
  const expectPositionLabel = (label: string) =>
    expect.poll(getPositionLabels, { timeout: maxWaitMs }).toContain(label);
  await clickButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await controlGame(app.dataFolder, "player", { player: "MaraQuill", targets: 110 });

  await clickButton("Menu");
  await page.getByRole("link", { name: "Chaining" }).click();
  await page.getByText(/"Sync targets", in the Attacks tab or with "Find Targets"/).waitFor();
  await clickButton("Sync targets");
  await clickButton("Import from Zendra");
  await page.getByText("Added 110 targets from Zendra.").waitFor();
  await clickButton("Done");
  await expectPositionLabel("1/110");

  const card = page.getByRole("article").nth(1);
  const name = (await card.getAttribute("aria-label"))!;
  await card.tap({ trial: true });
  const { x, y } = (await card.boundingBox())!;
  await (await Fingers.create(page)).swipe({ x: x + 60, y: y + 60 }, { x: x + 320, y: y + 60 });
  const removeButton = page.getByText("Remove", { exact: true }).nth(1);
  await expect
    .poll(async () => (await removeButton.boundingBox())?.x, { timeout: maxWaitMs })
    .toBeGreaterThanOrEqual(0);
  await removeButton.click();
  await expectPositionLabel("1/109");
  await clickButton("Undo");
  await expectPositionLabel("1/110");

  await page.reload();
  await clickButton("Menu");
  await page.getByRole("link", { name: "Chaining" }).click();
  await expectPositionLabel("1/110");
  await clickButton("Search");
  await page.getByRole("textbox", { name: "search targets" }).fill(name);
  await page.getByRole("article").getByText(name, { exact: true }).click();
  await page.locator(".k-web:visible .k-title").getByText(name, { exact: true }).waitFor();
});
