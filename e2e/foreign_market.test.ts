import { expect, inject, onTestFinished, test } from "vitest";
import { controlGame, getGameRequests } from "./game_control.ts";
import { Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("uploads stocks that the user sees abroad once, shows them, keeps them while the sources fail, and opens the travel agency from a flag", async () => {
  const settings = { kuvo_dedicatedTravelCard: true, kuvo_stockAutoFilterOnTravel: false, kuvo_stockSort: "country" };
  const player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(() => player.end());
  const { app, page, fingers } = player;
  const getButton = (name: string) => player.getButton(name);
  page.setDefaultTimeout(maxWaitMs);
  const callGameControl = (call: string, body: object) => controlGame(app.dataFolder, call, body);
  const setFault = (on: string, times: number) => callGameControl("fault", { on, times, answer: "502" });
  const waitForText = (text: string) => page.getByText(text).first().waitFor();
  const pullDown = () => fingers.swipe({ x: 200, y: 200 }, { x: 200, y: 500 });
  const meerkatCard = page.getByRole("article", { name: "Plush Meerkat, South Africa" });

  // Visits a country whose stocks no other player has reported for a long time. The home page, too, shows its shop.
  await callGameControl("player", { player: "MaraQuill", travel: { to: "South Africa", seconds: 0 } });
  await player.openGamePath("index.php");
  await player.waitForTitle("South Africa");
  await getButton("Travel home").waitFor();
  const countUploads = async () => {
    const requests = await getGameRequests(app.dataFolder);
    return requests.filter(({ method, path }) => method === "POST" && path === "/prometheus/api/travel").length;
  };
  await expect.poll(countUploads).toBe(1);
  // Continues with the open web page, whose quantities are getting old.
  await page.reload();
  await getButton("Browser").tap();
  await getButton("Travel home").waitFor();
  await callGameControl("player", { player: "MaraQuill", travel: { to: "Zendra", seconds: 0 } });
  await getButton("Close browser").tap();
  await getButton("Use the local game's key").tap();
  // Presses a key instead of tapping: "Profile" lies where the last tap was, and another one there would count as a
  // double tap.
  await getButton("Profile").press("Enter");
  await getButton("Open Foreign Stocks page").tap();
  await getButton("Filter").tap();
  for (const name of ["ALL", "South Africa AFR", "Drugs"]) await getButton(name).tap();
  await getButton("Close").tap();
  await meerkatCard.getByText("now").waitFor();
  expect(await countUploads()).toBe(1);
  expect(await page.getByRole("article").count()).toBe(4);

  await setFault("services/ovik", 2);
  await pullDown();
  await waitForText("OVIK API temporarily unavailable, using PROMETHEUS API");
  await waitForText("PROVIDER Prometheus");
  await setFault("services/prometheus", 1);
  await pullDown();
  await waitForText("CACHED DATA");
  await setFault("services/", 2);
  await setFault("cloud/stocks", 1);
  await pullDown();
  await waitForText("The stocks may be older");
  expect(await page.getByRole("article").count()).toBe(4);
  await pullDown();
  await waitForText("PROVIDER OVIK");

  await getButton("Details of Plush Meerkat, South Africa").tap();
  await meerkatCard.getByText("Average restock time").waitFor();
  await meerkatCard.getByRole("switch", { name: "Restock alert (auto)" }).tap();
  await waitForText("Your restocks notifications are OFF");
  // Expects that the message moves above the list's filters when they open.
  const [toastStack, filterSheet] = [
    page.locator(".k-toasts:not(.k-at-top)"),
    page.locator(".MuiDrawer-paper[data-layout-part]"),
  ];
  const getMessageBottom = async () => (await toastStack.boundingBox())!.y + (await toastStack.boundingBox())!.height;
  await getButton("Filter").tap();
  // Waits until the filters have moved up completely.
  await getButton("Drugs").tap({ trial: true });
  await expect.poll(async () => (await getMessageBottom()) < (await filterSheet.boundingBox())!.y + 1).toBe(true);
  await page.reload();
  await getButton("Open Foreign Stocks page").tap();
  await getButton("Details of Plush Meerkat, South Africa").tap();
  await expect.poll(() => meerkatCard.getByRole("switch").isChecked()).toBe(true);
  await meerkatCard.getByRole("button", { name: "Travel agency: South Africa" }).tap();
  await player.waitForTitle("Travel Agency");
});
