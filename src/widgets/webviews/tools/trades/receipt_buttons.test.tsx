import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import type { TradeSite } from "../../../../providers/trades/trade_sites.ts";
import { createTestApp } from "../../../../testing.ts";
import { recordToasts } from "../../../../utils/testing.ts";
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

test("keeps a half-typed price while the other player changes the trade, and sends it only to the new receipt", async () => {
  const app = await createTestApp();
  const toasts = recordToasts(({ text }) => text);
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const createPrices = (...ids: number[]) => ({
    sitePrices: { items: ids.map((itemId) => ({ itemId, name: `Item ${itemId}`, quantity: 2, price: 500 })) },
  });
  const changeReceiptPrices = vi.fn().mockResolvedValueOnce(false);
  const trade = observable(
    { tradeSite: { name: "W3B" }, currentSitePrices: createPrices(1, 2), sitePriceError: "", changeReceiptPrices },
    {},
    { deep: false },
  );
  const updateTrade = (changes: object) => act(() => runInAction(() => Object.assign(trade, changes)));
  render(<EditSavedReceiptPricesDialog trade={trade as unknown as OpenTrade} />);
  const field = screen.getByLabelText<HTMLInputElement>("Item 2 x2: price per item");
  const updateButton = screen.getByRole<HTMLButtonElement>("button", { name: "Update" });
  field.focus();
  fireEvent.change(field, { target: { value: "850" } });
  updateTrade({ currentSitePrices: null });
  expect([document.activeElement, updateButton.disabled]).toEqual([field, true]);
  fireEvent.change(field, { target: { value: "8500000" } });
  updateTrade({ sitePriceError: "503 Busy" });
  expect(screen.getByText("There is no receipt: 503 Busy")).toBeTruthy();
  const { tradeSite } = trade;
  updateTrade({ tradeSite: null });
  expect(screen.getByText("There is no receipt: The trade is no longer open.")).toBeTruthy();
  // The first item has left the trade, and another one comes before the second.
  updateTrade({ tradeSite, currentSitePrices: createPrices(3, 2), sitePriceError: "" });
  expect([document.activeElement, field.value]).toEqual([field, "8,500,000"]);
  fireEvent.change(screen.getByLabelText("Item 1: no longer in the trade"), { target: { value: "7" } });
  fireEvent.click(updateButton);
  expect(changeReceiptPrices.mock.calls).toEqual([[new Map([[2, 8_500_000]])]]);
  await vi.waitFor(() => expect(toasts).toEqual(["The trade has changed. Its new W3B receipt will have your prices."]));
});
