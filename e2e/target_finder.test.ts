import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { finishedTourIds } from "./player.ts";

test("registers for the battle-score service, finds targets and attacks the third one", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_chainingCurrentPage: 4 };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  const getButton = (name: string) => page.getByRole("button", { name, exact: true });
  const cards = page.locator("article:visible");
  await getButton("Use the local game's key").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await getButton("Menu").tap();
  await page.getByRole("link", { name: "Chaining" }).tap();
  await getButton("Review & Enable").tap();
  await getButton("Accept & Enable FFScouter").tap();
  await getButton("Find Targets").tap();
  await getButton("Register Key").tap();
  await page.getByLabel("I have read and agree").tap();
  await getButton("Register Key with FFScouter").tap();
  await page.getByText("Key registered successfully").waitFor();
  await getButton("Back").tap();

  await page.getByLabel("Max results").fill("5");
  await getButton("Find Targets").tap();
  await cards.nth(4).waitFor();
  const names = await cards.evaluateAll((all) => all.map((card) => card.getAttribute("aria-label")!));
  expect(names).toHaveLength(5);
  await getButton("Refresh all statuses").tap();
  await page.getByText("Updated 5 targets").waitFor();

  // Taps an empty part of the card, beside its buttons.
  const { width, height } = (await cards.nth(2).boundingBox())!;
  await cards.nth(2).tap({ position: { x: width / 2, y: height - 8 } });
  await page.locator(".k-web:visible .k-title").getByText(names[2]!).waitFor();
  await page.getByText(/BS: .+ \| FF: \d\.\d\d/).waitFor();
});
