import { expect, inject, onTestFinished, test } from "vitest";
import { desktopSize, pushAlert, startApp } from "./app.ts";
import { Fingers, getTapPoint, isTappableWhenItAppears } from "./fingers.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds, Player } from "./player.ts";

test("ignores the second of two quick taps on what has just appeared under the finger", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  const fingers = await Fingers.create(page);
  const getButton = (name: string) => page.getByRole("button", { name, exact: true });
  const doubleTapButton = async (name: string) => fingers.doubleTap(await getTapPoint(getButton(name)));
  await page.getByLabel("API key", { exact: true }).fill("KuvoLocalPlayer1");
  await getButton("Load").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await getButton("Menu").tap();
  await page.getByRole("link", { name: "Chaining" }).tap();
  await getButton("Chain watcher options").tap();
  const vibration = page.getByRole("switch", { name: "Vibration" });
  const wasVibrationOn = await vibration.isChecked();
  await getButton("Back").tap();

  await doubleTapButton("Chain watcher options");
  await vibration.waitFor();
  // Gives the second tap time to have an effect.
  await page.waitForTimeout(300);
  expect(await vibration.isChecked()).toBe(wasVibrationOn);
  await vibration.tap();
  expect(await vibration.isChecked()).toBe(!wasVibrationOn);

  // The first tap closes the page. The second one opens the menu, whose button then lies there: quick taps on the title
  // bar are accepted.
  await doubleTapButton("Back");
  await page.getByRole("link", { name: "Chaining" }).waitFor();
});

test("accepts a tap elsewhere while a list of choices is still closing", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  const fingers = await Fingers.create(page);
  await page.getByLabel("API key", { exact: true }).fill("KuvoLocalPlayer1");
  await page.getByRole("button", { name: "Load", exact: true }).tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  const menuButtonPoint = await getTapPoint(page.getByRole("button", { name: "Menu" }));
  await page.getByRole("combobox", { name: "Time format" }).tap();
  await fingers.tap(await getTapPoint(page.getByRole("option", { name: "12 hours" })));
  await fingers.tap(menuButtonPoint);
  await page.getByRole("link", { name: "About" }).waitFor();
});

test("doesn't answer a web page's dialog with taps meant for the page or for the former dialog", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size: { width: 412, height: 1600 },
  });
  onTestFinished(() => player.end());
  await player.openGamePath("newspaper.php");
  await player.waitForTitle("Newspaper");
  const confirmSelector = "[data-confirm]";
  const linkPoint = await player.getWebElementPointInApp(confirmSelector, "newspaper.php");
  const isOkTappable = isTappableWhenItAppears(player.page, "[role=dialog] button:last-child");
  await player.tapPointRetryingIfRejected(linkPoint);
  expect(await isOkTappable).toBe(false);
  const okButton = player.getButton("OK");
  await player.fingers.doubleTap(await getTapPoint(okButton));
  await player.page.getByText("Cancel the newspaper for ever?").waitFor();
  await okButton.tap();
  await player.page.getByRole("dialog").waitFor({ state: "detached" });
});

