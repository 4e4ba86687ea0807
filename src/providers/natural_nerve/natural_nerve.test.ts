import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerFeatures } from "../../config/features.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { coreFeature } from "../register.ts";
import { UserController } from "../user_controller.ts";
import { fetchFactionMembersNaturalNerve } from "./natural_nerve.ts";

const apiKey = "SecretKey1234567";
const minuteMs = 60_000;
let platform: TestPlatform;
let user: UserController;
let siteResponse: unknown;
let requestCount: number;

async function signInAs(playerId: number, factionId = 5) {
  user.setUserDetails({
    ...OwnProfileBasic.createEmptyRecord(),
    playerId,
    userApiKey: apiKey,
    faction: { factionId, factionName: "", factionTag: "", position: "", daysInFaction: 1 },
  });
  await vi.waitFor(async () => expect(await prefs.getLastKnownFaction()).toBe(factionId));
}

beforeEach(async () => {
  platform = await createTestPlatform();
  registerFeatures([{ onFactionChanged: coreFeature.onFactionChanged }]);
  user = registerAndInitInstance("UserController", new UserController());
  await signInAs(7);
  requestCount = 0;
  vi.spyOn(platform.http, "request").mockImplementation(async () => {
    requestCount++;
    if (siteResponse instanceof Error) throw siteResponse;
    const body = new TextEncoder().encode(JSON.stringify(siteResponse));
    return { status: 200, reason: "", headers: {}, setCookieHeaders: [], body };
  });
});
afterEach(() => platform.end());

const ovikResponse = { members: { 7: { nnb: 37, nnb_share: 1 }, 8: { nnb: 50, nnb_share: 0 }, 9: { nnb_share: 1 } } };

test("reads natural nerve from a site, and caches it for two hours for the same player and faction", async () => {
  siteResponse = ovikResponse;
  const fetchNerve = () => fetchFactionMembersNaturalNerve("ovik");
  expect(await fetchNerve()).toEqual({ 7: 37 });
  clock.step(119 * minuteMs);
  siteResponse = { members: { 7: { nnb: 38, nnb_share: 1 } } };
  expect([await fetchNerve(), requestCount]).toEqual([{ 7: 37 }, 1]);
  clock.step(minuteMs);
  expect([await fetchNerve(), requestCount]).toEqual([{ 7: 38 }, 2]);
  for (const [player, faction] of [
    [8, 5],
    [8, 6],
  ] as const) {
    await signInAs(player, faction);
    await fetchNerve();
  }
  expect(requestCount).toBe(4);

  siteResponse = { status: true, members: { 7: { natural_nerve: 41 }, 8: {} } };
  expect(await fetchFactionMembersNaturalNerve("zendraStats")).toEqual({ 7: 41 });
});

test.each([
  ["ovik", { error: { error: `${apiKey} is unknown` } }, "*** is unknown"],
  ["zendraStats", { status: false, message: `No user with ${apiKey}` }, "No user with ***"],
  ["ovik", {}, "its answer can't be read"],
  ["ovik", new PlatformError("timeout", "x"), "it doesn't answer in time"],
  ["zendraStats", new PlatformError("network", "x"), "it can't be reached"],
] as const)(
  "%s responds %j: the error hides the API key, and the next call sends a new request",
  async (site, siteReply, errorMessage) => {
    siteResponse = siteReply;
    await expect(fetchFactionMembersNaturalNerve(site)).rejects.toThrow(errorMessage);
    await expect(fetchFactionMembersNaturalNerve(site)).rejects.toThrow(errorMessage);
    expect(requestCount).toBe(2);
  },
);
