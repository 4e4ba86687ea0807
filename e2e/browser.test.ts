import { readdirSync, readFileSync } from "node:fs";
import { expect, inject, onTestFinished, test } from "vitest";
import { desktopSize, phoneSize, pushAlert } from "./app.ts";
import { getTapPoint } from "./fingers.ts";
import { Player } from "./player.ts";

type PlayerOptions = Omit<Parameters<typeof Player.start>[0], "browserOrWebSocketUrl">;

async function startPlayer(options: PlayerOptions = {}) {
  const player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), ...options });
  onTestFinished(() => player.end());
  return player;
}

/** Returns the process id of the Chromium in which the host with this data folder loads web pages. */
function findEngineProcess(folder: string): number | undefined {
  for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      const line = readFileSync(`/proc/${id}/cmdline`, "utf8");
      if (line.includes(`--user-data-dir=${folder}`) && !line.includes("--type=")) return Number(id);
    } catch {
      // Skips processes that have just ended.
    }
  }
  return undefined;
}

test("keeps tabs, their names, locks and history and the login after a reload, a crash of Chromium and a restart of the host", async () => {
  const player = await startPlayer();
  const { app, page } = player;
  const tabs = page.getByRole("tab");
  for (const title of ["City", "Gym", "Crimes", "Messages"]) {
    await player.getButton("New tab").click();
    await player.waitForTitle("Home");
    if (title === "Messages") await player.getButton("Close").click();
    await player.followGameMenuLink(title);
  }
  await tabs.nth(1).dblclick();
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.getByRole("textbox", { name: "Tab name" }).fill("Muscles");
  await player.getButton("Save").click();
  await tabs.nth(2).dblclick();
  await page.getByRole("menuitem", { name: "Lock" }).click();
  await player.getButton("Close").click();
  await player.referenceBrowser.page.goto(`${player.referenceBrowser.siteUrl}/messages.php`);
  await player.typeIntoWebField("textarea", "half a letter");

  const expectTabs = async () => {
    await player.waitForTitle("Messages");
    const getTabNames = () => tabs.evaluateAll((all) => all.map((tab) => tab.ariaLabel));
    await expect.poll(getTabNames).toEqual(["Crimes", "City", "Muscles", "Messages"]);
    expect(await tabs.nth(0).locator(".k-lock").count()).toBe(1);
  };
  await expectTabs();

  // Reloads the client. The host keeps the web pages open, with the text typed into them.
  await page.reload();
  await player.getButton("Browser").click();
  await expectTabs();
  await player.tapWebPageElement("textarea");
  await expect.poll(() => player.focusedWebFieldText).toBe("half a letter");

  const engineProcessId = findEngineProcess(app.dataFolder);
  process.kill(engineProcessId!, "SIGKILL");
  await expect.poll(() => ![engineProcessId, undefined].includes(findEngineProcess(app.dataFolder))).toBe(true);
  await expectTabs();
  await player.followGameMenuLink("Events");
  await player.swipeTitleBar(200);
  await expectTabs();

  // Expects the app to show the last used tab at once, not the main tab first.
  await player.restartWithSettings();
  await page.locator(".k-strip").waitFor();
  expect(await page.locator(".k-tile.on").getAttribute("aria-label")).toBe("Messages");
  await expectTabs();
  await player.swipeTitleBar(200);
  await player.waitForTitle("Home");
  await player.swipeTitleBar(-200);
  await expectTabs();
});

test("returns to a half-written letter after a reload in which an alert has opened the browser", async () => {
  const player = await startPlayer();
  const { app, page } = player;
  await player.followGameMenuLink("Messages");
  await player.referenceBrowser.page.goto(`${player.referenceBrowser.siteUrl}/messages.php`);
  await player.typeIntoWebField("textarea", "half a letter");
  await page.reload();
  await player.getButton("Browser").waitFor();
  await pushAlert(app.sharedFolder, "Alerts energy", "Energy", "Full");
  await player.getButton("Open").tap();
  await player.waitForTitle("Gym");
  await player.swipeTitleBar(200);
  await player.waitForTitle("Messages");
  await player.tapWebPageElement("textarea");
  await expect.poll(() => player.focusedWebFieldText).toBe("half a letter");
  await player.swipeTitleBar(200);
  await player.waitForTitle("Home");
});

