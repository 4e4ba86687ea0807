import { expect, onTestFinished, test, vi } from "vitest";
import { FactionCrimesModel } from "../../models/faction/faction_crimes_model.ts";
import type { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { testApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { advisoryOfCrimes, crimeOfEvents, ownCrime } from "./organized_crimes.ts";

const now = 1_700_000_000;
const crime = (ready: number, states: string[], initiated = 0) => {
  const participants = states.map((state, place) => ({ [place + 1]: { state } }));
  const crimes = { 8: { crime_name: "Heist", initiated, time_ready: now + ready, participants } };
  return FactionCrimesModel.fromJson(readJsonObject(JSON.stringify({ crimes }))).crimes!.values();
};

test.each([
  ["OC will be ready @ then", crime(60, ["Okay", "Hospital"])],
  ["OC and all participants are ready!", crime(-60, ["Okay", "Okay"])],
  ["OC is ready, but 1 participant is not!", crime(-60, ["Okay", "Jail"])],
  ["OC is ready, but 2 participants are not!", crime(-60, ["Okay", "Jail", "Traveling"])],
  [undefined, crime(-60, ["Okay"], 1)],
])("%s", (text, crimes) => {
  expect(advisoryOfCrimes(crimes, 1, now * 1000, () => "then")?.ocStatusText).toBe(text);
});

test.each([
  [["You have been selected by X to take part in a crime in 21 hours"], { due: (now + 21 * 3600) * 1000 }],
  [["X canceled the crime", "You have been selected by X to take part in a crime in 21 hours"], "over"],
  [["You and your team robbed a bank", "You have been selected ... in 21 hours"], "over"],
  [["Somebody attacked you"], null],
])("what events tell, newest first: %s", (texts, outcome) => {
  expect(crimeOfEvents(texts.map((event) => ({ event, timestamp: now })))).toEqual(outcome);
});

/** What the dashboard of a faction's member asks each minute. */
async function dashboard() {
  const app = await testApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  const page = { profile: { faction: { factionId: 3 } }, events: [] as Event[], timeText: () => "then" };
  return { page, ask: (last: Awaited<ReturnType<typeof ownCrime>> = null) => ownCrime(page as never, last ?? null) };
}
const asked = (reply: object | null) => ({ organizedCrime: reply && readJsonObject(JSON.stringify(reply)) });

test("who is in no crime when the app starts sees the one that they join later", async () => {
  const { ask } = await dashboard();
  vi.spyOn(ApiCallsV1, "getFactionCrimes").mockResolvedValue(null);
  const reply = vi.spyOn(ApiCallsV2, "getUserOC2Crime_v2").mockResolvedValue(asked(null));
  const before = await ask();
  expect(before?.organizedCrime).toBeUndefined();
  const joined = asked({ id: 5 });
  reply.mockResolvedValue(joined);
  expect((await ask(before))?.organizedCrime).toBe(joined);
});

test("an event that comes while the faction's list is asked for counts", async () => {
  const { page, ask } = await dashboard();
  const selected = { event: "You have been selected by X to take part in a crime in 21 hours", timestamp: now };
  page.events = [selected];
  vi.spyOn(ApiCallsV2, "getUserOC2Crime_v2").mockResolvedValue(
    asked({ error: "Must be migrated to organized crimes 2.0" }),
  );
  vi.spyOn(ApiCallsV1, "getFactionCrimes").mockImplementation(async () => {
    page.events = [{ event: "You and your team robbed a bank", timestamp: now + 1 }, selected];
    return null;
  });
  expect((await ask())?.advisory?.ocEventsText).toBe("");
});
