import { buffer } from "node:stream/consumers";
import { expect, inject, onTestFinished, test } from "vitest";
import { Player } from "./player.ts";

test("adds a held link as a shortcut, saves a held image and a file, and keeps the position of the floating button", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_webviewFabEnabled: true, kuvo_webviewFabPositionXY: "[300,600]", kuvo_downloadActionShare: false },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  const getMenuItem = (name: string) => page.getByRole("menuitem", { name, exact: true });
  const saveFile = async (startDownload: () => Promise<unknown>) => {
    const [download] = await Promise.all([page.waitForEvent("download"), startDownload()]);
    return { name: download.suggestedFilename(), content: await buffer(await download.createReadStream()) };
  };

  await player.followGameMenuLink("City");
  await player.fingers.longPress(await player.getWebElementPointInApp("a[href='newspaper.php']", "city.php"));
  await getMenuItem("Add as shortcut").click();
  await page.getByRole("textbox", { name: "Name" }).fill("Gazette");
  await player.getButton("Add").click();
  await player.getButton("Quick menu").dblclick();
  await player.getButton("Shortcut to Gazette").click();
  await player.waitForTitle("Newspaper");
  const newspaperFile = await saveFile(() => player.tapWebPageElement("a[download]", "newspaper.php"));
  expect(newspaperFile.name).toBe("newspaper.txt");
  expect(newspaperFile.content.toString()).toContain("HARBOUR GAZETTE");

  await player.followGameMenuLink("City");
  await player.tapWebPageElement("a[href='museum.php']", "city.php");
  await player.waitForTitle("Museum");
  await player.fingers.longPress(await player.getWebElementPointInApp("img[alt='Exhibit 1']", "museum.php"));
  const imageFile = await saveFile(() => getMenuItem("Download image").click());
  expect(imageFile.name).toBe("1.png");
  expect(imageFile.content.subarray(1, 4).toString()).toBe("PNG");
  await player.tapWebPageElement("a[href='files/poster.png']", "museum.php");
  await player.waitForTitle("poster.png");
  expect(await page.getByRole("tab").count()).toBe(1);

  const getButtonPosition = async () => {
    const { x = 0, y = 0 } = (await player.getButton("Browser actions").boundingBox()) ?? {};
    return { x: Math.round(x), y: Math.round(y) };
  };
  expect(await getButtonPosition()).toEqual({ x: 300, y: 600 });
  await player.fingers.swipe({ x: 320, y: 620 }, { x: 120, y: 720 });
  await expect.poll(getButtonPosition).toEqual({ x: 100, y: 700 });
  await page.reload();
  await player.getButton("Browser").click();
  await player.waitForTitle("poster.png");
  expect(await getButtonPosition()).toEqual({ x: 100, y: 700 });
  await player.getButton("Browser actions").click();
  await player.getButton("Home").click();
  await player.waitForTitle("Home");
});
