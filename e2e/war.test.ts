import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { patience } from "./patience.ts";
import { toursSeen } from "./player.ts";

test("an enemy comes from the ranked wars, and a weight that a finger drags puts its weakest first, also after a reload", async () => {
  const tours = [...toursSeen, "war", "profile_bars", "profile_clock", "profile_kuvoBrowserButton"];
  const settings = { kuvo_showCases: tours, kuvo_rankedWarsInMenu: true };
  const app = await startApp({ browser: inject("browser"), settings });
  onTestFinished(app.end);
  const { page } = app;
  const tap = (name: string | RegExp) => page.getByRole("button", { name }).first().tap();
  const tab = (name: string) => page.getByRole("tab", { name }).tap();
  const go = async (section: string) => {
    await page.getByRole("button", { name: "Menu", exact: true }).first().tap();
    await page.getByRole("link", { name: section }).tap();
  };
  const levels = page.getByRole("article").locator(".pc-level");
  const weakestFirst = () =>
    expect
      .poll(async () => (await levels.allInnerTexts()).slice(0, 4).map((text) => Number(text.slice(1))), {
        timeout: patience,
      })
      .toSatisfy(
        ([first, ...others]: number[]) =>
          others.length === 3 && first! < 10 && others.every((level) => level >= first!),
      );

  await tap("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await go("Ranked Wars");
  await tab("Upcoming");
  await tap("Add Fox & Thistle to War page");
  await page.getByRole("button", { name: "Remove Fox & Thistle from War page" }).waitFor();

  await go("Chaining");
  await tab("War");
  await tap("Sort and filter");
  await tab("Smart Score");
  await tap("Activate Smart Score sorting");
  const knob = await page
    .locator(".MuiSlider-thumb", { has: page.getByRole("slider", { name: "Level" }) })
    .boundingBox();
  const at = { x: knob!.x + knob!.width / 2, y: knob!.y + knob!.height / 2 };
  await (await Fingers.on(page)).swipe(at, { x: at.x - 100, y: at.y });
  await page.getByText("Target: Low level • Importance: High").waitFor();
  await page.keyboard.press("Escape");
  await weakestFirst();
  await page.reload();
  await go("Chaining");
  await weakestFirst();
});
