import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { phone, startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function known() {
  const app = await startApp({ browser: inject("browser"), size: phone });
  onTestFinished(app.end);
  await button(app.page, "Use the local game's key").click();
  await app.page.getByText("ZENDRA API USER LOADED").waitFor();
  return app;
}

/** What every switch and choice of the settings page shows, by its name. */
const shown = async (page: Page) => {
  // Its end follows the first picture.
  await page.getByRole("heading", { name: "TROUBLESHOOTING" }).waitFor();
  return page.evaluate(() => {
    const nameOf = (control: Element) =>
      (control.getAttribute("aria-labelledby") ?? "")
        .split(" ")
        .map((id) => document.getElementById(id)?.textContent ?? "")[0]!;
    const state = (control: Element) => (control instanceof HTMLInputElement ? control.checked : control.textContent);
    const controls = document.querySelectorAll("[role=switch], [role=combobox]");
    return Object.fromEntries(Array.from(controls, (control) => [nameOf(control), state(control)]));
  });
};

test("every switch and choice of the settings does something, and still stands after a restart", async () => {
  const app = await known();
  const { page } = app;
  const before = await shown(page);
  expect(Object.keys(before).length).toBeGreaterThan(20);
  // From the end, as some switches hide the choices that follow them.
  for (const [name, value] of Object.entries(before).reverse()) {
    if (typeof value === "boolean") {
      await page.getByRole("switch", { name, exact: true }).click();
      continue;
    }
    await page.getByRole("combobox", { name, exact: true }).click();
    const options = page.getByRole("option");
    const texts = await options.allInnerTexts();
    await options.nth(texts.findLastIndex((text) => text !== value)).click();
    if (name === "Web browser") await button(page, "Disregard").click();
  }
  const after = await shown(page);
  const same = Object.keys(before).filter((name) => name in after && after[name] === before[name]);
  expect(same).toEqual([]);

  // The page would load anew by itself, in the middle of ours.
  await page.goto("about:blank");
  await app.kill();
  await app.start();
  await page.goto(app.url);
  await button(page, "Menu").click();
  await page.getByRole("link", { name: "Settings" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  expect(await shown(page)).toEqual(after);
}, 60_000);

test("the drawer's entries are sorted by finger and by keyboard, and hidden", async () => {
  const { page } = await known();
  await button(page, "Configure").click();
  const order = () =>
    page.getByRole("button", { name: /^Move / }).evaluateAll((all) => all.map((one) => one.getAttribute("aria-label")));
  await button(page, "Move Profile").waitFor();
  const first = await order();
  expect(first.slice(0, 2)).toEqual(["Move Profile", "Move Divider"]);

  const at = async (name: string) => {
    const box = (await page.getByText(name, { exact: true }).last().boundingBox())!;
    return { x: box.x + 20, y: box.y + box.height / 2 };
  };
  const fingers = await Fingers.on(page);
  const [from, to] = [await at("Tips"), await at("Profile")];
  await fingers.touch("touchStart", from);
  await page.waitForTimeout(400);
  for (let step = 1; step <= 10; step++) {
    await fingers.touch("touchMove", { x: from.x, y: from.y + ((to.y - from.y) * step) / 10 });
    await page.waitForTimeout(20);
  }
  await fingers.touch("touchEnd");
  await expect.poll(order).toEqual(["Move Tips", ...first.filter((name) => name !== "Move Tips")]);

  await button(page, "Move Tips").focus();
  await page.keyboard.press("Space");
  await page.waitForTimeout(100);
  await page.keyboard.press("ArrowDown");
  await page.waitForTimeout(300);
  await page.keyboard.press("Space");
  await expect.poll(async () => (await order()).slice(0, 2)).toEqual(["Move Profile", "Move Tips"]);

  await button(page, "Hide Tips").click();
  await button(page, "Back").click();
  await button(page, "Menu").click();
  expect(await page.getByRole("link").allInnerTexts()).toEqual(["Profile", "Settings", "About"]);
}, 60_000);

test("back goes one step at a time, and leaves the app only at its root when the player wants that", async () => {
  const { page } = await known();
  // As the phone's button does it: without a tap in between.
  const back = () => page.evaluate(() => history.back());
  const move = button(page, "Move Profile");
  const menu = page.getByRole("link", { name: "About" });
  await button(page, "Configure").click();
  await move.waitFor();
  await back();
  await move.waitFor({ state: "detached" });
  for (const state of ["visible", "hidden", "visible", "hidden"] as const) {
    await back();
    await menu.waitFor({ state });
  }

  await page.getByRole("combobox", { name: "Back button exits app" }).click();
  await page.getByRole("option").last().click();
  await button(page, "Configure").click();
  await move.waitFor();
  await back();
  await move.waitFor({ state: "detached" });
  await back();
  await page.waitForURL("about:blank");
});
