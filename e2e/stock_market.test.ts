import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("marks an alert on the wrong side of a share's price while it is typed, and keeps a set alert after a reload", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_defaultSection: "stockMarket" };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page } = app;
  const tapButton = (name: string) => page.getByRole("button", { name, exact: true }).tap();
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await page.reload();
  await tapButton("Details of Foghorn Insurance");
  await tapButton("Edit the alerts of Foghorn Insurance");

  const priceField = page.getByRole("textbox", { name: "Gain alert price in dollars" });
  const getPriceColor = () => priceField.evaluate((field) => getComputedStyle(field).color);
  await priceField.fill("9000");
  const normalColor = await getPriceColor();
  await priceField.fill("1");
  await expect.poll(getPriceColor, { timeout: maxWaitMs }).not.toBe(normalColor);
  await priceField.fill("9000");
  await priceField.press("Enter");
  // Presses Enter once more, which must not open the dialog again.
  await page.keyboard.press("Enter");
  await page.getByText("Saved FOG!").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
  await page.reload();
  await tapButton("Details of Foghorn Insurance");
  await page.getByRole("article", { name: "Foghorn Insurance" }).getByText("$9000").waitFor();

  // Expects a button for the browser also on the stock market page that opens from the alerts.
  await tapButton("Menu");
  await page.getByRole("link", { name: "Alerts" }).tap();
  await tapButton("Stock market gain/loss");
  const stockPageBar = page.locator(".k-bar", { has: page.getByRole("button", { name: "Stock market in the game" }) });
  await stockPageBar.getByRole("button", { name: "Browser" }).waitFor();
});
