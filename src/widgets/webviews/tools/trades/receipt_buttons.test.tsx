import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import type { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import type { TradeSite } from "../../../../providers/trades/trade_sites.ts";
import { createTestApp } from "../../../../testing.ts";
import { setToastRenderer } from "../../../../utils/toasts.ts";
import { CopyAndEditReceiptButtons } from "./receipt_buttons.tsx";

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
