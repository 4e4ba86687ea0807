import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("keeps a pinned item, opens a card in its place with the market's offers, and opens the market from there", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_defaultSection: "items" };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  page.setDefaultTimeout(maxWaitMs);
  const tapButton = (name: string) => page.getByRole("button", { name, exact: true }).tap();
  const getCard = (name: string) => page.getByRole("article", { name, exact: true });
  const getCardTop = async (name: string) => Math.round((await getCard(name).boundingBox())?.y ?? Number.NaN);
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await page.reload();

  // Waits until the card accepts taps, which it doesn't right after it has appeared.
  await getCard("Ball of String").tap({ trial: true });
  const { x, y } = (await getCard("Ball of String").boundingBox())!;
  await (await Fingers.create(page)).swipe({ x: x + 320, y: y + 30 }, { x: x + 60, y: y + 30 });
  const pinButton = page.locator(".k-swipe", { has: getCard("Ball of String") }).getByText("Pin");
  await expect.poll(async () => (await pinButton.boundingBox())?.x, { timeout: maxWaitMs }).toBeLessThan(400);
  await pinButton.tap();
  await page.getByText("PINNED ITEMS").waitFor();
  await page.reload();
  await page.getByText("PINNED ITEMS").waitFor();
  await expect.poll(() => page.getByRole("article").first().getAttribute("aria-label")).toBe("Ball of String");

  const getVisibleCards = () =>
    page
      .getByRole("article")
      .evaluateAll((cards) =>
        cards.filter((one) => one.getBoundingClientRect().top > 200).map((one) => one.getAttribute("aria-label")!),
      );
  // Scrolls again if the list wasn't complete yet.
  const scrollDownAndCheckCards = async () => {
    await page.locator("main").evaluate((list) => list.scrollTo({ top: 3000 }));
    const cardNames = await getVisibleCards();
    return cardNames.length > 2 && !cardNames.includes("Bag of Rivets");
  };
  await expect.poll(scrollDownAndCheckCards).toBe(true);
  // Waits until the visible cards accept taps, which they don't right after they have appeared.
  await getCard((await getVisibleCards())[1]!).tap({ trial: true });
  const [cardAbove, openedCard, cardBelow] = (await getVisibleCards()) as [string, string, string];
  const topsBefore = [await getCardTop(cardAbove), await getCardTop(openedCard), await getCardTop(cardBelow)];
  await tapButton(`Details of ${openedCard}`);
  await getCard(openedCard).getByText("Market").waitFor();
  await expect.poll(() => getCardTop(cardBelow)).toBeGreaterThan(topsBefore[2]! + 50);
  expect([await getCardTop(cardAbove), await getCardTop(openedCard)]).toEqual(topsBefore.slice(0, 2));

  await tapButton(`Item market: ${openedCard}`);
  await page.locator(".k-web:visible .k-title").waitFor();
});
