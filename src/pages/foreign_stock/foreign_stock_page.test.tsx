/*
 * Renders the foreign stock page in a test app and checks how it copes with failing sources, a
 * missing configuration and another page on top of it. Each test replaces the item catalogue, the
 * player's status and the cloud's values, opens the travel section and only then renders the page.
 * Waiting times are skipped by stepping the clock, and messages are collected in a list for
 * comparison.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import type { ReportedStock } from "../../models/travel/foreign_stock_in.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { SectionInFrontProvider } from "../../widgets/common/use_is_page_visible.ts";
import ForeignStockPage from "./foreign_stock_page.tsx";

test("reloads by itself until a source answers, and keeps the stocks when a later refresh fails", async () => {
  const app = await createTestApp();
  const toastTitles = recordToasts(({ title = "" }) => title.trim());
  // Unmounts the page before the clock is reset and the app ends, so that it doesn't react to
  // either.
  onTestFinished(async () => {
    cleanup();
    clock.reset();
    await app.end();
  });
  registerMock("ItemCatalogue", { getItems: async () => new Map() });
  registerMock("OwnStatusController", { statusModel: null, fetchStatus: async () => ({}) });
  // The mocked request reads this variable at each call, so a new value takes effect with the next
  // load. Empty stocks count as a source that didn't answer.
  let reportedStocks = {};
  let requestCount = 0;
  app.cloud.readRealtimeValue = async () => null;
  app.http.request = async () => {
    requestCount++;
    const body = new TextEncoder().encode(JSON.stringify({ stocks: reportedStocks, timestamp: 1 }));
    return { status: 200, reason: "", headers: {}, setCookieHeaders: [], body };
  };
  act(() => the("DrawerPageState").openSection("travel"));
  render(<ForeignStockPage />);
  await screen.findByRole("button", { name: "Try again" });
  // Steps past the 30 seconds between retries and runs the tasks that are due then. It waits for
  // the count to grow rather than to reach a fixed number, so the number of requests per load
  // doesn't matter.
  const waitForNextRequest = async () => {
    const previousCount = requestCount;
    clock.step(31_000);
    await act(async () => taskTicker.runDueTasks());
    await vi.waitFor(() => expect(requestCount).toBeGreaterThan(previousCount));
  };
  await waitForNextRequest();
  await screen.findByRole("button", { name: "Try again" });
  const teaStocks = { jap: { update: 1, stocks: [{ id: 5, name: "Tea", quantity: 3, cost: 70 }] } };
  reportedStocks = teaStocks;
  await waitForNextRequest();
  await screen.findByText(/^Last server update/);
  // Two loads have failed by now, but the player has been told once: automatic retries don't
  // repeat the message.
  expect(toastTitles).toEqual(["ALL SOURCES UNAVAILABLE"]);

  // The failed refresh must add a notice and leave the tea card in place. The retry after it
  // succeeds, which removes the notice again.
  reportedStocks = {};
  fireEvent.click(screen.getByRole("button", { name: "Refresh" }));
  const staleNotice = await screen.findByText(/^The stocks may be older/);
  screen.getByRole("article", { name: "Tea, Japan" });
  reportedStocks = teaStocks;
  await waitForNextRequest();
  await vi.waitFor(() => expect(staleNotice.isConnected).toBe(false));

  // Sets one filter of each sort, so that the summary bar and the dialog have something to show
  // for countries, kinds and single stocks.
  const stockChoices = the("ForeignStockChoices");
  act(() => {
    stockChoices.setCountryShown("MEXICO", false);
    stockChoices.setKindShown("Drugs", false);
    stockChoices.hideStock({ id: 5, name: "Tea", countryCode: "jap" } as ReportedStock);
  });
  // Checks that "Show all" belongs to the kinds of items, because it doesn't bring back hidden countries.
  expect(screen.getByRole("button", { name: "Show all" }).parentElement?.textContent).toMatch(/^Items: /);
  fireEvent.click(screen.getByRole("button", { name: "Hidden stocks" }));
  expect(screen.getByRole("dialog").textContent).toContain("TeaJPN");
});

test("explains a missing configuration instead of asking the player to try again later", async () => {
  const app = await createTestApp();
  const toastTitles = recordToasts(({ text }) => text);
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  registerMock("ItemCatalogue", { getItems: async () => new Map() });
  registerMock("OwnStatusController", { statusModel: null, fetchStatus: async () => ({}) });
  app.cloud.readRealtimeValue = async () => null;
  // With no addresses at all, a retry can't help, so the page names the configuration and shows no
  // message about unavailable sources.
  app.config.serviceUrls = {};
  act(() => the("DrawerPageState").openSection("travel"));
  render(<ForeignStockPage />);
  await screen.findByText(/No source for foreign stocks is configured/);
  expect(toastTitles).toEqual([]);
});

test("closes its messages when another page covers it, shows none behind it, and reloads on return", async () => {
  const app = await createTestApp();
  // The second callback takes a closed message out of the list, which therefore holds just the
  // messages that are open now.
  const openToasts: string[] = recordToasts(
    ({ title = "" }) => title.trim(),
    (title) => openToasts.splice(openToasts.indexOf(title), 1),
  );
  onTestFinished(async () => {
    cleanup();
    clock.reset();
    await app.end();
  });
  registerMock("ItemCatalogue", { getItems: async () => new Map() });
  registerMock("OwnStatusController", { statusModel: null, fetchStatus: async () => ({}) });
  const storedStock = { country: "Mexico", name: "Tea", quantity: 3, id: 5, cost: 70, lastUpdated: 1 };
  const readCloudCopy = vi.fn(async () => ({ storedStock }));
  app.cloud.readRealtimeValue = readCloudCopy as never;
  // The failing request makes the page fall back on the cloud's copy, so the calls of
  // readCloudCopy count the loads.
  app.http.request = () => Promise.reject(new Error("away"));
  act(() => the("DrawerPageState").openSection("travel"));
  render(
    <SectionInFrontProvider section="travel">
      <ForeignStockPage />
    </SectionInFrontProvider>,
  );
  await screen.findByText("CACHED DATA");
  expect(openToasts).toEqual(["SHOWING CACHED DATA"]);

  // The void operator keeps the result of openPage from act, which would treat a returned promise
  // as asynchronous work to be awaited.
  act(() => void the("Navigation").openPage("UserScriptsPage", {}));
  expect(openToasts).toEqual([]);
  // A load behind another page still runs but must stay silent. The button reads "Refreshing"
  // during a load, so finding "Refresh" again shows that the load is over and a message would have
  // appeared by now.
  fireEvent.click(screen.getByRole("button", { name: "Refresh" }));
  await vi.waitFor(() => expect(readCloudCopy).toHaveBeenCalledTimes(2));
  await screen.findByRole("button", { name: "Refresh" });
  expect(openToasts).toEqual([]);

  // After an hour the stocks count as stale, so returning to the page causes the third read.
  clock.step(3_600_000);
  act(() => the("Navigation").closePage());
  await vi.waitFor(() => expect(readCloudCopy).toHaveBeenCalledTimes(3));
});
