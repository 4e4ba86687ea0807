import { expect, inject, onTestFinished, test } from "vitest";
import { phoneSize } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("adds a faction as friends, restores them from a backup, and marks them in their profiles", async () => {
  const player = await Player.start({ browser: inject("browser") });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const tap = (name: string | RegExp) => player.button(name).locator("visible=true").first().tap();
  const cards = page.getByRole("article");
  const getCardNames = () => cards.evaluateAll((all) => all.map((card) => card.getAttribute("aria-label")).sort());
  const openFriends = async () => {
    await tap("Menu");
    await page.getByRole("link", { name: "Friends" }).tap();
  };
  await tap("Close browser");
  await tap("Use the local game's key");
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await openFriends();
  // On the narrowest phone, the page's title isn't cut off by large text.
  await page.setViewportSize({ width: 360, height: phoneSize.height });
  const largeText = await page.addStyleTag({ content: "html { font-size: 130% }" });
  const title = page.getByRole("heading", { name: "Friends" });
  expect(await title.locator("span").evaluate((text) => text.scrollWidth <= text.clientWidth)).toBe(true);
  await largeText.evaluate((sheet) => (sheet as Element).remove());
  await page.setViewportSize(phoneSize);

  await tap("Add");
  await controlGame(app.folder, "fault", { on: "discord", answer: "error", code: 5, times: 1 });
  await page.getByLabel("Insert faction ID").fill("27010");
  await tap("Import");
  await page.getByText("API Limit: Waiting... (Retry 1)").waitFor();
  await page.getByText("Imported 4 members into Friends").waitFor();
  await tap("Close");
  await expect.poll(getCardNames, { timeout: maxWaitMs }).toHaveLength(4);
  const friends = await getCardNames();
  const [friend] = friends as string[];
  await tap(new RegExp(`^Notes on ${friend}`));
  await page.getByLabel("Insert note").fill("Flies with me");
  await tap("Save");
  await tap(`Notes on ${friend}: Flies with me`);
  await tap("Cancel");

  await tap("Backup");
  await tap("Clipboard");
  await page.getByText("4 friends copied to clipboard!").waitFor();
  const backup = await page.evaluate(() => navigator.clipboard.readText());
  await tap("Back");
  await player.restartWithSettings();
  await openFriends();
  await expect.poll(getCardNames, { timeout: maxWaitMs }).toEqual(friends);
  await tap("Wipe");
  await page.getByRole("dialog").getByRole("button", { name: "Wipe" }).tap();
  await page.getByText("Your friends list is empty.").waitFor();
  await tap("Backup");
  await page.getByLabel("Exported data").fill(backup);
  await tap("Import");
  await page.getByRole("dialog").getByRole("button", { name: "Add" }).tap();
  await page.getByText("Imported 4 new friends to the existing list!").waitFor();
  await tap("Back");
  await expect.poll(getCardNames, { timeout: maxWaitMs }).toEqual(friends);

  await tap(`Profile of ${friend}`);
  await player.waitForTitle(`${friend}'s Profile`);
  await page.getByText("This is a friend of yours!").waitFor();
});