test("scrolls, zooms, selects and copies in the game's pages by touch", async () => {
  const player = await startPlayer();
  const { page, fingers, referenceBrowser } = player;
  await player.followGameMenuLink("City");
  await player.tapWebPageElement('main a:text-is("Newspaper")', "city.php");
  await player.waitForTitle("Newspaper");

  const option = page.getByRole("option", { name: "Weather" });
  await player.tapWebPageElement("select", "newspaper.php");
  await option.click();
  await player.tapWebPageElement("select");
  await expect.poll(() => option.getAttribute("aria-selected")).toBe("true");
  await page.keyboard.press("Escape");

  // Scrolls to the very end, where the last story's heading is selected word by word and copied.
  await referenceBrowser.page.evaluate("scrollTo(0, 1e6)");
  expect(await player.matchesReferenceBrowserPicture()).toBe(false);
  await expect
    .poll(async () => {
      await fingers.swipe({ x: 206, y: 780 }, { x: 206, y: 100 }, 5);
      return player.matchesReferenceBrowserPicture();
    })
    .toBe(true);
  const heading = referenceBrowser.page.locator("article h5").last();
  const headingRect = (await heading.boundingBox())!;
  const headingY = referenceBrowser.pictureCornerInApp.y + headingRect.y + headingRect.height / 2;
  // Gives the user time to see that the page has stopped. An earlier press would only stop the scrolling.
  await page.waitForTimeout(300);
  await fingers.longPress({ x: 20, y: headingY });
  const selectionEndRect = (await page.locator(".k-edge.end").boundingBox())!;
  const selectionHandle = { x: selectionEndRect.x + selectionEndRect.width / 2 + 9, y: selectionEndRect.y + 9 };
  await fingers.swipe(selectionHandle, { x: 405, y: headingY + 24 });
  await page.getByRole("button", { name: "Copy" }).click();
  await page.getByText("Copied!").waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(await heading.innerText());

  const countNewspaperVisits = async () => {
    const log = (await (await fetch(`${referenceBrowser.gameControlUrl}/log`)).json()) as {
      visits: { path: string }[];
    };
    return log.visits.filter(({ path }) => path.includes("newspaper.php")).length;
  };
  const visitCount = await countNewspaperVisits();
  await expect
    .poll(async () => {
      await fingers.swipe({ x: 206, y: 100 }, { x: 206, y: 780 }, 5);
      return countNewspaperVisits();
    })
    .toBe(visitCount + 1);
});

test("fills a form with mouse and keyboard", async () => {
  const player = await startPlayer({ size: desktopSize });
  const { page } = player;
  await player.openGamePath("newspaper.php");
  await player.waitForTitle("Newspaper");
  await player.referenceBrowser.page.goto(`${player.referenceBrowser.siteUrl}/newspaper.php`);
  const waitForFieldText = (text: string) => expect.poll(() => player.focusedWebFieldText).toBe(text);

  await player.clickWebPageElement("[data-confirm]");
  await page.getByText("80 stories wait for you.").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Cancel the newspaper for ever?").waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });

  await player.clickWebPageElement("select");
  await page.getByRole("option", { name: "Lost and found" }).waitFor();
  await page.keyboard.type("w");
  await page.keyboard.press("Enter");
  await player.clickWebPageElement("input[type=date]");
  await page.keyboard.type("02032031");
  await page.keyboard.press("Alt+ArrowDown");
  await expect.poll(() => page.getByRole("textbox", { name: "Choose a date" }).inputValue()).toBe("2031-02-03");
  await page.keyboard.press("Enter");
  await player.clickWebPageElement("select");
  await expect.poll(() => page.getByRole("option", { selected: true }).textContent()).toBe("Weather");
  await page.keyboard.press("Escape");

  await player.clickWebPageElement("input[name=title]");
  await page.keyboard.type("Fog");
  await waitForFieldText("Fog");
  // Waits until a page that moves a focused field to its middle would have done so.
  await page.waitForTimeout(600);
  await player.clickWebPageElement("textarea");
  await page.keyboard.type("It stays");
  await waitForFieldText("It stays");
  await player.clickWebPageElement("textarea", { button: "right" });
  await player.getButton("Select all").click();
  await player.clickWebPageElement("textarea", { button: "right" });
  await player.getButton("Cut").click();
  await waitForFieldText("");
  await player.clickWebPageElement("input[name=title]", { button: "right" });
  await player.getButton("Paste").click();
  await waitForFieldText("FogIt stays");
});

