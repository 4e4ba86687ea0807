import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";

const secondsPerMinute = 60;
const secondsPerTimeUnit: Record<string, number> = { d: 86_400, h: 3600, m: secondsPerMinute, s: 1 };

test("updates the dashboard through a day of events, and delivers each reminder in time", async () => {
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress") });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const passTime = (seconds: number) => controlGame(dataFolder, "clock", { step: seconds });
  const changePlayer = async (change: object) => {
    await controlGame(dataFolder, "player", { player: "MaraQuill", ...change });
    // Sets the clock forward by the time after which the dashboard refreshes itself.
    await passTime(20);
  };

  /**
   * Returns a card's lines below its heading. Times of day become "TIME", as they depend on the machine's time zone.
   */
  const getCardLines = async (name: string) => {
    const heading = page.getByRole("heading", { name, exact: true });
    const text = await page.locator("section").filter({ has: heading }).innerText();
    return text
      .replace(/\d\d:\d\d LT( tomorrow)?/g, "TIME")
      .split(/\s*\n\s*/)
      .slice(1);
  };
  const expectCardLines = (name: string, expected: string[]) =>
    expect.poll(() => getCardLines(name), { interval: 50 }).toEqual(expect.arrayContaining(expected));
  let reminderCount = 0;
  /** Sets a reminder with its button, sets the clock forward by `seconds`, and waits until the reminder has come. */
  const waitForReminder = async (event: string, seconds: number) => {
    const button = page.getByRole("button", { name: `Tap to activate notification ${event}`, exact: true });
    await button.click();
    await button.and(page.locator("[aria-pressed=true]")).waitFor();
    await passTime(seconds);
    await page.getByRole("button", { name: `Notifications, ${++reminderCount} new` }).waitFor();
  };

  await page.getByRole("button", { name: "Use the local game's key" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await page.getByRole("button", { name: "Menu", exact: true }).click();
  await page.getByRole("link", { name: "Profile" }).click();
  await page.getByRole("dialog", { name: "Did you know?" }).getByRole("button", { name: "Close" }).click();
  await expectCardLines("Status", ["Okay", "Bazaar:", "15 items ($867K)"]);
  await expectCardLines("Travel", ["TRAVEL", "AGENCY"]);

  await changePlayer({ hospital: 30 * secondsPerMinute });
  await expectCardLines("Status", [
    "Hospital",
    "In hospital for 30 mins - Slipped on a banana peel",
    "Request a revive (Nuke)",
  ]);
  // Expects that the countdown beside the browser's button doesn't cover the page's title, even with large text.
  const largeText = await page.addStyleTag({ content: "html { font-size: 130% }" });
  const counterRect = await page.locator(".p-page .k-counter").boundingBox();
  const titleRect = await page.getByRole("heading", { name: "Profile", exact: true }).boundingBox();
  expect(counterRect!.x + counterRect!.width).toBeLessThanOrEqual(titleRect!.x);
  // Expects that the ranked war's reminder button stays on the screen with even larger text.
  await largeText.evaluate((sheet) => {
    sheet.textContent = "html { font-size: 200% }";
  });
  const warReminderRect = await page.getByRole("button", { name: /notification ranked war$/ }).boundingBox();
  expect(warReminderRect!.x + warReminderRect!.width).toBeLessThanOrEqual(page.viewportSize()!.width);
  await largeText.evaluate((sheet) => (sheet as Element).remove());
  // Expects that a bar's filled part stands out in a Windows contrast theme, which replaces background colours.
  await page.emulateMedia({ forcedColors: "active" });
  const barColors = await page
    .locator(".p-bar .k-fill, .p-bar .k-fill i")
    .evaluateAll((parts) => parts.slice(0, 2).map((part) => getComputedStyle(part).backgroundColor));
  expect(new Set(barColors).size).toBe(2);
  await page.emulateMedia({ forcedColors: "none" });
  // Sets the clock forward to 40 s before the release.
  await waitForReminder("hospital", 29 * secondsPerMinute);
  await passTime(secondsPerMinute);
  await expectCardLines("Status", ["Okay"]);

  await changePlayer({ jail: 20 * secondsPerMinute });
  await expectCardLines("Status", ["Jail", "In jail for 20 mins - Caught with a map and a ladder"]);
  await waitForReminder("jail", 19 * secondsPerMinute);
  await passTime(secondsPerMinute);
  await expectCardLines("Status", ["Okay"]);

  await changePlayer({ travel: { to: "Japan", seconds: 60 * secondsPerMinute } });
  await expectCardLines("Status", ["Traveling"]);
  await expectCardLines("Travel", ["00h 59m", "Arriving in Japan at TIME"]);
  await waitForReminder("travel", 59 * secondsPerMinute + 25);
  await expectCardLines("Travel", ["APPROACHING", "JAPAN"]);
  await passTime(secondsPerMinute);
  await expectCardLines("Status", ["Abroad"]);
  await expectCardLines("Travel", ["VISIT", "JAPAN"]);

  await changePlayer({ energy: 140 });
  await expectCardLines("Bars", ["140/150", "Full at TIME"]);
  await waitForReminder("energy", 20 * secondsPerMinute);
  await expectCardLines("Bars", ["150/150"]);

  const [countdown = ""] = await getCardLines("Status");
  const parts = [...countdown.matchAll(/(\d+)([dhms])/g)];
  const secondsLeft = parts.reduce(
    (sum, [, count, unit = ""]) => sum + Number(count) * (secondsPerTimeUnit[unit] ?? 0),
    0,
  );
  await passTime(secondsLeft - 10 * secondsPerMinute);
  await expectCardLines("Status", [expect.stringMatching(/^(10|09)m \d\ds$/)]);
  await waitForReminder("ranked war", 10 * secondsPerMinute);
  await passTime(60 * secondsPerMinute);
  await expectCardLines("Status", ["GLOW", "vs", expect.stringMatching(/^[1-9]\d*\/3000$/)]);

  await page.getByRole("button", { name: `Notifications, ${reminderCount} new` }).click();
  const notificationItems = page.getByRole("listitem").filter({ has: page.getByRole("button", { name: /^Dismiss/ }) });
  const notificationTexts = (await notificationItems.allInnerTexts()).map((text) => text.split("\n").slice(0, 2));
  expect(notificationTexts.reverse()).toEqual([
    ["ZENDRA HOSPITAL", "You are about to leave the hospital!"],
    ["ZENDRA JAIL", "You are about to leave jail!"],
    ["ZENDRA TRAVEL", "Arriving at your destination!"],
    ["ZENDRA ENERGY", "Your energy is full!"],
    ["ZENDRA RANKED WAR", "Your ranked war is about to start!"],
  ]);
});
