import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { type App, phoneSize, startApp } from "./app.ts";
import { findChromium } from "./browser.ts";
import { getGameRequests } from "./game_control.ts";
import { finishedTourIds, trackLiveViewState } from "./player.ts";
import { startRealGameStandIn } from "./real_game.ts";
import { ReferenceBrowser } from "./reference_browser.ts";
import { createSlowConnection } from "./slow_connection.ts";
import { maxWaitMs } from "./timeouts.ts";

const getButton = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const getSettingsPath = ({ dataFolder }: App) =>
  join(dataFolder, "documents", "database", "zendra_kuvo_preferences.db");

async function openMenuSection(page: Page, section: string) {
  await getButton(page, "Menu").tap();
  await page.getByRole("link", { name: section }).tap();
}

async function enterApiKey(page: Page, key: string) {
  await page.getByLabel("API key", { exact: true }).fill(key);
  await getButton(page, "Load").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
}

test("sends an outside service the user's own key or the game's key, but never a former user's", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  /** Returns whose keys were sent to the stats service. The local game logs the owner's name instead of the key. */
  const getKeyOwners = async () =>
    (await getGameRequests(app.dataFolder)).flatMap(
      ({ path }) => /^\/zendrastats\/api\/v1\/([^/]+)\//.exec(path)?.[1] ?? [],
    );
  const statsKeyField = page.getByRole("textbox", { name: "ZENDRA STATS key" });

  await enterApiKey(page, "KuvoLocalPlayer1");
  await getButton(page, "Alternative API keys").tap();
  await page.getByRole("switch", { name: "Alternative key enabled" }).nth(1).tap();
  await statsKeyField.waitFor();
  await getButton(page, "Back").tap();
  await openMenuSection(page, "Profile");
  await expect.poll(getKeyOwners).toEqual(["MaraQuill"]);

  await openMenuSection(page, "Settings");
  await getButton(page, "Alternative API keys").tap();
  await statsKeyField.fill("KuvoLocalPlayer3");
  await getButton(page, "Back").tap();
  // Taps beside the arrow button, whose tap area covers the card's whole head.
  await page.getByText("ZENDRA API USER LOADED").tap({ force: true });
  await getButton(page, "Remove the key").tap();
  await enterApiKey(page, "KuvoLocalPlayer2");
  await openMenuSection(page, "Profile");
  await expect.poll(getKeyOwners).toEqual(["MaraQuill", "TobiasFenn"]);
  await openMenuSection(page, "Settings");
  await getButton(page, "Alternative API keys").tap();
  expect(await statsKeyField.inputValue()).toBe("");
  const storedLines = (await readFile(getSettingsPath(app), "utf8")).split("\n");
  expect(storedLines.findLast((line) => line.includes('"kuvo_alternativeZendraStatsKey"')) ?? "").not.toContain(
    "value",
  );
});

test("keeps all readable settings after the file was damaged and the game's address has changed", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_defaultBrowser: "external", kuvo_defaultSection: "profile" };
  const realGame = await startRealGameStandIn();
  onTestFinished(realGame.close);
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings, realGame });
  onTestFinished(app.end);
  const { page } = app;
  await enterApiKey(page, realGame.apiKey);
  await getButton(page, "Configure shortcuts").tap();
  await getButton(page, "Add Gym").tap();
  await getButton(page, "Add City").tap();
  await getButton(page, "Edit City").focus();
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "URL" }).fill("https://own.test/city");
  await getButton(page, "Save").tap();
  await expect.poll(() => readFile(getSettingsPath(app), "utf8")).toContain("own.test");

  // Texts that are offered for copying, which the app reads before it starts.
  await page.evaluate(() => localStorage.setItem("kuvo_replacedTexts", "[damaged"));
  await page.goto("about:blank");
  await app.killHost();
  const path = getSettingsPath(app);
  const damagedLines =
    '{"key":"kuvo_theme","store":"app_prefer\u0000\n{"key":"kuvo_defaultTimeFormat","store":"app_preferences","value":[7]}\n';
  await writeFile(path, (await readFile(path, "utf8")) + damagedLines);
  const otherAddresses = { api: "http://127.0.0.1:9", site: "https://other.test" };
  await app.restartWithGame({ ...realGame, config: { game: otherAddresses } });
  await page.goto(app.url);

  await page.getByText("Some of your stored data was damaged").waitFor();
  await page.getByText(`${path}.damaged`).waitFor();
  await getButton(page, "OK").tap();
  await page.evaluate(() => {
    window.open = (address) => Object.assign(window, { name: address });
  });
  // Returns a function that taps a shortcut and returns the address it opens. Needs repeating: the app ignores a tap
  // that comes so soon after another one that it counts as a double tap.
  const createAddressReader = (name: string) => async () => {
    await page.getByLabel("Shortcuts").getByRole("button", { name }).tap();
    return page.evaluate(() => window.name);
  };
  await expect.poll(createAddressReader("Gym")).toBe("https://other.test/gym.php");
  await expect.poll(createAddressReader("City")).toBe("https://own.test/city");
});