test("writes a message with accents and an input method, also while zoomed in", async () => {
  const player = await startPlayer();
  const { page, fingers, referenceBrowser } = player;
  await player.followGameMenuLink("Messages");
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/messages.php`);
  await player.typeIntoWebField("input[name=to]", "MaraQuill");
  await player.typeIntoWebField("textarea", "Żółw à la ");
  // Writes as a phone's keyboard does: a word changes until it is chosen, and is later edited again.
  const keyboard = await page.context().newCDPSession(page);
  const composeText = (text: string, more = {}) =>
    keyboard.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length, ...more });
  for (const text of ["c", "cr", "cre"]) await composeText(text);
  await keyboard.send("Input.insertText", { text: "crème" });
  await composeText("crêpe", { replacementStart: 10, replacementEnd: 15 });
  await keyboard.send("Input.insertText", { text: "crêpe" });
  await expect.poll(() => player.focusedWebFieldText).toBe("Żółw à la crêpe");

  // Makes the window smaller, as a phone's keyboard does, and expects the picture in the remaining part.
  const picture = page.locator(".k-web:visible .k-picture");
  await page.setViewportSize({ ...phoneSize, height: 330 });
  await expect.poll(async () => (await picture.boundingBox())!.height).toBeLessThan(300);
  await page.keyboard.type("!");
  await expect.poll(() => player.focusedWebFieldText).toBe("Żółw à la crêpe!");
  const topEdges = [picture, picture.locator("canvas")].map(async (part) => (await part.boundingBox())!.y);
  const [pictureTop, canvasTop] = await Promise.all(topEdges);
  expect(canvasTop).toBe(pictureTop);
  await page.keyboard.press("Backspace");
  await page.setViewportSize(phoneSize);

  // Scrolls to the end, where the page looks like the one in the reference browser again. One swipe isn't enough on a
  // busy machine.
  for (let time = 0; time < 3; time++) await fingers.swipe({ x: 206, y: 600 }, { x: 206, y: 200 });
  await referenceBrowser.page.evaluate("scrollTo(0, 1e6)");
  await player.tapWebPageElement("button[value=send]");
  const getSentMessages = async () => {
    await referenceBrowser.page.reload();
    return referenceBrowser.page.locator("details p").allTextContents();
  };
  await expect.poll(getSentMessages).toContain("Żółw à la crêpe");

  // Leaves the page and returns, so that its fields lie where they do in the reference browser: now, a note about the
  // sent message stands above them, and the app's hidden keyboard field covers the text area.
  await player.tapWebPageElement('nav a:text-is("Events")', "messages.php");
  await player.waitForTitle("Events");
  await player.followGameMenuLink("Messages");
  const textAreaPoint = await referenceBrowser.getWebElementPointInApp("textarea", "messages.php");
  const measureFieldWidth = async () => {
    // Waits until the page has reported the new positions of its fields.
    await page.waitForTimeout(300);
    await fingers.tap(textAreaPoint);
    return (await page.locator(".k-web:visible textarea").boundingBox())!.width;
  };
  /** Zooms out and scrolls to the top, so that the page looks like the one in the reference browser. */
  const zoomOut = async () => {
    for (let time = 0; time < 4; time++) await fingers.pinch({ x: 206, y: 450 }, 180, 40);
    await fingers.swipe({ x: 206, y: 250 }, { x: 206, y: 700 });
  };
  const widthBefore = await measureFieldWidth();
  await expect
    .poll(async () => {
      await zoomOut();
      await fingers.pinch(textAreaPoint, 40, 120);
      return measureFieldWidth();
    })
    .toBeGreaterThan(widthBefore * 1.5);
  await expect
    .poll(async () => {
      await zoomOut();
      return measureFieldWidth();
    })
    .toBe(widthBefore);
});

test("copies and pastes a part of a text, continues typing and goes to another field", async () => {
  const player = await startPlayer();
  const { page, fingers, referenceBrowser } = player;
  const tapMenuButton = async (name: string) => fingers.tap(await getTapPoint(player.getButton(name)));
  await player.followGameMenuLink("Messages");
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/messages.php`);
  await player.typeIntoWebField("textarea", "gulls steal hats");
  const { x, y, width } = (await referenceBrowser.page.locator("textarea").boundingBox())!;
  const textPoint = {
    x: referenceBrowser.pictureCornerInApp.x + x + 12,
    y: referenceBrowser.pictureCornerInApp.y + y + 18,
  };
  await fingers.longPress(textPoint);
  const selectionEndPoint = await getTapPoint(page.locator(".k-edge.end"));
  await fingers.swipe(selectionEndPoint, { x: textPoint.x + width - 40, y: textPoint.y + 24 });
  // Waits until the selection's menu stands still.
  await page.waitForTimeout(500);
  await tapMenuButton("Copy");
  await page.getByText("Copied!").waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("gulls steal hats");

  await tapMenuButton("Paste");
  await expect.poll(() => page.locator(".k-selection").count()).toBe(0);
  // Expects the phone's keyboard to be still open.
  expect(await page.locator(".k-web:visible .k-picture textarea:focus").count()).toBe(1);
  await page.keyboard.type("!");
  await expect.poll(() => player.focusedWebFieldText).toBe("gulls steal hats!");

  // Expects that a tap right above the "Cut" button reaches the web page: the empty subject field lies there.
  await fingers.longPress(textPoint);
  await player.getButton("Cut").tap({ trial: true });
  const cutButtonRect = (await player.getButton("Cut").boundingBox())!;
  await player.tapPointRetryingIfRejected({ x: cutButtonRect.x + 20, y: cutButtonRect.y - 6 });
  await expect.poll(() => player.focusedWebFieldText).toBe("");
});

