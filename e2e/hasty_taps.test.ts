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
