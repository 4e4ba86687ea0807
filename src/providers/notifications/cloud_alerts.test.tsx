import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import SharePriceDialog from "../../pages/stock_market/share_price_dialog.tsx";
import StockMarketAlertsPage from "../../pages/stock_market/stock_market_alerts_page.tsx";
import { AssistMessagesSetting } from "../../pages/targets/assist_messages.tsx";
import { standIn, testApp } from "../../testing.ts";

const stock = { ...StockMarketStock.createEmpty(), acronym: "FOG", currentPrice: 100, alertGain: 120 };

test.each([
  ["assist messages", () => <AssistMessagesSetting />, "switch", "Faction assist messages"],
  ["stock alerts", () => <StockMarketAlertsPage />, "switch", "Stock Market notification"],
  ["a price alert", () => <SharePriceDialog stock={stock} />, "button", "Set"],
])(
  "asks for notification permission when the user turns on %s outside the alerts page",
  async (_, View, role, name) => {
    const app = await testApp({ withLocalGame: true });
    onTestFinished(async () => {
      cleanup();
      await app.end();
    });
    const requestPermissionOnce = vi.fn(async () => undefined);
    standIn("DeviceNotifications", { requestPermissionOnce: requestPermissionOnce });
    const done = async () => true;
    standIn("FirestoreHelper", {
      user: { factionAssistMessage: false, stockMarketNotification: false, stockMarketShares: [] },
      refreshUser: async () => undefined,
      toggleFactionAssistMessage: done,
      subscribeToStockMarketNotification: done,
      addStockMarketShare: done,
    });
    standIn("UserController", { apiKey: app.game.key, playerId: 1 });
    standIn("DrawerPageState", { currentSection: "stockMarket" });
    render(<View />);
    fireEvent.click(await screen.findByRole(role, { name: new RegExp(name) }));
    expect(requestPermissionOnce).toHaveBeenCalledOnce();
  },
);
