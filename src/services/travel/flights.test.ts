import { expect, test } from "vitest";
import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import type { TravelTicket } from "../../models/travel/travel_ticket.ts";
import { getEarliestArrivalAndReturn } from "./earliest_return.ts";
import { getFlightProgress, getFlightStage } from "./flights.ts";
import { TravelTimes } from "./travel_times.ts";

const nowSeconds = 1_700_000_000;
const createFlight = (destination: string, seconds: number) => ({
  destination,
  timestamp: nowSeconds + seconds,
  departed: nowSeconds - 600,
});

test.each<[string, CountryName, ReturnType<typeof createFlight>, TravelTicket, number[]]>([
  ["from home", "MEXICO", createFlight("Zendra", -9000), "private", [18, 36]],
  ["on the flight home", "MEXICO", createFlight("Zendra", 600), "private", [28, 46]],
  ["on the way to another country", "JAPAN", createFlight("Mexico", 600), "standard", [261, 486]],
  ["in another country", "JAPAN", createFlight("Mexico", -600), "standard", [251, 476]],
  ["on the way there", "UNITED_KINGDOM", createFlight("United Kingdom", 600), "wlt", [10, 90]],
  ["already there", "JAPAN", createFlight("Japan", -600), "business", [-10, 68]],
])("finds the earliest trip %s", (_, country, flight, ticket, minutes) => {
  const { arrivalAt: arrival, backHomeAt: back } = getEarliestArrivalAndReturn(
    country,
    flight,
    ticket,
    nowSeconds * 1000,
  );
  expect([arrival, back].map((time) => (time / 1000 - nowSeconds) / 60)).toEqual(minutes);
});

test("finds a country by its name before its code, and knows both names of the United Kingdom", () => {
  const minutes = (countryName: string) =>
    TravelTimes.travelTimeMinutesOneWay("standard", { countryCode: "MEXICO", countryName });
  expect(["South Africa", "UK", "United Kingdom", "Zendra", "Atlantis", ""].map(minutes)).toEqual([
    297, 159, 159, 0, 0, 26,
  ]);
  expect(["UK", "United Kingdom", "Zendra", "Atlantis", null].map(CountryHelper.getCodeFromName)).toEqual([
    "uni",
    "uni",
    null,
    null,
    null,
  ]);
});

test("calculates the finished part of a flight between 0 and 1", () => {
  const flight = createFlight("Japan", 1200);
  const progressValues = [-1000, 0, 1200, 1300].map((second) =>
    getFlightProgress(flight, (nowSeconds + second) * 1000),
  );
  expect(progressValues).toEqual([0, expect.closeTo(1 / 3), 1, 1]);
  expect(getFlightProgress({ ...flight, departed: flight.timestamp }, nowSeconds * 1000)).toBe(0);
});

test.each([
  ["Japan", [121, "flying"], [119, "approaching"], [15, "approaching"], [14, "arrived"], [-9000, "arrived"]],
  ["Zendra", [121, "flying"], [119, "approaching"], [1, "approaching"], [0, "home"], [-9000, "home"]],
] as [string, ...[number, string][]][])(
  "returns the stage of a trip to %s by the seconds until the landing",
  (destination, ...stages) => {
    expect(stages.map(([left]) => [left, getFlightStage(createFlight(destination, left), nowSeconds * 1000)])).toEqual(
      stages,
    );
  },
);
