/*
 * Checks what is known of a faction member's organized crime, from three sources: the faction's
 * crime list, the texts of events, and the reply of the newer crime system. The first tests call
 * the pure functions with made-up data. The later ones run the whole query against a dashboard
 * with mocked requests, including a change of system and a race between two requests.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { FactionCrimesModel } from "../../models/faction/faction_crimes_model.ts";
import type { Event, OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { createTestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { createCrimeStatusFromFaction, estimateCrimeTimeFromEvents, fetchUserCrime } from "./organized_crimes.ts";
import { ProfilePageState } from "./profile_page_state.ts";

/**
 * In seconds, like the game's timestamps; it is multiplied by 1000 where the code under test
 * expects milliseconds.
 */
const now = 1_700_000_000;
/**
 * Builds a list with a single crime, whose participants have the IDs 1, 2 and so on. A negative
 * `secondsUntilReady` puts the ready time in the past. The data pass through the model's own
 * parser, so the tests cover its field names too.
 */
const createCrimeList = (secondsUntilReady: number, memberStates: string[], initiated = 0) => {
  const participants = memberStates.map((state, memberIndex) => ({ [memberIndex + 1]: { state } }));
  const crimes = { 8: { crime_name: "Heist", initiated, time_ready: now + secondsUntilReady, participants } };
  return FactionCrimesModel.fromJson(readJsonObject(JSON.stringify({ crimes }))).crimes!.values();
};

// Participants matter only once the time has come: in the first case one is in hospital, yet only
// the time is told. After that, each state other than "Okay" counts as not ready. A crime already
// initiated yields no status.
test.each([
  ["OC will be ready @ then", createCrimeList(60, ["Okay", "Hospital"])],
  ["OC and all participants are ready!", createCrimeList(-60, ["Okay", "Okay"])],
  ["OC is ready, but 1 participant is not!", createCrimeList(-60, ["Okay", "Jail"])],
  ["OC is ready, but 2 participants are not!", createCrimeList(-60, ["Okay", "Jail", "Traveling"])],
  [undefined, createCrimeList(-60, ["Okay"], 1)],
])("describes the faction's crime: %s", (text, crimes) => {
  expect(createCrimeStatusFromFaction(crimes, 1, now * 1000, () => "then")?.ocStatusText).toBe(text);
});

// The span counts from the event's own timestamp: 21 hours are 75,600 seconds, added to `now` and
// converted to milliseconds. A cancellation or a robbery ahead of the selection means that the
// crime is over, and unrelated events yield null.
test.each([
  [["You have been selected by X to take part in a crime in 21 hours"], { dueAt: (now + 21 * 3600) * 1000 }],
  [["X canceled the crime", "You have been selected by X to take part in a crime in 21 hours"], "over"],
  [["You and your team robbed a bank", "You have been selected ... in 21 hours"], "over"],
  [["Somebody attacked you"], null],
])("finds the latest crime in events, newest first: %s", (texts, expectedEstimate) => {
  expect(estimateCrimeTimeFromEvents(texts.map((event) => ({ event, timestamp: now })))).toEqual(expectedEstimate);
});

/**
 * Mocks the dashboard's state for a faction member. `fetchCrime` repeats the request that the dashboard sends each
 * minute.
 */
async function mockDashboard() {
  const app = await createTestApp();
  // Registers the cleanup from within the helper, so that only the tests that create an app have
  // to end one.
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  const page = Object.assign(new ProfilePageState(), { profile: { faction: { factionId: 3 } } as OwnProfileExtended });
  page.isPageMounted = true;
  return {
    page,
    // The query can yield undefined, but takes null for "no last result", hence the conversion.
    fetchCrime: (last: Awaited<ReturnType<typeof fetchUserCrime>> = null) => fetchUserCrime(page, last ?? null),
  };
}
const createCrimeResponse = (reply: object | null) => ({
  organizedCrime: reply && readJsonObject(JSON.stringify(reply)),
});

/**
 * The error with which the newer system answers for a faction that still uses the older one.
 */
const olderSystemReply = { error: "Must be migrated to organized crimes 2.0" };

test.each([
  ["a crime that the player joins", null],
  ["the crime of a faction that changes to the newer system", olderSystemReply],
])("shows %s after the app's start", async (_, replyBefore) => {
  const { fetchCrime } = await mockDashboard();
  // The older system contributes no crime, so what is shown can come only from the newer one.
  vi.spyOn(ApiCallsV1, "getFactionCrimes").mockResolvedValue(null);
  const getOrganizedCrime = vi
    .spyOn(ApiCallsV2, "getUserOC2Crime_v2")
    .mockResolvedValue(createCrimeResponse(replyBefore));
  const resultBefore = await fetchCrime();
  expect(resultBefore?.newSystemCrimeResponse).toBeUndefined();
  const joinedCrimeReply = createCrimeResponse({ id: 5 });
  getOrganizedCrime.mockResolvedValue(joinedCrimeReply);
  // The first result is passed in as the last one, as on the dashboard. It must not keep the query
  // from asking the newer system again, and `toBe` demands the very response of the second
  // request.
  expect((await fetchCrime(resultBefore))?.newSystemCrimeResponse).toBe(joinedCrimeReply);
});

test("estimates the crime's time only after the running request for events, even if the crimes arrive first", async () => {
  const { page, fetchCrime } = await mockDashboard();
  // Taken alone, this event would announce a crime in 21 hours. The pending response holds a newer
  // event that ends it.
  page.events.value = [{ event: "You have been selected by X to take part in a crime in 21 hours", timestamp: now }];
  const eventsResponse = Promise.withResolvers<Event[]>();
  vi.spyOn(ApiCallsV1, "getEvents").mockReturnValue(eventsResponse.promise);
  // Not awaited, because the response arrives only after `fetchCrime` below has requested the
  // faction's crimes; waiting here would never end.
  void page.refreshEvents();
  vi.spyOn(ApiCallsV2, "getUserOC2Crime_v2").mockResolvedValue(createCrimeResponse(olderSystemReply));
  vi.spyOn(ApiCallsV1, "getFactionCrimes").mockImplementation(async () => {
    // The timer lets the crimes arrive first and the events after them. An estimate made without
    // waiting would still see only the selection.
    setTimeout(() => eventsResponse.resolve([{ event: "You and your team robbed a bank", timestamp: now + 1 }]));
    return null;
  });
  expect((await fetchCrime())?.oldSystemStatus?.ocEventsText).toBe("");
});
