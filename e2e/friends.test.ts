import { expect, inject, onTestFinished, test } from "vitest";
import { phoneSize, pushAlert, startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds, Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("adds a faction as friends, restores them from a backup, and marks them in their profiles", async () => {
  const player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress") });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const tapButton = (name: string | RegExp) => player.getButton(name).locator("visible=true").first().tap();
  const cards = page.getByRole("article");
  const getCardNames = () => cards.evaluateAll((all) => all.map((card) => card.getAttribute("aria-label")).sort());
  const openFriends = async () => {
    await tapButton("Menu");
    await page.getByRole("link", { name: "Friends" }).tap();
  };
  await tapButton("Close browser");
  await tapButton("Use the local game's key");
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await openFriends();
  // Expects that the page's title isn't cut off with large text on a narrow phone.
  await page.setViewportSize({ width: 360, height: phoneSize.height });
  const largeText = await page.addStyleTag({ content: "html { font-size: 130% }" });
  const title = page.getByRole("heading", { name: "Friends" });
  expect(await title.locator("span").evaluate((text) => text.scrollWidth <= text.clientWidth)).toBe(true);
  await largeText.evaluate((sheet) => (sheet as Element).remove());
  await page.setViewportSize(phoneSize);

  await tapButton("Add");
  await controlGame(app.dataFolder, "fault", { on: "discord", answer: "error", code: 5, times: 1 });
  await page.getByLabel("Insert faction ID").fill("27010");
  await tapButton("Import");
  await page.getByText("API Limit: Waiting... (Retry 1)").waitFor();
  // Opens an alert, which closes the dialog but not the import.
  await pushAlert(app.sharedFolder, "Alerts stocks", "Shares", "TCS rose");
  await tapButton("Open");
  await page.getByRole("heading", { name: "Stock market alerts" }).waitFor();
  await page.getByText("Imported 4 members into Friends").waitFor();
  await openFriends();
  await expect.poll(getCardNames, { timeout: maxWaitMs }).toHaveLength(4);
  const friendNames = await getCardNames();
  const [friendName] = friendNames as string[];
  await tapButton(new RegExp(`^Notes on ${friendName}`));
  await page.getByLabel("Insert note").fill("Flies with me");
  await tapButton("Save");
  await tapButton(`Notes on ${friendName}: Flies with me`);
  await tapButton("Cancel");

  await tapButton("Backup");
  await tapButton("Clipboard");
  await page.getByText("4 friends copied to clipboard!").waitFor();
  const exportedText = await page.evaluate(() => navigator.clipboard.readText());
  await tapButton("Back");
  await player.restartWithSettings();
  await openFriends();
  await expect.poll(getCardNames, { timeout: maxWaitMs }).toEqual(friendNames);
  await tapButton("Wipe");
  await page.getByRole("dialog").getByRole("button", { name: "Wipe" }).tap();
  await page.getByText("Your friends list is empty.").waitFor();
  await tapButton("Backup");
  await page.getByLabel("Exported data").fill(exportedText);
  await tapButton("Import");
  await page.getByRole("dialog").getByRole("button", { name: "Add" }).tap();
  await page.getByText("Imported 4 new friends to the existing list!").waitFor();
  await tapButton("Back");
  await expect.poll(getCardNames, { timeout: maxWaitMs }).toEqual(friendNames);

  await tapButton(`Profile of ${friendName}`);
  await player.waitForTitle(`${friendName}'s Profile`);
  await page.getByText("This is a friend of yours!").waitFor();
});

test("writes into a dialog at once, and goes on after a tap on an alert's message", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_defaultSection: "friends" };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  const tapButton = (name: string) => page.getByRole("button", { name, exact: true }).tap();
  await tapButton("Use the local game's key");
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await page.reload();
  await tapButton("Add");
  const field = page.getByLabel("Insert friend ID");
  await field.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("12");

  await pushAlert(app.sharedFolder, "Alerts energy", "Energy", "Full");
  const message = page.getByRole("status").filter({ hasText: "Full" });
  await message.getByText("Energy").tap();
  await message.waitFor({ state: "detached" });
  await page.keyboard.type("34");
  await pushAlert(app.sharedFolder, "Alerts nerve", "Nerve", "Full");
  await tapButton("Open");
  await tapButton("Stay here");
  await field.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("56");
  expect(await field.inputValue()).toBe("123456");
});