test("keeps the order of a roster while a finger is on it, and ignores a tap on a card that then moves under the finger", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_chainingCurrentPage: 2 };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const tapButton = (name: string) => page.getByRole("button", { name, exact: true }).first().tap();
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await controlGame(dataFolder, "player", { player: "MaraQuill", war: 0 });
  await tapButton("Menu");
  await page.getByRole("link", { name: "Chaining" }).tap();
  await tapButton("Add faction");
  await page.getByLabel("Insert faction ID").fill("9533");
  // The dialog grows with each faction, so that a tap on "Close" could reach the button that removes the new one.
  await controlGame(dataFolder, "fault", { on: "9533", seconds: 0.5 });
  const isNewFactionRemovable = isTappableWhenItAppears(page, "[aria-label='Remove Fox & Thistle']");
  await page.keyboard.press("Enter");
  expect(await isNewFactionRemovable).toBe(false);
  await page.getByText("Added Fox & Thistle").waitFor();
  await tapButton("Close");
  await tapButton("Only who is okay");
  const firstCard = page.getByRole("article").first();
  await expect.poll(() => page.getByRole("article").filter({ hasNotText: "Okay" }).count()).toBe(0);
  await firstCard.tap({ trial: true });

  const name = (await firstCard.getAttribute("aria-label"))!;
  const { x, y } = (await firstCard.boundingBox())!;
  // A point at the edge of the card, where a touch has no effect.
  const cardEdgePoint = { x: x + 3, y: y + 60 };
  await controlGame(dataFolder, "player", { player: name, hit: { by: "MaraQuill", seconds: 3_000 } });
  await controlGame(dataFolder, "fault", { on: "9533", seconds: 1 });
  await tapButton("Update");
  const fingers = await Fingers.create(page);
  await fingers.sendTouchEvent("touchStart", cardEdgePoint);
  await page.locator(".pc-busy").waitFor({ state: "detached" });
  // Waits until the order would have changed without a finger on the list.
  await page.waitForTimeout(300);
  expect(await firstCard.getAttribute("aria-label")).toBe(name);

  // Resolves as soon as another card lies at this point, with whether a tap there would reach that card.
  const isOtherCardTappable = page.evaluate(
    ([before, x, y]) =>
      new Promise<boolean>((done) => {
        const findOtherCard = () => {
          const otherCard = [...document.querySelectorAll("article")].find((card) => {
            const { top, bottom } = card.getBoundingClientRect();
            return card.getAttribute("aria-label") !== before && top < y && bottom > y;
          });
          if (otherCard) done(otherCard.contains(document.elementFromPoint(x, y)));
          else requestAnimationFrame(findOtherCard);
        };
        findOtherCard();
      }),
    [name, cardEdgePoint.x, cardEdgePoint.y] as const,
  );
  // Makes the page draw as rarely as on a busy phone.
  await page.evaluate(() => {
    const blockPageBetweenFrames = (remainingFrames: number) =>
      requestAnimationFrame(() =>
        setTimeout(() => {
          for (const end = performance.now() + 700; performance.now() < end; );
          if (remainingFrames > 1) blockPageBetweenFrames(remainingFrames - 1);
        }),
      );
    addEventListener("touchend", () => blockPageBetweenFrames(4), { once: true });
  });
  await fingers.sendTouchEvent("touchEnd");
  expect(await isOtherCardTappable).toBe(false);
  await firstCard.tap({ trial: true });
});

test("ignores a click on a notification that a new one has moved under the finger", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size: desktopSize,
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page, sharedFolder } = app;
  await page.getByRole("button", { name: "Use the local game's key" }).click();
  await page.getByText("MaraQuill").first().waitFor();
  await pushAlert(sharedFolder, "Alerts energy", "Energy", "Full");
  await page.getByRole("button", { name: "Notifications, 1 new" }).first().click();
  const energyAlert = page.getByRole("button", { name: "Energy Full" });
  await energyAlert.click({ trial: true });
  // Resolves once the screen shows the moved list, with whether a click would reach the alert.
  const isMovedAlertClickable = energyAlert.evaluate(
    (alert) =>
      new Promise<boolean>((done) => {
        const startY = alert.getBoundingClientRect().y;
        const checkClickTarget = () => {
          const { x, y } = alert.getBoundingClientRect();
          done(alert.contains(document.elementFromPoint(x + 5, y + 5)));
        };
        const waitForMovement = () => {
          const hasMoved = alert.getBoundingClientRect().y > startY + 20;
          requestAnimationFrame(hasMoved ? () => setTimeout(checkClickTarget) : waitForMovement);
        };
        waitForMovement();
      }),
  );
  await pushAlert(sharedFolder, "Alerts nerve", "Nerve", "Full");
  expect(await isMovedAlertClickable).toBe(false);
  await energyAlert.click({ trial: true });
});
