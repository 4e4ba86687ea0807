import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import type { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import type { TradeSite } from "../../../../providers/trades/trade_sites.ts";
import { createTestApp } from "../../../../testing.ts";
import { setToastRenderer } from "../../../../utils/toasts.ts";
import { CopyAndEditReceiptButtons } from "./receipt_buttons.tsx";
import EditSavedReceiptPricesDialog from "./trade_receipt_dialog.tsx";

test("names the site whose receipt couldn't be copied", async () => {
  const app = await createTestApp();
  const renderToast = vi.fn();
  setToastRenderer(renderToast);
  onTestFinished(async () => {
    cleanup();
    setToastRenderer(undefined);
    await app.end();
  });
  app.clientDevice.copyText = async (text) => void (await text);
  const getOrCreateReceipt = () => Promise.reject(new Error("It doesn't answer in time"));
  const trade = { currentSitePrices: {}, getOrCreateReceipt } as unknown as OpenTrade;
  render(<CopyAndEditReceiptButtons trade={trade} site={{ name: "Zendra Exchange" } as TradeSite} />);
  fireEvent.click(screen.getByRole("button", { name: "Copy the receipt's message" }));
  await vi.waitFor(() => expect(renderToast).toHaveBeenCalled());
  expect(renderToast.mock.calls[0]![0].text).toBe("Nothing was copied from Zendra Exchange: It doesn't answer in time");
});

test.each([
  [" 1,250,000 ", 1_250_000],
  ["100.000", null],
  ["1e3", null],
  ["-5", null],
  ["", null],
])("changes a receipt's price only to a whole number: '%s'", async (typedPrice, newPrice) => {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const changeReceiptPrices = vi.fn(async () => undefined);
  const item = { itemId: 1, name: "Teapot", quantity: 2, price: 500 };
  const trade = { currentSitePrices: { sitePrices: { items: [item] } }, changeReceiptPrices } as unknown as OpenTrade;
  render(<EditSavedReceiptPricesDialog trade={trade} />);
  fireEvent.change(screen.getByLabelText("Teapot x2: price per item"), { target: { value: typedPrice } });
  fireEvent.click(screen.getByRole("button", { name: "Update" }));
  expect(changeReceiptPrices.mock.calls).toEqual(newPrice === null ? [] : [[new Map([[1, newPrice]])]]);
  expect(screen.queryByText("All prices must be valid non-negative integers.") !== null).toBe(newPrice === null);
});