test("locks, moves, duplicates, closes and deletes tabs by touch", async () => {
  const player = await startPlayer();
  const { page, fingers } = player;
  const tabs = page.getByRole("tab");
  const getTabNames = () => tabs.evaluateAll((all) => all.map((tab) => tab.ariaLabel));
  const getMenuItem = (name: string) => page.getByRole("menuitem", { name, exact: true });
  for (const title of ["City", "Gym", "Crimes"]) {
    await player.getButton("New tab").click();
    await player.waitForTitle("Home");
    await player.followGameMenuLink(title);
  }

  // Locks a tab fully, which then stays on its page unless the user confirms.
  await tabs.nth(0).dblclick();
  await getMenuItem("Lock").click({ delay: 700 });
  await player.getButton("Close").click();
  await tabs.nth(0).click();
  await player.waitForTitle("City");
  await player.tapWebPageElement('nav a:text-is("Events")');
  await page.getByText("This tab is locked!").waitFor();
  await player.waitForTitle("City");
  await player.getButton("Override!").click();
  await player.waitForTitle("Events");

  const [from, to] = [await getTapPoint(tabs.nth(2)), await getTapPoint(tabs.nth(1))];
  await fingers.sendTouchEvent("touchStart", from);
  await page.locator("[role=tab][style*=opacity]").waitFor();
  await fingers.sendTouchEvent("touchMove", { x: (from.x + to.x) / 2, y: to.y });
  await fingers.sendTouchEvent("touchMove", { x: to.x - 4, y: to.y });
  await fingers.sendTouchEvent("touchEnd");
  await expect.poll(getTabNames).toEqual(["Events", "Crimes", "Gym"]);

  // Waits, because a click right after a drop counts as a part of the drop.
  await page.waitForTimeout(100);
  await tabs.nth(2).dblclick();
  await getMenuItem("Duplicate").click();
  await expect.poll(getTabNames).toEqual(["Events", "Crimes", "Gym", "Gym"]);
  await tabs.nth(1).click({ clickCount: 3 });
  await expect.poll(getTabNames).toEqual(["Events", "Gym", "Gym"]);
  // Waits until the message is gone. Otherwise it moves away when the menu opens, and a tap at that moment is ignored.
  await page.getByText("Added duplicated tab!").waitFor({ state: "detached" });
  await player.getButton("Quick menu").click();
  await getMenuItem("Wipe tabs").click();
  await player.getButton("Wipe!").click();
  await expect.poll(getTabNames).toEqual(["Events"]);
});

