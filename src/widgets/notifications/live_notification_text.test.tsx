import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { LiveNotificationText } from "./live_notification_text.tsx";

const nowSeconds = 1_700_000_000;
let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(nowSeconds * 1000);
});
afterEach(async () => {
  cleanup();
  await app.end();
  clock.reset();
});

test("computes a flight's earliest return from its own duration, not from the ticket type in the settings", () => {
  the("SettingsProvider").changeTravelTicket("standard");
  const flightTimes = { timestamp: nowSeconds + 4500, departed: nowSeconds - 900 };
  const renderFlight = (destination: string) =>
    render(
      <LiveNotificationText
        body=""
        flightOrRace={{ to: flightTimes.timestamp * 1000, flight: { ...flightTimes, destination, abroad: "Japan" } }}
      />,
    );
  renderFlight("Japan");
  screen.getByText(`(earliest return ~${createFormatterForGivenTime((nowSeconds + 9900) * 1000).formatHour})`);
  cleanup();
  renderFlight("Zendra");
  expect(screen.queryByText(/earliest return/)).toBeNull();
});
