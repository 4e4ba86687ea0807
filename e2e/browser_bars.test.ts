import { expect, inject, onTestFinished, test } from "vitest";
import { Player } from "./player.ts";

test("what the player opens in the browser's bars closes and stays closed, and the game follows the app's theme", async () => {
  const player = await Player.start({
    browser: inject("browser"),
    settings: { kuvo_fullScreenExplanationShown: true },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  const dialog = page.getByRole("dialog");
  const find = page.getByRole("textbox", { name: "Find in page" });

  await player.bar.click();
  await page.getByRole("textbox", { name: "Browse URL" }).fill(`${player.twin.site}/city.php`);
  await page.keyboard.press("Enter");
  await player.sees("City");
  expect(await dialog.count()).toBe(0);

  await player.bar.click();
  await player.button("Find in page").click();
  await find.press("Escape");
  await player.sees("City");

  await player.button("Quick menu").click();
  await page.getByRole("menuitem", { name: "Full screen" }).click();
  await player.bar.waitFor({ state: "detached" });
  const { x, y, width, height } = (await player.button("Quick menu").boundingBox())!;
  await player.fingers.hold({ x: x + width / 2, y: y + height / 2 });
  await player.sees("City");
  await page.waitForTimeout(400);
  expect(await page.getByRole("menu").count()).toBe(0);

  const chooseTheme = async (name: string) => {
    await player.button("Close browser").click();
    await player.button("Menu").click();
    await player.button(`${name} theme`).click();
    await page.keyboard.press("Escape");
    await player.button("Browser").click();
  };
  // The line under the game's head.
  const gold = () => player.hasColor(216, 179, 90);
  await chooseTheme("Dark");
  await expect.poll(gold).toBe(true);
  await chooseTheme("Light");
  await expect.poll(gold).toBe(false);
});
