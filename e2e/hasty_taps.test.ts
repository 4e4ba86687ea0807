import type { Locator } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { toursSeen } from "./player.ts";

test("the second of two quick taps changes nothing that has only just come under the finger", async () => {
  const app = await startApp({ browser: inject("browser"), settings: { kuvo_showCases: toursSeen } });
  onTestFinished(app.end);
  const { page } = app;
  const fingers = await Fingers.on(page);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const tapTwice = async (name: string) => {
    const { x, y, width, height } = (await button(name).boundingBox())!;
    const middle = { x: x + width / 2, y: y + height / 2 };
    await fingers.tap(middle);
    await fingers.tap(middle);
  };
  await page.getByLabel("API key", { exact: true }).fill("KuvoLocalPlayer1");
  await button("Load").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await button("Menu").tap();
  await page.getByRole("link", { name: "Chaining" }).tap();
  await button("Chain watcher options").tap();
  const vibration = page.getByRole("switch", { name: "Vibration" });
  const before = await vibration.isChecked();
  await button("Back").tap();

  await tapTwice("Chain watcher options");
  await vibration.waitFor();
  // What the second tap does would be there at once.
  await page.waitForTimeout(300);
  expect(await vibration.isChecked()).toBe(before);
  await vibration.tap();
  expect(await vibration.isChecked()).toBe(!before);

  // In the bar on top, though, whoever goes back taps on for the menu at the same place.
  await tapTwice("Back");
  await page.getByRole("link", { name: "Chaining" }).waitFor();
});

test("whoever has chosen from a list taps on while it still closes", async () => {
  const app = await startApp({ browser: inject("browser"), settings: { kuvo_showCases: toursSeen } });
  onTestFinished(app.end);
  const { page } = app;
  const fingers = await Fingers.on(page);
  const middleOf = async (one: Locator) => {
    const { x, y, width, height } = (await one.boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  };
  await page.getByLabel("API key", { exact: true }).fill("KuvoLocalPlayer1");
  await page.getByRole("button", { name: "Load", exact: true }).tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  const menu = await middleOf(page.getByRole("button", { name: "Menu" }));
  await page.getByRole("combobox", { name: "Time format" }).tap();
  const option = page.getByRole("option", { name: "12 hours" });
  // A trial tap waits until the list stands still.
  await option.tap({ trial: true });
  await fingers.tap(await middleOf(option));
  await fingers.tap(menu);
  await page.getByRole("link", { name: "About" }).waitFor();
});
