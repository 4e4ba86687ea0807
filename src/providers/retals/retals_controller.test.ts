import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { AttackModel } from "../../models/chaining/attack_model.ts";
import { FactionAttacksModel } from "../../models/faction/faction_attacks_model.ts";
import { OtherProfileAdapter } from "../../models/profile/other_profile_kuvo.ts";
import { recordGameAction } from "../../services/game_actions.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { ProfileCache } from "../strength/profile_cache.ts";
import { UserController } from "../user_controller.ts";
import { findPlayersToHitBack } from "./open_retals.ts";
import { RetalsController } from "./retals_controller.ts";

const now = 1_900_000_000;
const ownFactionId = 10;

/**
 * Builds the game's response from short texts: "7 > 1, 60" is an attack by player 7 on player 1, 60 seconds ago. Ids
 * below 5 belong to the user's faction.
 */
function createAttacks(...lines: string[]) {
  const attackEntries = lines.map((line, n) => {
    const [, by, on, ago, more] = /^(\d*) > (\d+), (\d+)(.*)$/.exec(line)!;
    const attack = {
      timestamp_ended: now - Number(ago),
      attacker_id: by === "" ? "" : Number(by),
      attacker_name: by && "Namesake",
      attacker_faction: by === "" ? "" : Number(by) < 5 ? ownFactionId : 20,
      defender_id: Number(on),
      defender_name: "Namesake",
      respect: more === " in vain" ? 0 : 2.5,
    };
    return [`a${n}`, attack];
  });
  return FactionAttacksModel.fromJson(readJsonObject(JSON.stringify({ attacks: Object.fromEntries(attackEntries) })));
}

test.each([
  ["an attack of 299 seconds ago", ["7 > 1, 299"], "7 for 1"],
  ["an attack of 300 seconds ago", ["7 > 1, 300"], ""],
  ["an anonymous attack", [" > 1, 9"], ""],
  ["a failed attack", ["7 > 1, 9 in vain"], ""],
  ["an attack by the faction", ["2 > 7, 9"], ""],
  ["the latest first", ["7 > 1, 90", "8 > 1, 20"], "8 for 280, 7 for 210"],
  ["two by one player", ["7 > 1, 90", "7 > 2, 20"], "7 for 280"],
  ["revenge was successful", ["7 > 1, 90", "2 > 7, 20"], ""],
  ["an older attack is no revenge", ["2 > 7, 90", "7 > 1, 20"], "7 for 280"],
  ["revenge failed", ["7 > 1, 90", "2 > 7, 20 in vain"], "7 for 210"],
  ["revenge on another player of the same name", ["7 > 1, 90", "2 > 8, 20"], "7 for 210"],
])("lists players who can be hit back: %s", (_, lines, expected) => {
  const playersToHitBack = findPlayersToHitBack(createAttacks(...lines), ownFactionId, now);
  expect(
    playersToHitBack.map(({ playerId, expiresAtSeconds }) => `${playerId} for ${expiresAtSeconds - now}`).join(", "),
  ).toBe(expected);
});

let platform: TestPlatform;
let retals: RetalsController;
let stopLog: () => void;
const signIn = (apiKey: string) =>
  runInAction(() => Object.assign(the("UserController"), { apiKey, factionId: ownFactionId }));
const getFactionAttacks = vi.spyOn(ApiCallsV1, "getFactionAttacks");
const getProfile = vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2");
beforeEach(async () => {
  stopLog = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  clock.stopAt(now * 1000);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("ProfileCache", new ProfileCache());
  signIn("first");
  retals = new RetalsController();
  getFactionAttacks.mockReset().mockResolvedValue(createAttacks("7 > 1, 1"));
  getProfile.mockReset().mockResolvedValue(new ApiError({ errorId: 9 }));
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnPersonalStats").mockResolvedValue(new ApiError());
});
afterEach(async () => {
  await platform.end();
  stopLog();
});

/** Lets seconds pass, and waits for the requests that follow. */
async function passSeconds(seconds: number) {
  for (let n = 0; n < seconds; n++) {
    clock.step(1000);
    taskTicker.runDueTasks();
    await vi.waitFor(() => expect(retals.isUpdating).toBe(false));
  }
}
const getOpenRetalIds = () => retals.getOpenRetalsAt(clock.now()).map(({ playerId }) => playerId);

test("fetches the list every 20 seconds while it is shown, and drops expired players without a request", async () => {
  const stop = retals.startUpdating();
  await vi.waitFor(() => expect(getOpenRetalIds()).toEqual([7]));
  await passSeconds(19);
  expect(getFactionAttacks).toHaveBeenCalledTimes(1);
  await passSeconds(1);
  expect(getFactionAttacks).toHaveBeenCalledTimes(2);
  stop();
  await passSeconds(278);
  expect([getFactionAttacks.mock.calls.length, getOpenRetalIds()]).toEqual([2, [7]]);
  await passSeconds(1);
  expect([getFactionAttacks.mock.calls.length, getOpenRetalIds()]).toEqual([2, []]);
});

