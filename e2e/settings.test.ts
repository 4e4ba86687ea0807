import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import type { HostContext } from "../host/context.ts";
import { createSettings } from "../host/services/settings_file.ts";
import type { SettingValue } from "../src/platform/stores.ts";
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

/** What each control has stored after the sweep below, which takes every switch's other side and each list's end. */
const stored: Record<string, [key: string, value: SettingValue]> = {
  "Web browser": ["kuvo_defaultBrowser", "external"],
  "Enable custom user scripts": ["kuvo_userScriptsEnabled", false],
  "Notify for Script Updates": ["kuvo_userScriptsNotifyUpdates", false],
  "Use Profile section shortcuts": ["kuvo_enableShortcuts", false],
  "Profile shortcuts menu": ["kuvo_shortcutMenu", "gridcarousel"],
  "Profile tile type": ["kuvo_shortcutTile", "text"],
  "Show shortcuts edit icon": ["kuvo_showShortcutEditIcon", false],
  "Time format": ["kuvo_defaultTimeFormat", "12"],
  "Time zone": ["kuvo_defaultTimeZone", "zendra"],
  "Show date in clock": ["kuvo_showDateInClockString", "monthfirst"],
  "Seconds in clock": ["kuvo_showSecondsInClock", false],
  "Highlight events": ["kuvo_zctClockHighlightsEvents", false],
  "Discreet local notifications": ["kuvo_discreteNotifications", true],
  "Remove notifications on launch": ["kuvo_removeNotificationsOnLaunch", false],
  "Alerts vibration": ["kuvo_vibrationPattern", "long"],
  "Manual alarm sound": ["kuvo_manualAlarmSound", false],
  "Manual alarm vibration": ["kuvo_manualAlarmVibration", false],
  "Spies source": ["kuvo_SpiesSource", "zendrastats"],
  "Allow mixed sources": ["kuvo_allowMixedSpiesSources", false],
  "Use Ovik stats estimates": ["kuvo_ovikStatsEnabledStatus", 0],
  "Allow auto rotation": ["kuvo_allowScreenRotation", true],
  "Split screen": ["kuvo_splitScreenWebview", "right"],
  "Split reverts to": ["kuvo_splitScreenRevertsToApp", false],
  "Use Material theme": ["kuvo_useMaterial3Theme", true],
  "Sync app with device theme": ["zendraVesk_syncDeviceTheme", true],
  "Sync app and web themes": ["zendraVesk_syncTheme", false],
  "Dark theme equivalent": ["zendraVesk_themeToSync", "extraDark"],
  "Accesible text colors": ["kuvo_accesibilityNoTextColors", true],
  "App bar position": ["kuvo_AppBarPosition", "bottom"],
  "Default launch section": ["kuvo_defaultSection", "tips"],
  "Back button exits app": ["kuvo_onBackButtonAppExit", "exit"],
  "Disable update notification": ["kuvo_updateDialogDisabled", true],
  "Display API call rate": ["kuvo_showApiRateInDrawer", true],
  "Warn max. call rate": ["kuvo_showMaxCallWarning", true],
  "Delay API calls": ["kuvo_delayApiCalls", true],
  "Show memory in drawer menu": ["kuvo_showMemoryInDrawer", true],
  "Show memory in browser": ["kuvo_showMemoryInWebview", true],
  "Enable debug messages": ["kuvo_debugMessages", true],
};

test("every switch and choice of the settings does something, is stored, and still stands after a restart", async () => {
  const app = await known();
  const { page } = app;
  const before = await shown(page);
  // It leads to the service's terms, which the player accepts there.
  delete before["Use FFScouter"];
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
  const settings = new Map(await createSettings({ folder: app.folder } as HostContext).all());
  const keys = Object.keys(before).map((name) => [name, stored[name]?.[0] ?? "not in the table above"]);
  expect(keys.map(([name, key]) => [name, key, settings.get(key!)])).toEqual(
    keys.map(([name, key]) => [name, key, stored[name!]?.[1]]),
  );

  await app.start();
  await page.goto(app.url);
  await button(page, "Menu").click();
  await page.getByRole("link", { name: "Settings" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  expect(await shown(page)).toEqual(after);
}, 90_000);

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
