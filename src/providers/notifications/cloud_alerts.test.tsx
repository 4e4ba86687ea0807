import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import SharePriceDialog from "../../pages/stock_market/share_price_dialog.tsx";
import StockMarketAlertsPage from "../../pages/stock_market/stock_market_alerts_page.tsx";
import { AssistRequestAlertSwitch } from "../../pages/targets/assist_request_alert_switch.tsx";
import { createTestApp, registerMock } from "../../testing.ts";

const stock = { ...StockMarketStock.createEmptyRecord(), acronym: "FOG", currentPrice: 100, alertGain: 120 };

test.each([
  ["assist messages", () => <AssistRequestAlertSwitch />, "switch", "Faction assist messages"],
  ["stock alerts", () => <StockMarketAlertsPage />, "switch", "Stock Market notification"],
  ["a price alert", () => <SharePriceDialog stock={stock} />, "button", "Set"],
])(
  "asks for notification permission when the user turns on %s outside the alerts page",
  async (_, View, role, name) => {
    const app = await createTestApp({ withLocalGame: true });
    onTestFinished(async () => {
      cleanup();
      await app.end();
    });
    const requestPermissionOnce = vi.fn(async () => undefined);
    registerMock("DeviceNotifications", { requestPermissionOnce });
    const done = async () => true;
    registerMock("FirestoreHelper", {
      user: { factionAssistMessage: false, stockMarketNotification: false, stockMarketShares: [] },
      loadDocument: async () => undefined,
      toggleFactionAssistMessage: done,
      subscribeToStockMarketNotification: done,
      addStockMarketShare: done,
    });
    registerMock("UserController", { apiKey: app.game.firstPlayerApiKey, playerId: 1 });
    registerMock("DrawerPageState", { currentSection: "stockMarket" });
    render(<View />);
    fireEvent.click(await screen.findByRole(role, { name: new RegExp(name) }));
    expect(requestPermissionOnce).toHaveBeenCalledOnce();
  },
);
