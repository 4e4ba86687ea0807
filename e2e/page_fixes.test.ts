import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { getTapPoint, waitUntilNextTapAccepted } from "./fingers.ts";
import { controlGame } from "./game_control.ts";
import { Player } from "./player.ts";

let player: Player;
beforeEach(async () => {
  player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress") });
  await player.getButton("Close browser").tap();
  await player.getButton("Use the local game's key").tap();
  await player.page.getByText("MaraQuill").first().waitFor();
  await player.getButton("Browser").tap();
});
afterEach(() => player.end());

const changePlayer = (changes: object) =>
  controlGame(player.app.dataFolder, "player", { player: "MaraQuill", ...changes });

test("warns about unused energy before a flight, and flies home from abroad with two taps", async () => {
  const { page } = player;
  await changePlayer({ energy: 100, nerve: 0, life: 0, drug: 9000, booster: 9000 });
  await player.openGamePath("travelagency.php");
  const warning = page.getByRole("status").filter({ hasText: "This could be a waste!" });
  await warning.getByText("Energy is too high (10% - 100%)!").waitFor();
  expect(await warning.getByRole("listitem").count()).toBe(1);
  await warning.getByRole("button", { name: "Gym" }).tap();
  await player.waitForTitle("Gym");
  await warning.waitFor({ state: "detached" });

  await changePlayer({ travel: { to: "Mexico", seconds: 0 } });
  await player.openGamePath("travelagency.php");
  // An accidental double tap only asks.
  await player.fingers.doubleTap(await getTapPoint(player.getButton("Travel home")));
  const confirmButton = player.getButton("Tap again to travel home");
  await confirmButton.waitFor();
  await waitUntilNextTapAccepted(page);
  await confirmButton.tap();
  await player.waitForTitle("Traveling");
});

test("buys the maximum amount with a shop's MAX button, and removes the button when it is switched off", async () => {
  const { page, referenceBrowser, fingers } = player;
  await changePlayer({ wallet: 1_000_000 });
  await player.openGamePath("shops.php?step=candy");
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/shops.php?step=candy`);
  const getWalletMoney = async () =>
    Number(await referenceBrowser.page.locator("#user-money").getAttribute("data-money"));
  const moneyBefore = await getWalletMoney();
  // Each item is sold out on some days.
  const card = referenceBrowser.page
    .locator(".item-desc")
    .filter({ hasText: /\d{3} in stock/ })
    .first();
  const price = Number((await card.locator(".price").innerText()).replace(/\D/g, ""));
  const getCardPoint = async (selector: string, x: number) => {
    const box = (await card.locator(selector).boundingBox())!;
    return {
      x: referenceBrowser.pictureCornerInApp.x + box.x + x,
      y: referenceBrowser.pictureCornerInApp.y + box.y + box.height / 2,
    };
  };
  // The MAX button stands right of the price. The app adds it, so the reference browser doesn't have it.
  const maxButtonPoint = await getCardPoint(".price", (await card.locator(".price").boundingBox())!.width + 16);
  const [amountFieldPoint, buyButtonPoint] = [await getCardPoint("input", 10), await getCardPoint("button", 10)];
  const getAmount = async () => {
    await fingers.tap(maxButtonPoint);
    await fingers.tap(amountFieldPoint);
    await page.waitForTimeout(300);
    return player.focusedWebFieldText;
  };
  await expect.poll(getAmount).toBe("100");
  await player.tapPointRetryingIfRejected(buyButtonPoint);
  await expect
    .poll(async () => {
      await referenceBrowser.page.reload();
      return getWalletMoney();
    })
    .toBe(moneyBefore - 100 * price);

  // Opens the shop again, as the message about the purchase has moved or covered its buttons.
  await player.openGamePath("shops.php?step=candy");
  await expect.poll(getAmount).toBe("100");
  await player.getButton("Close browser").tap();
  await player.getButton("Advanced browser settings").tap();
  await page.getByRole("switch", { name: "Enable BUY MAX in city shops" }).tap();
  await player.getButton("Browser").last().tap();
  await player.waitForTitle("Sweet Shop");
  // Types an amount, and taps where the MAX button was. The amount stays, as the button is gone.
  const typeAmount = async () => {
    await player.tapPointRetryingIfRejected(amountFieldPoint);
    await page.locator(".k-web:visible .k-picture :focus").waitFor({ state: "attached" });
    await page.keyboard.type("7");
    return getAmount();
  };
  await expect.poll(typeAmount).toContain("7");
});

test("opens a vault for a trade's money and returns to the trade with the first button", async () => {
  const { page } = player;
  await player.openGamePath("trade.php");
  await player.getButton("Vaults").tap();
  await page.getByRole("menuitem", { name: "Personal vault", exact: true }).tap();
  await player.waitForTitle("Properties");
  // Visits another page. Afterwards, the "Back" button must still lead to the trade.
  await player.openGamePath("city.php");
  await player.waitForTitle("City");
  await player.swipeTitleBar(200);
  await player.waitForTitle("Properties");
  await player.getButton("Back").tap();
  await player.waitForTitle("Trade");
  await player.getButton("Close browser").waitFor();
});
