import { expect, inject, onTestFinished, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

test("shows the card of the current player for every way to open a profile, and warns before an attack", async () => {
  const player = await Player.start({ browser: inject("browser") });
  onTestFinished(() => player.end());
  const { page, app, referenceBrowser } = player;
  const button = (name: string | RegExp) => player.button(name).locator("visible=true").first();
  const card = page.locator("section[aria-label^='About ']").locator("visible=true");
  const visit = async (path: string) => {
    await player.titleBar.click();
    await page.getByLabel("Browse URL").fill(`${referenceBrowser.site}/${path}`);
    await button("Go").click();
  };
  await button("Close browser").click();
  await button("Use the local game's key").click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await button("Browser").click();

  // The game's response about the first player comes while the second one is on the screen.
  await controlGame(app.folder, "fault", { on: "id=2415838", seconds: 2 });
  await visit("profiles.php?XID=2415838");
  await player.waitForTitle("TobiasFenn's Profile");
  await visit("profiles.php?XID=2407919");
  await card.getByText("This is you, you're beautiful!").waitFor();
  await page.waitForTimeout(2000);
  expect(await card.getAttribute("aria-label")).toBe("About MaraQuill");

  // Opens profiles by link, by name, and by script in both ways.
  let path = "profiles.php?XID=2407919";
  for (const way of [1, 2, 3, 4]) {
    const link = `.neighbours a:nth-of-type(${way})`;
    await player.tapElement(link, path);
    const name = await referenceBrowser.page.locator(link).textContent();
    await card.and(page.getByLabel(`About ${name}`, { exact: true })).waitFor();
    await player.waitForTitle(`${name}'s Profile`);
    path = `profiles.php?NID=${name}`;
  }

  await visit("loader.php?sid=attack&user2ID=2423757");
  await card.getByText("CAUTION: this is a fellow faction member!").waitFor();
  await button("Notes on OdetteMarsh:").click();
  await page.getByLabel("Insert note").fill("Not her");
  await button("Save").click();
  await button("Notes on OdetteMarsh: Not her").waitFor();
  await button("Add OdetteMarsh to a list").click();
  await button("Add panic target").click();
  await button("Remove panic target").waitFor();
  await button("Close").click();
  await button("OdetteMarsh is in your lists").waitFor();
});