/** Opens the app through a connection as slow as a phone's. */
async function openOnSlowConnection(app: App, roundTripMs?: number) {
  const slowConnection = await createSlowConnection(Number(new URL(app.url).port), { roundTripMs });
  onTestFinished(() => void slowConnection.close());
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: [`--host-resolver-rules=MAP localhost 127.0.0.1:${slowConnection.port}`],
  });
  onTestFinished(() => browser.close());
  const page = await browser.newPage({ viewport: phoneSize, isMobile: true, hasTouch: true });
  await app.page.close();
  page.setDefaultTimeout(maxWaitMs);
  await page.goto(await app.createSignInUrl());
  return { slowConnection, page };
}

test("stores the last step of a slider on a slow connection, although the page closes right after it", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_travelDrugCooldownWarning: true };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  await enterApiKey(app.page, "KuvoLocalPlayer1");
  const { page } = await openOnSlowConnection(app, 300);
  await openMenuSection(page, "Settings");
  await getButton(page, "Advanced browser settings").tap();
  const hoursSlider = page.getByRole("slider", { name: "Least drug cooldown without a warning" });
  await hoursSlider.focus();
  const hoursBefore = Number(await hoursSlider.getAttribute("aria-valuenow"));
  for (let step = 0; step < 5; step++) await page.keyboard.press("ArrowRight");
  await page.close();
  await expect
    .poll(() => readFile(getSettingsPath(app), "utf8"))
    .toContain(`"key":"kuvo_travelDrugCooldownWarningThreshold","store":"app_preferences","value":${hoursBefore + 5}}`);
});

test("sets a reminder on a slow connection, although the page reloads right after the tap", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  await enterApiKey(app.page, "KuvoLocalPlayer1");
  const { page } = await openOnSlowConnection(app, 300);
  await openMenuSection(page, "Profile");
  await page.getByRole("button", { name: "Tap to activate notification Energy" }).tap();
  await page.reload();
  await expect
    .poll(() => readFile(join(app.dataFolder, "host", "schedule.json"), "utf8").catch(() => ""))
    .toContain('"title":"ZENDRA ENERGY"');
});

test("sets a reminder that was tapped while the connection was closed as soon as it is open again", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  await enterApiKey(app.page, "KuvoLocalPlayer1");
  const { page, slowConnection } = await openOnSlowConnection(app);
  await openMenuSection(page, "Profile");
  const energyReminderButton = page.getByRole("button", { name: "Tap to activate notification Energy" });
  await energyReminderButton.waitFor();
  slowConnection.closeConnections();
  await page.getByText("Connecting to your computer again...", { exact: true }).waitFor();
  await energyReminderButton.tap();
  await page.getByText("Energy notification will be set once your computer answers").waitFor();
  await page.goto("about:blank");
  slowConnection.acceptConnections();
  await page.goto(app.url);
  await page.getByText("Energy notification set for").waitFor();
  expect(await readFile(join(app.dataFolder, "host", "schedule.json"), "utf8")).toContain('"title":"ZENDRA ENERGY"');
});

