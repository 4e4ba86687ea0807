import { expect, inject, onTestFinished, test } from "vitest";
import { UserScriptModel } from "../src/providers/userscripts/user_script_model.ts";
import { writeJson } from "../src/utils/exact_json.ts";
import { desktopSize, startApp } from "./app.ts";
import { waitUntilNextTapAccepted } from "./fingers.ts";
import { finishedTourIds, Player } from "./player.ts";

/** The browser's tours, which are stored as finished. The dashboard's tour still appears. */
const browserTourIds = ["webview_titleBar", "webview_closeButton", "tabs_quickMenuButton2", "tabs_newTabButton"];

test("closes only the topmost layer when the user goes back", async () => {
  const settings = { kuvo_showCases: browserTourIds, kuvo_userScriptsV2FirstTime: false };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  const getButton = (name: string) => page.getByRole("button", { name, exact: true });
  const findText = (name: string) => page.getByText(name, { exact: true }).last();
  await getButton("Use the local game's key").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();

  /** Opens something, goes back as a phone's back button does, and checks that the former page is there again. */
  const openAndGoBack = async (open: string, shown: string, below: string) => {
    await getButton(open).tap();
    await findText(shown).waitFor();
    await page.evaluate(() => history.back());
    await findText(shown).waitFor({ state: "hidden" });
    await page.getByRole("button", { name: below }).waitFor();
  };
  await getButton("Advanced browser settings").tap();
  await getButton("Manage scripts").tap();
  await getButton("Add").tap();
  await page.getByLabel("Script name").fill("Mine");
  await openAndGoBack("Configure", "Remote script load", "Configure");
  expect(await page.getByLabel("Script name").inputValue()).toBe("Mine");
  await getButton("Cancel").tap();
  await getButton("Discard").tap();
  await getButton("Back").tap();
  // Goes back twice: the first time closes the list, the second one the page, although the list is still closing.
  await page.locator("[data-page]").getByRole("combobox").first().tap();
  await page.getByRole("listbox").waitFor();
  await page.evaluate(() => {
    history.back();
    setTimeout(() => history.back(), 50);
  });
  await page.locator("[data-page]").waitFor({ state: "detached" });

  await getButton("Menu").tap();
  await page.getByRole("link", { name: "Profile" }).tap();
  const tour = page.getByRole("dialog", { name: "Did you know?" });
  await tour.waitFor();
  await page.evaluate(() => history.back());
  await tour.waitFor({ state: "hidden" });
  await openAndGoBack("Pages of the game", "Trades", "Pages of the game");
  await openAndGoBack("Open bazaar dialog", "BAZAAR (OPEN)", "Open bazaar dialog");

  // Opens a file while a menu is open, which must make room, and goes back.
  await getButton("Pages of the game").tap();
  const gamePagesMenu = page.getByRole("menu");
  await gamePagesMenu.waitFor();
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["no backup"], "file"));
    dispatchEvent(new DragEvent("drop", { dataTransfer }));
  });
  await findText("Import preferences").waitFor();
  await gamePagesMenu.waitFor({ state: "hidden" });
  await page.evaluate(() => history.back());
  await findText("Import preferences").waitFor({ state: "hidden" });

  await getButton("Browser").tap();
  // Waits for the title, because the menu closes when a web page begins to load.
  await page.locator(".k-web .k-title").getByText("Login").waitFor();
  await getButton("Quick menu").tap();
  const menu = page.getByRole("menu");
  await menu.waitFor();
  await page.evaluate(() => history.back());
  await menu.waitFor({ state: "hidden" });
  // Closing the browser returns the focus to the button that opened it.
  await getButton("Close browser").press("Enter");
  await page.locator(":focus").and(getButton("Browser")).waitFor();
});

