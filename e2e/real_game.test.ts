import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, inject, onTestFinished, test } from "vitest";
import type { LoggedRequest } from "../sandbox/control.ts";
import { phoneSize, startApp } from "./app.ts";
import { finishedTourIds } from "./player.ts";
import { startRealGameStandIn } from "./real_game.ts";

/** All drawer sections, with a text of each that doesn't depend on any service but the game. */
const textBySection: Record<string, string | RegExp> = {
  Profile: "Cooldowns",
  Travel: "Travel Agency",
  Chaining: "You have no targets yet.",
  Loot: "Loot times need a server that this app doesn't have.",
  Friends: "Your friends list is empty.",
  Stakeouts: "No stakeout targets!",
  Awards: /This app's configuration has no address for it\.$/,
  Items: "Bag of Pebble Mints",
  "Ranked Wars": "Upcoming",
  "Stock Market": "Soup Kitchens United",
  Wiki: "Open the wiki",
  Alerts: "Share prices",
  Settings: "ZENDRA API USER LOADED",
  About: "What is new?",
  Tips: "Long press",
};

/** Pages and dialogs behind the sections, with the buttons that open them and a text of each. */
const pagesBehindSections: [section: string, buttons: string[], text: string][] = [
  ["Profile", ["Profile options"], "Expandable panels"],
  ["Travel", ["Travel alerts"], "Timer"],
  ["Chaining", ["Chain watcher options"], "Panic mode"],
  ["Alerts", ["Troubleshooting"], "Final approach (< 1 min)"],
  ["Alerts", ["Share prices"], "Alerts need a server that this app doesn't have."],
  ["Settings", ["Advanced browser settings", "Manage scripts"], "You have no user scripts yet"],
];

/** Texts that blame a server or the connection. None is true while the game responds. */
const serverFaultPattern = /OOPS!|try again|error contacting|no communication|can't be reached|doesn't answer/i;

const attackedPlayerId = 2454375;
const email = "mara@quill.example";

test("shows only what is true in all sections if nothing but the game is configured", async () => {
  const game = await startRealGameStandIn();
  onTestFinished(game.close);
  const control = async (command: string, body: object) => {
    const headers = { "content-type": "application/json" };
    const response = await fetch(game.controlUrl + command, { method: "POST", headers, body: JSON.stringify(body) });
    expect(response.status).toBe(200);
  };
  const settings = {
    kuvo_showCases: finishedTourIds,
    kuvo_rankedWarsInMenu: true,
    kuvo_stockExchangeInMenu: true,
    kuvo_scriptsFirstTime: false,
  };
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size: phoneSize,
    settings,
    realGame: game,
  });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const refusedServiceCalls: string[] = [];
  const noteIfNotConfigured = (text: string) => {
    if (/notConfigured|in the configuration/.test(text)) refusedServiceCalls.push(text);
  };
  page.on("console", (message) => noteIfNotConfigured(message.text()));
  page.on("websocket", (socket) => socket.on("framereceived", ({ payload }) => noteIfNotConfigured(String(payload))));
  // Connects again, now with the listeners.
  await page.reload();

  const getButton = (name: string) => page.getByRole("button", { name, exact: true }).locator("visible=true").first();
  const waitForTrueText = async (text: string | RegExp) => {
    await page.getByText(text).locator("visible=true").first().waitFor();
    expect(await page.locator("body").innerText()).not.toMatch(serverFaultPattern);
  };
  const openSection = async (section: string) => {
    await getButton("Menu").tap();
    await page.getByRole("link", { name: section, exact: true }).tap();
  };

  await page.getByRole("textbox", { name: "API key" }).fill(game.apiKey);
  await getButton("Load").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  for (const [section, text] of Object.entries(textBySection)) {
    await openSection(section);
    await waitForTrueText(text);
  }
  for (const [section, buttons, text] of pagesBehindSections) {
    await openSection(section);
    for (const name of buttons) await getButton(name).tap();
    await waitForTrueText(text);
    for (const _ of buttons) await page.evaluate(() => history.back());
  }

  await control("player", { player: "MaraQuill", email });
  await openSection("Settings");
  await page.getByRole("heading", { name: "ZENDRA AUTHENTICATION" }).tap({ force: true });
  await page.getByLabel("Email", { exact: true }).fill(email);
  await page.getByLabel("Password", { exact: true }).fill("kuvo");
  await getButton("LOGIN").tap();
  await page.getByText(`Logged in as ${email}`).waitFor();
  await getButton("Browser").tap();
  const title = page.locator(".k-web:visible .k-title");
  await title.getByText("Home", { exact: true }).waitFor();
  await title.tap();
  const addressField = page.getByRole("textbox", { name: "Browse URL" });
  await addressField.fill(`${game.config.game.site}/loader.php?sid=attack&user2ID=${attackedPlayerId}`);
  await addressField.press("Enter");
  await title.getByText("Attacking").waitFor();
  expect(await title.innerText()).toBe("Attacking");
  await title.tap();
  await addressField.waitFor();
  expect(await page.getByText("Faction assistance").count()).toBe(0);
  await getButton("Close").tap();
  await getButton("Close browser").tap();

  const { visits } = await (await fetch(`${game.controlUrl}log`)).json();
  expect(new Set((visits as LoggedRequest[]).map(({ name }) => name))).toEqual(new Set(["api", "www"]));
  expect(refusedServiceCalls).toEqual([]);
  expect(readFileSync(join(dataFolder, "host.log"), "utf8")).not.toMatch(/error|failed|unhandled/i);

  await control("fault", { on: "api/", times: 1000, answer: "error", code: 2 });
  await openSection("Travel");
  await page.getByText("The game no longer accepts your API key").waitFor();
  await page.getByRole("textbox", { name: "API key" }).waitFor();
});
