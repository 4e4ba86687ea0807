import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { controlGame, getGameRequests } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";
import { ReferenceBrowser } from "./reference_browser.ts";
import { maxPressRejectionDelayMs, maxWaitMs } from "./timeouts.ts";

const email = "mara+1@quill.example";

test("logs in to the game again when the game has ended the session, until the user logs out", async () => {
  const browser = await chromium.connect(inject("sharedBrowserAddress"));
  const app = await startApp({
    browserOrWebSocketUrl: browser,
    settings: {
      kuvo_showCases: finishedTourIds,
      kuvo_chainWatcherSettings: JSON.stringify({ panicEnabled: true, panicValue: 250 }),
      kuvo_chainWatcherPanicTargets: [JSON.stringify({ id: 2_431_676, name: "PietNovice" })],
    },
  });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const clickButton = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const waitForTitle = (title: string) =>
    page.locator(".k-web:visible .k-title").getByText(title, { exact: true }).waitFor();
  const countAuthRequests = async () =>
    (await getGameRequests(dataFolder)).filter(({ path }) => path.startsWith("/citywatch-auth.php")).length;

  await clickButton("Use the local game's key");
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await controlGame(dataFolder, "player", { player: "MaraQuill", email, captcha: true });
  // Clicks beside the arrow button, whose tap area covers the card's whole head.
  await page.getByRole("heading", { name: "ZENDRA AUTHENTICATION" }).click({ force: true });
  await page.getByLabel("Email", { exact: true }).fill(email);
  await page.getByLabel("Password", { exact: true }).fill("kuvo");
  await clickButton("LOGIN");

  const picture = page.getByRole("dialog").locator(".k-picture");
  await picture.waitFor();
  await page.locator(".k-no-picture").waitFor({ state: "detached" });
  const referenceBrowser = await ReferenceBrowser.create(browser, dataFolder, (await picture.boundingBox())!);
  const fingers = await Fingers.create(page);
  const captcha = `mobileCaptcha.php?email=${encodeURIComponent(email)}`;
  const captchaPoint = await referenceBrowser.getWebElementPointInApp("input", captcha);
  const tapAndCountFocusedFields = async () => {
    await fingers.tap(captchaPoint);
    await page.waitForTimeout(maxPressRejectionDelayMs);
    return picture.locator(":focus").count();
  };
  // Taps until the field has the focus, as the web page may be visible before it accepts input.
  await expect.poll(tapAndCountFocusedFields, { timeout: maxWaitMs, interval: 500 }).toBe(1);
  await page.keyboard.type("7");
  await page.keyboard.press("Enter");
  await page.getByText(`Logged in as ${email}`).waitFor();
  await referenceBrowser.close();

  await clickButton("Browser");
  await waitForTitle("Home");
  expect(await countAuthRequests()).toBe(1);
  await controlGame(dataFolder, "player", { player: "MaraQuill", loggedOut: true });
  await page.locator(".k-web:visible .k-title").click();
  const addressField = page.getByRole("textbox", { name: "Browse URL" });
  await addressField.fill(`${referenceBrowser.siteUrl}/item.php`);
  await addressField.press("Enter");
  await waitForTitle("Items");
  expect(await countAuthRequests()).toBe(2);
  const storedTexts = readdirSync(dataFolder, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && /documents|host$/.test(file.parentPath))
    // Skips temporary files, which may have been renamed by now.
    .filter(({ name }) => !name.endsWith(".being-written"))
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"));
  expect(storedTexts.filter((text) => text.includes("citywatch-auth") && /hashutp=\w/.test(text))).toEqual([]);

  await clickButton("Close browser");
  await controlGame(dataFolder, "player", {
    player: "MaraQuill",
    loggedOut: true,
    chain: { hits: 47, timeout: 240 },
  });
  await clickButton("Menu");
  await page.getByRole("link", { name: "Chaining" }).click();
  await clickButton("Panic mode");
  await expect.poll(countAuthRequests).toBe(3);
  const panicBrowser = page.locator("[data-page=WebViewPanic]");
  await panicBrowser.locator(".k-title").getByText("PietNovice", { exact: true }).waitFor();
  await panicBrowser.getByRole("button", { name: "Panic mode" }).click();

  // Reloads the client while the host keeps the web pages open.
  await page.reload();
  await clickButton("Menu");
  await page.getByRole("link", { name: "Settings" }).click();
  await clickButton("Details of Zendra authentication");
  await clickButton("LOGOUT");
  await page.getByLabel("Email", { exact: true }).waitFor();
  await expect
    .poll(() => readFileSync(join(dataFolder, "host", "cookies.json"), "utf8"), { timeout: maxWaitMs })
    .not.toContain("PHPSESSID");
  await clickButton("Browser");
  await waitForTitle("Login");
  await clickButton("Close browser");
  await app.killHost();
  await Promise.all([page.waitForEvent("load"), app.startHostAgain()]);
  await clickButton("Browser");
  await waitForTitle("Login");
});
