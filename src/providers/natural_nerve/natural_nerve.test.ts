import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { addFeatures } from "../../config/features.ts";
import { register } from "../../config/registry.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { core } from "../register.ts";
import { UserController } from "../user_controller.ts";
import { fetchNaturalNerves } from "./natural_nerve.ts";

const key = "SecretKey1234567";
const minute = 60_000;
let platform: TestPlatform;
let user: UserController;
let answer: unknown;
let asked: number;

async function become(playerId: number, factionId = 5) {
  user.setUserDetails({
    ...OwnProfileBasic.empty(),
    playerId,
    userApiKey: key,
    faction: { factionId, factionName: "", factionTag: "", position: "", daysInFaction: 1 },
  });
  await vi.waitFor(async () => expect(await prefs.getLastKnownFaction()).toBe(factionId));
}

beforeEach(async () => {
  platform = await testPlatform();
  addFeatures([{ onAnotherFaction: core.onAnotherFaction }]);
  user = register("UserController", new UserController());
  await become(7);
  asked = 0;
  vi.spyOn(platform.http, "request").mockImplementation(async () => {
    asked++;
    if (answer instanceof Error) throw answer;
    const body = new TextEncoder().encode(JSON.stringify(answer));
    return { status: 200, reason: "", headers: {}, cookies: [], body };
  });
});
afterEach(() => platform.end());

const ovik = { members: { 7: { nnb: 37, nnb_share: 1 }, 8: { nnb: 50, nnb_share: 0 }, 9: { nnb_share: 1 } } };

test("reads natural nerve from a site, and caches it for two hours for the same player and faction", async () => {
  answer = ovik;
  const ask = () => fetchNaturalNerves("ovik");
  expect(await ask()).toEqual({ 7: 37 });
  clock.step(119 * minute);
  answer = { members: { 7: { nnb: 38, nnb_share: 1 } } };
  expect([await ask(), asked]).toEqual([{ 7: 37 }, 1]);
  clock.step(minute);
  expect([await ask(), asked]).toEqual([{ 7: 38 }, 2]);
  for (const [player, faction] of [
    [8, 5],
    [8, 6],
  ] as const) {
    await become(player, faction);
    await ask();
  }
  expect(asked).toBe(4);

  answer = { status: true, members: { 7: { natural_nerve: 41 }, 8: {} } };
  expect(await fetchNaturalNerves("zendraStats")).toEqual({ 7: 41 });
});

test.each([
  ["ovik", { error: { error: `${key} is unknown` } }, "*** is unknown"],
  ["zendraStats", { status: false, message: `No user with ${key}` }, "No user with ***"],
  ["ovik", {}, "its answer can't be read"],
  ["ovik", new PlatformError("timeout", "x"), "it doesn't answer in time"],
  ["zendraStats", new PlatformError("network", "x"), "it can't be reached"],
] as const)(
  "%s responds %j: the error hides the API key, and the next call sends a new request",
  async (site, said, words) => {
    answer = said;
    await expect(fetchNaturalNerves(site)).rejects.toThrow(words);
    await expect(fetchNaturalNerves(site)).rejects.toThrow(words);
    expect(asked).toBe(2);
  },
);