test("stores notes from a phone without connection and from the desk, although the phone's page was ended", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: {
      kuvo_showCases: finishedTourIds,
      kuvo_showBlankTargetsNotes: true,
      kuvo_chainingCurrentPage: 0,
      kuvo_targetsList: [1, 2].map((id) => JSON.stringify({ player_id: id, name: `Target ${id}` })),
    },
  });
  onTestFinished(app.end);
  await enterApiKey(app.page, "KuvoLocalPlayer1");
  const getNoteButton = (page: Page, target: string) => page.getByRole("button", { name: `Notes on ${target}: ` });
  const writeNote = async (page: Page, target: string, note: string) => {
    await getNoteButton(page, target).tap();
    await page.getByLabel("Insert note").fill(note);
    await getButton(page, "Save").tap();
  };
  const { page: phonePage, slowConnection } = await openOnSlowConnection(app);
  await openMenuSection(phonePage, "Chaining");
  await writeNote(phonePage, "Target 1", "before");
  await phonePage.getByText("before").waitFor();
  slowConnection.closeConnections();
  await writeNote(phonePage, "Target 1", "from the phone");
  await phonePage.goto("about:blank");
  const deskPage = await app.context.newPage();
  await deskPage.goto(app.url);
  await openMenuSection(deskPage, "Chaining");
  await writeNote(deskPage, "Target 2", "from the desk");
  slowConnection.acceptConnections();
  await phonePage.goto(app.url);
  await openMenuSection(phonePage, "Chaining");
  for (const note of ["from the phone", "from the desk"]) await phonePage.getByText(note).waitFor();
});

test("switches an alert on that was tapped while the connection was closed, although the app closes right after the tap", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  await enterApiKey(app.page, "KuvoLocalPlayer1");
  const { page, slowConnection } = await openOnSlowConnection(app);
  await openMenuSection(page, "Alerts");
  const energySwitch = page.getByRole("switch", { name: "Energy full", exact: true });
  await energySwitch.waitFor();
  slowConnection.closeConnections();
  await page.getByText("Connecting to your computer again...").waitFor();
  await energySwitch.tap();
  await page.goto("about:blank");
  slowConnection.acceptConnections();
  await page.goto(app.url);
  await openMenuSection(page, "Alerts");
  await expect.poll(() => energySwitch.isChecked(), { timeout: maxWaitMs }).toBe(true);
});

test("sends text for the web page that was typed while the connection was closed", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { slowConnection, page } = await openOnSlowConnection(app);
  const liveViewState = trackLiveViewState(page);
  await getButton(page, "Browser").tap();
  await page.locator(".k-web .k-title").getByText("Login").waitFor();
  await page.locator(".k-no-picture").waitFor({ state: "detached" });
  const browser = page.context().browser()!;
  const referenceBrowser = await ReferenceBrowser.create(
    browser,
    app.dataFolder,
    (await page.locator(".k-picture").boundingBox())!,
  );
  const { x, y } = await referenceBrowser.getWebElementPointInApp("input[type=password]");
  await page.touchscreen.tap(x, y);
  await page.keyboard.type("k");
  await expect.poll(() => liveViewState.focusedWebFieldText).toBe("•");
  slowConnection.closeConnections();
  await page.getByText("Connecting to your computer again...").waitFor();
  await page.keyboard.type("uvo");
  await page.keyboard.press("Enter");
  slowConnection.acceptConnections();
  await page.locator(".k-web .k-title").getByText("Home").waitFor();
});

test("sends a password on a slow connection before the tap on the button that submits it", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = await openOnSlowConnection(app, 500);
  await getButton(page, "Browser").tap();
  await page.locator(".k-web .k-title").getByText("Login").waitFor();
  await page.locator(".k-no-picture").waitFor({ state: "detached" });
  const browser = page.context().browser()!;
  const referenceBrowser = await ReferenceBrowser.create(
    browser,
    app.dataFolder,
    (await page.locator(".k-picture").boundingBox())!,
  );
  const [passwordPoint, logInButtonPoint] = [
    await referenceBrowser.getWebElementPointInApp("input[type=password]"),
    await referenceBrowser.getWebElementPointInApp("main button"),
  ];
  await page.touchscreen.tap(passwordPoint.x, passwordPoint.y);
  await page.keyboard.type("kuvo");
  await page.touchscreen.tap(logInButtonPoint.x, logInButtonPoint.y);
  await page.locator(".k-web .k-title").getByText("Home").waitFor();
});
