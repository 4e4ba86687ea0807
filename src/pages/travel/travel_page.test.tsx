import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { SectionInFrontProvider } from "../../widgets/common/use_is_page_visible.ts";
import TravelPage from "./travel_page.tsx";

const now = 1_700_000_000;
let app: TestApp;
/** The game's response to each status request. */
let gameResponse: BarsStatusCooldownsModel | ApiError;
let fetchStatusMock: { mock: { calls: unknown[] }; mockRestore(): void };

const createFlight = (destination: string, secondsLeft: number, description = "") =>
  BarsStatusCooldownsModel.fromJson(
    readJsonObject(
      JSON.stringify({
        status: { state: "Traveling", color: "blue", description },
        travel: {
          destination,
          timestamp: clock.getEpochSeconds() + secondsLeft,
          departed: now - 600,
          time_left: Math.max(0, secondsLeft),
        },
        cooldowns: {},
      }),
    ),
  );

beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(now * 1000);
  the("UserController").apiKey = "key";
  the("DrawerPageState").currentSection = "travel";
  // Disables the browser's status counter, which sends its own requests.
  await prefs.setStatusColorWidgetEnabled(false);
  fetchStatusMock = vi
    .spyOn(ApiCallsV1, "getBarsAndPlayerStatus")
    .mockImplementation(async () => gameResponse as never);
});
afterEach(async () => {
  cleanup();
  fetchStatusMock.mockRestore();
  await app.end();
  clock.reset();
});

const advanceClock = (seconds: number) =>
  act(async () => {
    clock.step(seconds * 1000);
    taskTicker.runDueTasks();
  });

test("requests the status only on the ground and near a landing, while the page is visible", async () => {
  gameResponse = createFlight("Japan", 600);
  render(
    <SectionInFrontProvider section="travel">
      <TravelPage />
    </SectionInFrontProvider>,
  );
  await screen.findByText("Arriving in Japan at:");
  const requestCountBefore = fetchStatusMock.mock.calls.length;
  await advanceClock(100);
  await advanceClock(100);
  expect(fetchStatusMock.mock.calls.length).toBe(requestCountBefore);
  expect(screen.getByRole("button", { name: "00h 06m to Japan" })).toBeTruthy();
  await advanceClock(290);
  expect(screen.getByText("Approaching Japan!")).toBeTruthy();
  expect(fetchStatusMock.mock.calls.length).toBe(requestCountBefore + 1);
  act(() => the("DrawerPageState").openSection("settings"));
  await advanceClock(100);
  await advanceClock(100);
  expect(fetchStatusMock.mock.calls.length).toBe(requestCountBefore + 1);
  gameResponse = createFlight("Japan", -80);
  await act(async () => the("DrawerPageState").openSection("travel"));
  expect(screen.getByText("Arrived in Japan!")).toBeTruthy();
  expect(fetchStatusMock.mock.calls.length).toBe(requestCountBefore + 2);
});

test("ignores four failed requests in a row, shows the fifth error, and recovers", async () => {
  gameResponse = createFlight("Zendra", -600);
  render(<TravelPage />);
  await screen.findByText("NO TRAVEL DETECTED");
  gameResponse = new ApiError({ errorId: 100 });
  for (let n = 0; n < 4; n++) await advanceClock(10);
  expect(screen.getByText("NO TRAVEL DETECTED")).toBeTruthy();
  await advanceClock(10);
  expect(screen.getByText("Error: connection timed out")).toBeTruthy();
  gameResponse = createFlight("Zendra", 600, "Returning to Zendra from Japan");
  await advanceClock(10);
  expect(screen.getByText("Arriving in Zendra at:")).toBeTruthy();
  expect(screen.getByRole("img", { name: "Japan" })).toBeTruthy();
});

test("shows an error at once if nothing is loaded yet, and clears it when the API key is removed", async () => {
  gameResponse = new ApiError({ errorId: 100 });
  render(<TravelPage />);
  await screen.findByText("ERROR CONTACTING ZENDRA");
  await act(async () => {
    the("UserController").apiKey = "";
  });
  expect(screen.getByText("Zendra API Key not found!")).toBeTruthy();
  const requestCountBefore = fetchStatusMock.mock.calls.length;
  await advanceClock(10);
  expect(fetchStatusMock.mock.calls.length).toBe(requestCountBefore);
});

test("shares its landing alerts with the dashboard", async () => {
  gameResponse = createFlight("Japan", 600);
  render(<TravelPage />);
  fireEvent.click(await screen.findByRole("button", { name: "Set notification" }));
  await screen.findByRole("button", { name: "Cancel notification" });
  const { ownReminders } = the("OwnStatusController");
  expect(ownReminders.isReminderSet("travel")).toBe(true);
  expect(await app.notifications.getScheduledNotifications()).toMatchObject([
    { id: 201, payload: "travel", at: (now + 580) * 1000 },
  ]);
  await act(() => ownReminders.toggleReminder("travel", "alarm"));
  fireEvent.click(screen.getByRole("button", { name: "Cancel alarm" }));
  await vi.waitFor(async () => expect(await app.alarms.getScheduledAlarms()).toEqual([]));
  await advanceClock(500);
  expect(screen.queryByRole("button", { name: "Cancel notification" })).toBeNull();
  expect(await app.notifications.getScheduledNotifications()).toHaveLength(1);
});

test("lets the player cancel landing alerts while the game is unavailable, even after a reload", async () => {
  gameResponse = createFlight("Japan", 600);
  render(<TravelPage />);
  await screen.findByText("Arriving in Japan at:");
  const { ownReminders } = the("OwnStatusController");
  await act(async () => {
    await ownReminders.toggleReminder("travel", "alarm");
    await ownReminders.toggleReminder("travel", "timer");
  });
  gameResponse = new ApiError({ errorId: 100 });
  for (let n = 0; n < 5; n++) await act(async () => fireEvent.click(screen.getByRole("button", { name: "Refresh" })));
  await screen.findByText("ERROR CONTACTING ZENDRA");
  screen.getByRole("button", { name: "Set notification" });
  fireEvent.click(screen.getByRole("button", { name: "Cancel alarm" }));
  await screen.findByRole("button", { name: "Set alarm" });

  act(() => the("OwnStatusController").clearPlayerData());
  expect(screen.queryByRole("button", { name: "Set alarm" })).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Cancel timer" }));
  await vi.waitFor(async () => expect(await app.alarms.getScheduledAlarms()).toEqual([]));
});