test("closes the filters that the user sees, not those left open in another section or behind a page", async () => {
  const settings = { kuvo_showCases: finishedTourIds };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), size: desktopSize, settings });
  onTestFinished(app.end);
  const { page } = app;
  const getButton = (name: string) => page.getByRole("button", { name, exact: true });
  const openSection = (name: string) => page.getByRole("link", { name, exact: true }).click();
  await getButton("Use the local game's key").click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await openSection("Awards");
  await getButton("Show my awards").click();
  await getButton("Filter").click();
  await getButton("Close").waitFor();
  await openSection("Items");
  await getButton("Filter").click();
  await getButton("Close").waitFor();

  await openSection("Awards");
  await getButton("Graph of the awards' rarity").click();
  await page.locator("[data-page]").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("[data-page]").waitFor({ state: "detached" });
  await getButton("Close").waitFor();
  await page.keyboard.press("Escape");
  await getButton("Filter").waitFor();
  await openSection("Items");
  await getButton("Close").waitFor();
  await page.evaluate(() => history.back());
  await getButton("Filter").waitFor();
});

test("leaves a web page's question to the user until they see it", async () => {
  // After "q", the page asks when the user has already opened a dialog over it. After "w", it asks behind a new tab.
  const source = `
    const ask = () => { location = confirm("Sure?") ? "city.php" : "gym.php" };
    addEventListener("keydown", ({ key }) => {
      if (key === "w") open("events.php");
      if ("qw".includes(key)) setTimeout(ask, key === "q" ? 1500 : 0);
    })`;
  const script = UserScriptModel.fromMetaMap({ name: "Asks late", source }, { time: "end" });
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size: desktopSize,
    settings: { kuvo_userScriptsList: writeJson([script]), kuvo_userScriptsV2FirstTime: false },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  const question = page.getByRole("dialog", { name: /says$/, includeHidden: true });
  const openDialogAndWaitForQuestion = async () => {
    await player.clickWebPageElement("h4");
    await page.keyboard.press("q");
    await player.browserTitleBar.click();
    await page.getByRole("dialog", { name: "Options" }).waitFor();
    await question.waitFor({ state: "attached" });
  };
  await openDialogAndWaitForQuestion();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await question.getByRole("button", { name: "OK" }).and(page.locator(":focus")).waitFor();
  await waitUntilNextTapAccepted(page);
  await page.keyboard.press("Enter");
  await player.waitForTitle("City");

  await openDialogAndWaitForQuestion();
  await page.evaluate(() => history.back());
  await page.getByRole("dialog", { name: "Options" }).waitFor({ state: "detached" });
  await question.waitFor();
  await page.evaluate(() => history.back());
  await player.waitForTitle("Gym");

  // The question also blocks the new tab, which runs in the same process.
  await player.clickWebPageElement("h4", { path: "gym.php" });
  await page.keyboard.press("w");
  await player.getButton("Show the question").click();
  await question.getByRole("button", { name: "OK" }).click();
  await player.waitForTitle("City");
  await page.locator(".k-strip .k-tile[aria-label]:not([aria-label='New tab'])").last().click();
  await player.waitForTitle("Events");
});

test("leaves a dialog open while the user goes back in a page that waits because the app is used elsewhere", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_userScriptsV2FirstTime: false };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  for (const name of ["Advanced browser settings", "Manage scripts", "Add"])
    await page.getByRole("button", { name, exact: true }).tap();
  const nameField = page.getByLabel("Script name");
  await nameField.fill("Mine");
  const otherPage = await app.context.newPage();
  await otherPage.goto(app.url);
  await page.getByText("Last used elsewhere").waitFor();
  for (const key of ["Escape", "Escape", "Backspace", "x"]) await page.keyboard.press(key);
  await page.evaluate(() => history.back());
  // Time for the discard question, which the dialog below would open.
  await page.waitForTimeout(500);
  expect(await page.getByText("Last used elsewhere").isVisible()).toBe(true);
  expect(await nameField.inputValue()).toBe("Mine");
  expect(await page.getByRole("button", { name: "Discard", includeHidden: true }).count()).toBe(0);
});
