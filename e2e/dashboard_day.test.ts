import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";

const minute = 60;
const unitSeconds: Record<string, number> = { d: 86_400, h: 3600, m: minute, s: 1 };

test("updates the dashboard through a day of events, and delivers each alert in time", async () => {
  const app = await startApp({ browser: inject("browser") });
  onTestFinished(app.end);
  const { page, folder } = app;
  const pass = (seconds: number) => controlGame(folder, "clock", { step: seconds });
  const become = async (change: object) => {
    await controlGame(folder, "player", { player: "MaraQuill", ...change });
    // Passes the time after which the dashboard refreshes itself.
    await pass(20);
  };

  /** Returns a card's lines below its heading. Replaces times of day, which depend on the machine's time zone. */
  const lines = async (name: string) => {
    const heading = page.getByRole("heading", { name, exact: true });
    const text = await page.locator("section").filter({ has: heading }).innerText();
    return text
      .replace(/\d\d:\d\d LT( tomorrow)?/g, "TIME")
      .split(/\s*\n\s*/)
      .slice(1);
  };
  const shows = (name: string, expected: string[]) =>
    expect.poll(() => lines(name), { interval: 50 }).toEqual(expect.arrayContaining(expected));
  /** Sets the alert with its button, and lets the time pass until the alert comes, up to this number of seconds. */
  let alerts = 0;
  const alertWithin = async (event: string, seconds: number) => {
    const button = page.getByRole("button", { name: `Tap to activate notification ${event}`, exact: true });
    await button.click();
    await button.and(page.locator("[aria-pressed=true]")).waitFor();
    await pass(seconds);
    await page.getByRole("button", { name: `Notifications, ${++alerts} new` }).waitFor();
  };

  await page.getByRole("button", { name: "Use the local game's key" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await page.getByRole("button", { name: "Menu", exact: true }).click();
  await page.getByRole("link", { name: "Profile" }).click();
  await page.getByRole("dialog", { name: "Did you know?" }).getByRole("button", { name: "Close" }).click();
  await shows("Status", ["Okay", "Bazaar:", "15 items ($867K)"]);
  await shows("Travel", ["TRAVEL", "AGENCY"]);

  await become({ hospital: 30 * minute });
  await shows("Status", ["Hospital", "In hospital for 30 mins - Slipped on a banana peel", "Request a revive (Nuke)"]);
  // With large text, the countdown beside the browser's button doesn't cover a title.
  const largeText = await page.addStyleTag({ content: "html { font-size: 130% }" });
  const counter = await page.locator(".p-page .k-counter").boundingBox();
  const title = await page.getByRole("heading", { name: "Profile", exact: true }).boundingBox();
  expect(counter!.x + counter!.width).toBeLessThanOrEqual(title!.x);
  await largeText.evaluate((sheet) => (sheet as Element).remove());
  // Passes the time until 40 s before the release.
  await alertWithin("hospital", 29 * minute);
  await pass(minute);
  await shows("Status", ["Okay"]);

  await become({ jail: 20 * minute });
  await shows("Status", ["Jail", "In jail for 20 mins - Caught with a map and a ladder"]);
  await alertWithin("jail", 19 * minute);
  await pass(minute);
  await shows("Status", ["Okay"]);

  await become({ travel: { to: "Japan", seconds: 60 * minute } });
  await shows("Status", ["Traveling"]);
  await shows("Travel", ["00h 59m", "Arriving in Japan at TIME"]);
  await alertWithin("travel", 59 * minute + 25);
  await shows("Travel", ["APPROACHING", "JAPAN"]);
  await pass(minute);
  await shows("Status", ["Abroad"]);
  await shows("Travel", ["VISIT", "JAPAN"]);

  await become({ energy: 140 });
  await shows("Bars", ["140/150", "Full at TIME"]);
  await alertWithin("energy", 20 * minute);
  await shows("Bars", ["150/150"]);

  const [countdown = ""] = await lines("Status");
  const parts = [...countdown.matchAll(/(\d+)([dhms])/g)];
  const left = parts.reduce((sum, [, count, unit = ""]) => sum + Number(count) * (unitSeconds[unit] ?? 0), 0);
  await pass(left - 10 * minute);
  await shows("Status", [expect.stringMatching(/^(10|09)m \d\ds$/)]);
  await alertWithin("ranked war", 10 * minute);
  await pass(60 * minute);
  await shows("Status", ["GLOW", "vs", expect.stringMatching(/^[1-9]\d*\/3000$/)]);

  await page.getByRole("button", { name: `Notifications, ${alerts} new` }).click();
  const notices = page.getByRole("listitem").filter({ has: page.getByRole("button", { name: /^Dismiss/ }) });
  const said = (await notices.allInnerTexts()).map((text) => text.split("\n").slice(0, 2));
  expect(said.reverse()).toEqual([
    ["ZENDRA HOSPITAL", "You are about to leave the hospital!"],
    ["ZENDRA JAIL", "You are about to leave jail!"],
    ["ZENDRA TRAVEL", "Arriving at your destination!"],
    ["ZENDRA ENERGY", "Your energy is full!"],
    ["ZENDRA RANKED WAR", "Your ranked war is about to start!"],
  ]);
});
