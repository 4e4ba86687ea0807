import { expect, inject, onTestFinished, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("shows stocks that the user saw abroad, keeps them while the sources fail, and opens the travel agency from a flag", async () => {
  const settings = { kuvo_dedicatedTravelCard: true, kuvo_stockAutoFilterOnTravel: false, kuvo_stockSort: "country" };
  const player = await Player.start({ browser: inject("browser"), settings });
  onTestFinished(() => player.end());
  const { app, page, fingers } = player;
  const button = (name: string) => player.button(name);
  page.setDefaultTimeout(maxWaitMs);
  const callGameControl = (call: string, sent: object) => controlGame(app.folder, call, sent);
  const setFault = (on: string, times: number) => callGameControl("fault", { on, times, answer: "502" });
  const waitForText = (text: string) => page.getByText(text).first().waitFor();
  const pullDown = () => fingers.swipe({ x: 200, y: 200 }, { x: 200, y: 500 });
  const meerkat = page.getByRole("article", { name: "Plush Meerkat, South Africa" });

  // No other player has reported the stocks of this country for a long time.
  await callGameControl("player", { player: "MaraQuill", travel: { to: "South Africa", seconds: 0 } });
  await player.openPath("page.php?sid=travel");
  await player.waitForTitle("South Africa");
  await button("Travel home").waitFor();
  await callGameControl("player", { player: "MaraQuill", travel: { to: "Zendra", seconds: 0 } });
  await button("Close browser").tap();
  await button("Use the local game's key").tap();
  // Uses the keyboard. The button lies where the key was loaded, and a second tap there would count as a double tap.
  await button("Profile").press("Enter");
  await button("Open Foreign Stocks page").tap();
  await button("Filter").tap();
  for (const name of ["ALL", "South Africa AFR", "Drugs"]) await button(name).tap();
  await button("Close").tap();
  await meerkat.getByText("now").waitFor();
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

  await button("Details of Plush Meerkat, South Africa").tap();
  await meerkat.getByText("Average restock time").waitFor();
  await meerkat.getByRole("switch", { name: "Restock alert (auto)" }).tap();
  await waitForText("Your restocks notifications are OFF");
  // The message covers the list, but not its filters.
  const [message, filters] = [
    page.locator(".k-toasts:not(.k-at-top)"),
    page.locator(".MuiDrawer-paper[data-layout-part]"),
  ];
  const getMessageBottom = async () => (await message.boundingBox())!.y + (await message.boundingBox())!.height;
  await button("Filter").tap();
  // Waits until the filters stand still, as the message doesn't reach them yet on their way up.
  await button("Drugs").tap({ trial: true });
  await expect.poll(async () => (await getMessageBottom()) < (await filters.boundingBox())!.y + 1).toBe(true);
  await page.reload();
  await button("Open Foreign Stocks page").tap();
  await button("Details of Plush Meerkat, South Africa").tap();
  await expect.poll(() => meerkat.getByRole("switch").isChecked()).toBe(true);
  await meerkat.getByRole("button", { name: "Travel agency: South Africa" }).tap();
  await player.waitForTitle("Travel Agency");
});
