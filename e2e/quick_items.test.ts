import { expect, inject, onTestFinished, test } from "vitest";
import { getTapPoint, isTappableWhenItAppears, waitUntilNextTapAccepted } from "./fingers.ts";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

test("uses an item once for each response of the game, also while its page loads, and ends the selection with the page", async () => {
  const player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress") });
  onTestFinished(() => player.end());
  const { page, referenceBrowser } = player;
  await player.getButton("Close browser").tap();
  await player.getButton("Use the local game's key").tap();
  await page.getByText("MaraQuill").first().waitFor();
  await player.getButton("Browser").tap();

  const panel = page.getByRole("region", { name: "Quick items" });
  const getItemButton = (name: string | RegExp) => panel.getByRole("button", { name, exact: true });
  /** Returns the forms that the game has received for actions such as using an item. Searches don't count. */
  const getActions = async () => {
    const { visits } = (await (await fetch(`${referenceBrowser.gameControlUrl}/log`)).json()) as {
      visits: { form: string }[];
    };
    return visits.flatMap(({ form }) => (/^step=(?!getSearch)/.test(form) ? form : []));
  };
  const addQuickItem = async (selector: string) => {
    const { y } = await player.getWebElementPointInApp(selector, "item.php");
    await player.tapPointRetryingIfRejected({ x: 350, y });
  };

  await player.followGameMenuLink("Items");
  await player.getButton("Add quick items").tap();
  await page.getByText("Choose the items you want to add from your items list").waitFor();
  await addQuickItem("#candy-items li");
  await getItemButton("5 Toffee Anchor").waitFor();
  await addQuickItem("#medical-items li");
  await getItemButton(/First Aid/).waitFor();

  // Leaves the page and comes back. Expects that the selection has ended, and that the selected items are still there.
  await player.followGameMenuLink("Home");
  await panel.waitFor({ state: "detached" });
  // The items appear where the user may have tapped the link to the page. A second tap there must not use one.
  const isItemTappable = isTappableWhenItAppears(page, "[aria-label='Quick items'] .pp-chip");
  await player.followGameMenuLink("Items");
  expect(await isItemTappable).toBe(false);
  await player.getButton("Add quick items").waitFor();
  const toffeePoint = await getTapPoint(getItemButton("5 Toffee Anchor"));
  // The game responds slowly, so that the user taps again. The next tap after the response counts.
  await controlGame(player.app.dataFolder, "fault", { on: "item.php?rfcv", seconds: 2 });
  for (const _ of [1, 2]) await player.fingers.tap(toffeePoint);
  const pendingItem = panel.locator("[aria-busy=true]");
  await pendingItem.waitFor();
  await pendingItem.waitFor({ state: "detached" });
  await player.fingers.tap(toffeePoint);
  await getItemButton("3 Toffee Anchor").waitFor();

  // The user taps the item while the old page is still displayed. The new page uses the item, but only if it also has
  // the panel.
  const loadingBar = page.locator(".k-load:visible i");
  await controlGame(player.app.dataFolder, "fault", { on: "/item.php", seconds: 2 });
  await player.getButton("Reload").tap();
  await loadingBar.waitFor();
  for (const _ of [1, 2]) await player.fingers.tap(toffeePoint);
  await getItemButton("2 Toffee Anchor").waitFor();
  await controlGame(player.app.dataFolder, "fault", { on: "/gym.php", seconds: 2 });
  await player.tapWebPageElement(`nav a:text-is("Gym")`);
  await loadingBar.waitFor();
  await player.fingers.tap(toffeePoint);
  await page.getByText("Not done: the page has changed").waitFor();

  // The user leaves the page before the game has responded.
  await player.followGameMenuLink("Items");
  await getItemButton("2 Toffee Anchor").waitFor();
  await waitUntilNextTapAccepted(page);
  await controlGame(player.app.dataFolder, "fault", { on: "item.php?rfcv", seconds: 2 });
  await player.fingers.tap(toffeePoint);
  await player.followGameMenuLink("Gym");
  const id = Number(/itemID=(\d+)/.exec((await getActions())[0]!)?.[1]);
  await expect.poll(getActions).toEqual(Array(4).fill(`step=useItem&itemID=${id}&item=${id}`));
});
