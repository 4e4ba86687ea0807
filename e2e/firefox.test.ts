import { chromium } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { phoneSize, startApp } from "./app.ts";
import type { Point } from "./fingers.ts";
import { Firefox, firefoxCommandIfInstalled } from "./firefox.ts";
import { finishedTourIds } from "./player.ts";
import { ReferenceBrowser } from "./reference_browser.ts";
import { maxPressRejectionDelayMs } from "./timeouts.ts";

/** Returns the pixels of the web page's picture in low resolution, to notice that the picture has changed. */
const getPictureData = () => {
  const canvas = document.querySelector<HTMLCanvasElement>(".k-picture canvas")!;
  const small = new OffscreenCanvas(40, 80).getContext("2d")!;
  small.drawImage(canvas, 0, 0, 40, 80);
  return small.getImageData(0, 0, 40, 80).data.join();
};
const hasText = (text: string) => document.body.textContent.includes(text);
const hasTitle = (title: string) => document.querySelector(".k-web .k-title")?.textContent.includes(title);
/** Whether the phone's keyboard is open for a field of the web page. */
const isKeyboardOpen = () => {
  const { activeElement } = document;
  return activeElement?.closest(".k-picture") != null && (activeElement as HTMLElement).inputMode !== "none";
};
const controlKey = "\uE009";

test.skipIf(!firefoxCommandIfInstalled)("lets a new user log in to the game, type and copy in Firefox", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const address = await app.createSignInUrl();
  await app.page.close();
  const player = await Firefox.start(firefoxCommandIfInstalled!, phoneSize);
  onTestFinished(() => player.end());

  await player.openUrl(address);
  await player.tapPointOrElement({ role: "button", name: "Use the local game's key" });
  await player.waitForTruthyResult(hasText, "ZENDRA API USER LOADED");
  await player.tapPointOrElement({ role: "button", name: "Browser" });
  await player.waitForTruthyResult(hasTitle, "Login");
  const pictureRect = await player.runInPage(() =>
    document.querySelector(".k-picture")!.getBoundingClientRect().toJSON(),
  );
  const referenceBrowser = await ReferenceBrowser.create(
    await chromium.connect(inject("sharedBrowserAddress")),
    app.dataFolder,
    pictureRect,
  );
  onTestFinished(() => referenceBrowser.close());
  let lastPictureData = "";
  const expectPictureChange = async () => {
    const dataBefore = lastPictureData;
    const updatePictureData = async () => {
      lastPictureData = await player.runInPage(getPictureData);
      return lastPictureData;
    };
    await expect.poll(updatePictureData).not.toBe(dataBefore);
  };
  /** Taps a field until the keyboard opens. The host ignores a press on what has just changed. */
  const tapField = async (point: Point) => {
    const tapAndCheckKeyboard = async () => {
      await player.tapPointOrElement(point);
      await new Promise((done) => setTimeout(done, maxPressRejectionDelayMs));
      return player.runInPage(isKeyboardOpen);
    };
    await expect.poll(tapAndCheckKeyboard).toBe(true);
  };
  await expectPictureChange();
  await tapField(await referenceBrowser.getWebElementPointInApp("input[type=password]"));
  await player.pressKeys("kuvo");
  await player.tapPointOrElement(await referenceBrowser.getWebElementPointInApp("main button"));
  await player.waitForTruthyResult(hasTitle, "Home");
  await expectPictureChange();

  await referenceBrowser.logIn();
  await player.tapPointOrElement(await referenceBrowser.getWebElementPointInApp('nav a:text-is("Messages")'));
  await player.waitForTruthyResult(hasTitle, "Messages");
  await expectPictureChange();
  await tapField(await referenceBrowser.getWebElementPointInApp("textarea", "messages.php"));
  await player.pressKeys("Soup at eight");
  await player.pressKeys("ax", [controlKey]);
  await expect.poll(() => player.runInPage(() => navigator.clipboard.readText())).toBe("Soup at eight");
});
