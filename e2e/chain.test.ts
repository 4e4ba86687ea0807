import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { phoneSize, startApp } from "./app.ts";
import { createContext } from "./browser.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

/** Starts the app and opens its page for a running chain. */
async function startAppWithChain() {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  await page.getByRole("button", { name: "Use the local game's key" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await controlGame(dataFolder, "player", { player: "MaraQuill", chain: { hits: 47, timeout: 200 } });
  await page.getByRole("button", { name: "Menu", exact: true }).click();
  await page.getByRole("link", { name: "Chaining" }).click();
  await page.getByText("47/50").waitFor();
  return { app, page, watcherButton: page.getByRole("button", { name: "Chain watcher", exact: true }) };
}

/** Resolves with the address of the next sound that the page really plays. */
const waitForSound = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string>((done) => {
        const { play } = HTMLMediaElement.prototype;
        HTMLMediaElement.prototype.play = async function () {
          await play.call(this);
          done(this.src);
        };
      }),
  );

test("sounds the chain alarm while the host is down, and again after a reload", async () => {
  const { app, page, watcherButton } = await startAppWithChain();
  const getPulseColor = () =>
    page.getByRole("region", { name: "Chain" }).evaluate((bar) => bar.style.getPropertyValue("--pulse"));

  // Delays the sound files. The app must say that the watcher is on only after it has loaded them.
  await page.route("**/sounds/**", async (route) => {
    await new Promise((done) => setTimeout(done, 1000));
    await route.continue();
  });
  await watcherButton.click();
  await page.getByText("Chain watcher activated!").waitFor();

  const playedSound = waitForSound(page);
  await app.killHost();
  await page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 85_000;
  });
  expect(await playedSound).toContain("blob:");
  await expect.poll(getPulseColor).toBe("#ff9800");

  await Promise.all([page.waitForEvent("load"), app.startHostAgain()]);
  await watcherButton.and(page.locator("[aria-pressed=true]")).waitFor();
  await expect.poll(getPulseColor).toBe("#4caf50");
});

test("sounds the chain alarm at the desk, too, after the app was open on a phone", async () => {
  const { app, page, watcherButton } = await startAppWithChain();
  await watcherButton.click();
  await page.getByText("Chain watcher activated!").waitFor();
  const phoneContext = await createContext(app.context.browser()!, { viewport: phoneSize });
  const phonePage = await phoneContext.newPage();
  await phonePage.goto(await app.createSignInUrl());
  await phonePage.getByRole("button", { name: "Menu", exact: true }).waitFor();
  await page.getByRole("heading", { name: "Last used elsewhere" }).waitFor();

  await phoneContext.close();
  const playedSound = waitForSound(page);
  await controlGame(app.dataFolder, "player", { player: "MaraQuill", chain: { hits: 47, timeout: 100 } });
  expect(await playedSound).toContain("blob:");
  await page.getByText("The chain ends in 01:").waitFor();
  await Promise.all([page.waitForEvent("load"), page.getByRole("button", { name: "Use it here" }).click()]);
  await watcherButton.and(page.locator("[aria-pressed=true]")).waitFor();
});

test("places messages above the buttons of a dialog", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  const getButton = (name: string) => page.getByRole("button", { name, exact: true });
  await getButton("Use the local game's key").click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await getButton("Menu").click();
  await page.getByRole("link", { name: "Chaining" }).click();
  await getButton("Chain watcher options").click();
  await page.getByRole("switch", { name: "Enable Panic Mode" }).click();
  await getButton("Panic mode targets").click();
  const addTarget = async (id: string) => {
    await page.getByLabel("Insert user ID").fill(id);
    await getButton("Add").click();
  };
  await addTarget("2415838");
  await page.getByText("Added TobiasFenn!").waitFor();
  const [toastStack, closeButton] = [page.locator(".k-toasts:not(.k-at-top)"), getButton("Close")];
  const getMessageBottom = async () => (await toastStack.boundingBox())!.y + (await toastStack.boundingBox())!.height;
  await expect.poll(async () => (await getMessageBottom()) <= (await closeButton.boundingBox())!.y).toBe(true);
  // Expects that the message can be tapped once it stands still, even if its position isn't a whole number of pixels.
  await page.addStyleTag({ content: ".MuiDialogActions-root { margin-bottom: 8.37px }" });
  await page.setViewportSize({ width: 412, height: 851 });
  await addTarget("2423757");
  await page.getByText("Added OdetteMarsh!").click();
});