test("fetches the list again when the game has carried out the player's attack", async () => {
  const stop = retals.startUpdating();
  await passSeconds(1);
  recordGameAction();
  await passSeconds(2);
  expect(getFactionAttacks).toHaveBeenCalledTimes(2);
  stop();
});

test("stops fetching when the API key lacks permission, until the user retries or the key changes", async () => {
  getFactionAttacks.mockResolvedValue(new ApiError({ errorId: 7 }));
  const stop = retals.startUpdating();
  await passSeconds(60);
  expect([retals.isAccessDenied, getFactionAttacks.mock.calls.length]).toEqual([true, 1]);
  await retals.updateRetals();
  expect(getFactionAttacks).toHaveBeenCalledTimes(2);
  getFactionAttacks.mockResolvedValue(createAttacks("8 > 1, 1"));
  signIn("second");
  await passSeconds(1);
  expect([retals.isAccessDenied, getOpenRetalIds()]).toEqual([false, [8]]);
  stop();
});

test("discards a response for the former user's API key", async () => {
  let respond!: (attacks: FactionAttacksModel) => void;
  getFactionAttacks.mockReturnValueOnce(
    new Promise((done) => {
      respond = done;
    }),
  );
  const firstUpdate = retals.updateRetals();
  expect(retals.updateRetals()).toBe(firstUpdate);
  signIn("second");
  getFactionAttacks.mockResolvedValue(createAttacks("8 > 1, 1"));
  respond(createAttacks("7 > 1, 1"));
  expect(await firstUpdate).toBe(true);
  expect(getOpenRetalIds()).toEqual([8]);
});

test("discards the former user's fight history with a player", async () => {
  getProfile.mockResolvedValue(OtherProfileAdapter.fromJson(readJsonObject('{"player_id":7,"name":"Ann","level":9}')));
  let respond!: (attacks: AttackModel) => void;
  vi.spyOn(ApiCallsV1, "getAttacks").mockReturnValueOnce(
    new Promise((done) => {
      respond = done;
    }),
  );
  await retals.updateRetals();
  signIn("second");
  await retals.updateRetals();
  await vi.waitFor(() => expect(retals.retals[0]!.playerDetails).not.toBeNull());
  respond(
    AttackModel.fromJson(readJsonObject('{"attacks":{"1":{"defender_id":7,"respect_gain":3,"result":"Mugged"}}}')),
  );
  await new Promise((done) => setTimeout(done));
  expect(retals.retals[0]!.playerDetails!.expectedRespectAndLatestResult).toBeNull();
});

test("keeps a player in the list, with any earlier details, when fetching details fails", async () => {
  await retals.updateRetals();
  expect(retals.retals).toMatchObject([{ playerId: 7, name: "Namesake", playerDetails: null }]);
  const profile = OtherProfileAdapter.fromJson(readJsonObject('{"player_id":7,"name":"Ann","level":9}'));
  getProfile.mockResolvedValueOnce(profile);
  await retals.updateRetals();
  await vi.waitFor(() => expect(retals.retals[0]!.playerDetails?.profile.level).toBe(9));
  await retals.updateRetals();
  expect(retals.retals[0]!.playerDetails?.profile.level).toBe(9);
});

test("fetches details of the longest-waiting players first, and stops when the page is left", async () => {
  getFactionAttacks.mockResolvedValue(createAttacks("5 > 1, 1", "6 > 1, 2", "7 > 1, 3", "8 > 1, 4", "9 > 1, 5"));
  const pendingResponses: (() => void)[] = [];
  const profile = OtherProfileAdapter.fromJson(readJsonObject('{"player_id":7,"name":"Ann","level":9}'));
  getProfile.mockImplementation(() => new Promise((done) => pendingResponses.push(() => done(profile))));
  const getRequestedIds = () => getProfile.mock.calls.map(([{ id }]) => Number(id));
  const stop = retals.startUpdating();
  await vi.waitFor(() => expect(getRequestedIds()).toEqual([5, 6, 7, 8]));
  pendingResponses.shift()!();
  await vi.waitFor(() => expect(getRequestedIds().at(-1)).toBe(9));
  getProfile.mockClear();
  for (const answer of pendingResponses.splice(0, 3)) answer();
  await vi.waitFor(() => expect(retals.retals.filter(({ playerDetails }) => playerDetails)).toHaveLength(4));
  clock.step(1000);
  await retals.updateRetals();
  // Expects no second request for player 9, whose first one is still running.
  await vi.waitFor(() => expect(getRequestedIds()).toEqual([5, 6, 7]));
  stop();
  for (const answer of pendingResponses) answer();
  await new Promise((done) => setTimeout(done, 20));
  expect(getRequestedIds()).toEqual([5, 6, 7]);
});