test("fills the remaining space with the web page in each layout of the browser", async () => {
  const player = await startPlayer();
  const { page, referenceBrowser } = player;
  await player.followGameMenuLink("City");
  await player.tapWebPageElement('main a:text-is("Newspaper")', "city.php");
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/newspaper.php`);
  await expect.poll(() => player.matchesReferenceBrowserPicture()).toBe(true);

  // Orange, with which the engine marks the current match.
  const matchColor = [255, 150, 50] as const;
  expect(await player.isColorInPicture(...matchColor)).toBe(false);
  await player.browserTitleBar.click();
  await player.getButton("Find in page").click();
  await page.getByPlaceholder("What are you looking for?").fill("part twelve");
  await page.keyboard.press("Enter");
  await page.getByText("No match").waitFor();
  await page.getByPlaceholder("What are you looking for?").fill("part 12");
  await page.keyboard.press("Enter");
  await player.getButton("Next match").click();
  await expect.poll(() => player.isColorInPicture(...matchColor)).toBe(true);
  await player.getButton("Close search").click();

  const getEdges = async (selector: string) => {
    const box = (await page.locator(selector).locator("visible=true").first().boundingBox())!;
    return [box.x, box.y, box.x + box.width, box.y + box.height].map(Math.round);
  };
  // Expects the web page to lie between the phone's own bars, but to cover them in full screen.
  const devToolsSession = await page.context().newCDPSession(page);
  const setSafeAreaInsets = (top: number, bottom: number) =>
    devToolsSession.send("Emulation.setSafeAreaInsetsOverride", { insets: { top, bottom } });
  await setSafeAreaInsets(40, 24);
  await expect.poll(() => getEdges(".k-picture")).toEqual([0, 92, 412, 851]);
  await player.getButton("Quick menu").click();
  await page.getByRole("menuitem", { name: "Full screen" }).click();
  await player.getButton("Close").click();
  expect(await getEdges(".k-picture")).toEqual([0, 2, 412, 875]);
  await player.getButton("Quick menu").click({ delay: 700 });
  await player.waitForTitle("Newspaper");
  await setSafeAreaInsets(0, 0);
  await expect.poll(() => getEdges(".k-picture")).toEqual([0, 52, 412, 875]);

  // Opens full screen, and leaves it as phones do by themselves, without the app's buttons.
  await player.getButton("Quick menu").click();
  await page.getByRole("menuitem", { name: "Full screen" }).click();
  await expect.poll(() => page.evaluate(() => document.fullscreenElement !== null)).toBe(true);
  await page.evaluate(() => document.exitFullscreen());
  await player.waitForTitle("Newspaper");

  await player.restartWithSettings({ kuvo_AppBarPosition: "bottom" });
  await player.waitForTitle("Newspaper");
  expect([await getEdges(".k-picture"), await getEdges(".k-bar")]).toEqual([
    [0, 2, 412, 825],
    [0, 825, 412, 875],
  ]);
  await player.getButton("Close browser").click();

  // Closes the browser with the bar below the page, in both alternative styles.
  const alternativeStyleSettings = { kuvo_AppBarPosition: "top", kuvo_browserStyleAlternativeEnabled: true };
  for (const [kuvo_browserStyleAlternativeType, picture, strip] of [
    [1, [0, 2, 412, 837], [0, 837, 412, 877]],
    [2, [13, 53, 399, 788], [13, 788, 399, 828]],
  ] as const) {
    await player.restartWithSettings({ ...alternativeStyleSettings, kuvo_browserStyleAlternativeType });
    await player.getButton("Browser").click();
    await page.getByRole("button", { name: "Main tab: Newspaper" }).waitFor();
    expect([await getEdges(".k-picture"), await getEdges(".k-strip")]).toEqual([picture, strip]);
    // Clicks with a mouse after a touch, as on a tablet. No button may move away under the pointer. The touch is on the web
    // page's picture, because anywhere else the browser adds a click, which may come late and close the menu.
    await player.fingers.tap(await player.getWebElementPointInApp("main h4"));
    await player.getButton("Quick menu").click();
    await page.getByRole("menu").waitFor();
    await page.keyboard.press("Escape");
    await player.getButton(/CLOSE/).click();
    await player.getButton("Browser").waitFor();
  }

  const splitScreenSettings = { kuvo_browserStyleAlternativeEnabled: false, kuvo_splitScreenWebview: "right" };
  await page.setViewportSize({ width: 1280, height: 800 });
  await player.restartWithSettings(splitScreenSettings);
  await player.waitForTitle("Newspaper");
  expect([await getEdges("#app-side"), await getEdges(".k-picture")]).toEqual([
    [0, 0, 640, 800],
    [640, 52, 1280, 760],
  ]);
  await player.getButton("Split screen").click();
  expect(await getEdges("#app-side")).toEqual([0, 0, 1280, 800]);
  await player.getButton("Split screen").click();
  await expect.poll(() => getEdges("#app-side")).toEqual([0, 0, 640, 800]);
  // Expects that "back" applies to the side of the split screen that the user last used.
  const settingsPage = page.locator("[data-page=SettingsBrowserPage]");
  await player.getButton("Advanced browser settings").click();
  await settingsPage.waitFor();
  await player.fingers.tap({ x: 900, y: 700 });
  await page.evaluate(() => history.back());
  await player.waitForTitle("City");
  await player.openGamePath("newspaper.php");
  await player.waitForTitle("Newspaper");
  await settingsPage.getByRole("heading", { level: 1 }).click();
  await page.keyboard.press("Escape");
  await settingsPage.waitFor({ state: "detached" });
  // Expects that going back too often on the app's side doesn't affect the web page on the other side.
  await page.keyboard.press("Escape");
  await page.getByRole("link", { name: "Settings" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("link", { name: "Settings" }).waitFor({ state: "detached" });
  await player.waitForTitle("Newspaper");
  await page.setViewportSize({ width: 799, height: 800 });
  await player.getButton("Browser").click();
  expect(await getEdges(".k-picture")).toEqual([0, 52, 799, 760]);
});

test("shows cursors, tooltips and a scroll bar to a user with a mouse", async () => {
  const player = await startPlayer({ size: desktopSize });
  const { page } = player;
  const picture = page.locator(".k-web:visible .k-picture");
  const tooltip = picture.getByRole("tooltip");
  const getCursor = () => picture.locator("canvas").evaluate((canvas) => canvas.style.cursor);
  await player.openGamePath("newspaper.php");
  await player.waitForTitle("Newspaper");
  const menuLinkPoint = await player.getWebElementPointInApp('nav a:text-is("Gym")', "newspaper.php");
  const logoutPoint = await player.getWebElementPointInApp('button:text-is("Log out")');
  await page.mouse.move(logoutPoint.x, logoutPoint.y);
  await expect.poll(() => tooltip.allTextContents()).toEqual(["MaraQuill"]);
  await page.mouse.move(menuLinkPoint.x, menuLinkPoint.y);
  await tooltip.waitFor({ state: "detached" });
  await expect.poll(getCursor).toBe("pointer");

  // Drags the scroll bar down, out of the picture. The menu is no longer under the mouse then.
  const { x, y, width, height } = (await picture.boundingBox())!;
  await page.mouse.move(x + width - 7, y + 40);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height + 20, { steps: 5 });
  await page.mouse.up();
  await page.mouse.move(menuLinkPoint.x, menuLinkPoint.y);
  await expect.poll(getCursor).not.toBe("pointer");
});
