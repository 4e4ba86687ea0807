import { readFileSync } from "node:fs";
import { join } from "node:path";
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { FFScouterPlayerStats } from "../../models/ffscouter/player_stats.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { type JsonWritable, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { FFScouterCacheController } from "../ffscouter/ffscouter_cache_controller.ts";
import { FFScouterComm, type FFScouterResult } from "../ffscouter/ffscouter_comm.ts";
import { PlayerNotesController } from "../notes/player_notes_controller.ts";
import { UserController } from "../user_controller.ts";
import { TargetsProvider } from "./targets_provider.ts";

const createTarget = (id: number, more: Record<string, JsonWritable> = {}) =>
  TargetModel.fromJson(readJsonObject(writeJson({ player_id: id, name: `P${id}`, level: id, ...more })));
const createStoredTarget = (id: number, more = {}) => writeJson(TargetModel.toJson(createTarget(id, more)));
const noAttacks: AttackModel = { attacks: new Map() };

let platform: TestPlatform;
let notes: PlayerNotesController;
const getTarget = vi.spyOn(ApiCallsV1, "getTarget");
beforeEach(async () => {
  platform = await createTestPlatform();
  notes = registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(noAttacks);
  getTarget.mockReset().mockImplementation(async (id) => createTarget(Number(id), { rank: "fresh" }));
});
afterEach(() => platform.end());

async function createProvider(...texts: string[]) {
  await prefs.setTargetsList(texts);
  const targets = new TargetsProvider();
  await targets.whenLoaded;
  return targets;
}
const getIds = ({ targets }: TargetsProvider) => targets.map(({ playerId }) => playerId);
const loadStoredIds = async () => (await prefs.getTargetsList()).map((text) => JSON.parse(text).player_id);

test("stops an import when the user changes while the attacks are being fetched", async () => {
  const targets = await createProvider(createStoredTarget(1));
  const user = registerAndInitInstance("UserController", new UserController());
  const attacks = Promise.withResolvers<AttackModel>();
  vi.spyOn(ApiCallsV1, "getAttacks").mockReturnValue(attacks.promise);
  const run = targets.importTargets([{ id: 2, notes: "", notesColor: "" }], true);
  await targets.whenLoaded;
  user.playerId = 2;
  attacks.resolve(noAttacks);
  expect(await run).toMatchObject({ isStopped: true });
  expect([getTarget.mock.calls, getIds(targets)]).toEqual([[], [1]]);
});

test("updates targets correctly while the list is sorted and changed", async () => {
  const targets = await createProvider(createStoredTarget(1), createStoredTarget(2), createStoredTarget(3));
  const pendingResponses = new Map<string, PromiseWithResolvers<TargetModel>>();
  getTarget.mockImplementation((id) => {
    const answer = pendingResponses.get(id) ?? Promise.withResolvers<TargetModel>();
    pendingResponses.set(id, answer);
    return answer.promise;
  });
  const respondWithTarget = async (id: number) => {
    await vi.waitFor(() => expect(pendingResponses.has(String(id))).toBe(true));
    pendingResponses.get(String(id))!.resolve(createTarget(id, { rank: "fresh" }));
  };
  const run = targets.updateAllTargets();
  await vi.waitFor(() => expect(pendingResponses.has("3")).toBe(true));
  await targets.sortTargets("levelAsc");
  const firstAddition = targets.addTarget(noAttacks, "4");
  const secondAddition = targets.addTarget(noAttacks, "4");
  await targets.deleteTargetById("2");
  await respondWithTarget(4);
  await respondWithTarget(3);
  await respondWithTarget(2);
  await respondWithTarget(1);
  expect([(await firstAddition).success, (await secondAddition).success]).toEqual([true, false]);
  expect(await run).toMatchObject({ updatedCount: 3, failedCount: 0 });
  expect(targets.targets.map(({ playerId, rank }) => [playerId, rank])).toEqual([1, 3, 4].map((id) => [id, "fresh"]));
  expect(await loadStoredIds()).toEqual([1, 3, 4]);
});

test("adds a target during loading to the stored list, and sets unreadable entries aside", async () => {
  await prefs.setTargetsList([createStoredTarget(5), "{damaged", createStoredTarget(5), '{"player_id":null}']);
  const targets = new TargetsProvider();
  await targets.addTarget(noAttacks, "6", { notes: "Easy", notesColor: "green" });
  expect(await loadStoredIds()).toEqual([6, 5]);
  expect(targets.targetList.unreadableCount).toBe(2);
  expect(notes.getNoteForPlayer("6")).toMatchObject({ note: "Easy", color: "green", playerName: "P6" });
  const unreadableTargets = readFileSync(join(platform.folder, "documents/backup/targets_unreadable.txt"), "utf8");
  expect(unreadableTargets).toContain("{damaged");
});

test("sorts by fair fight after a reload, and again when new scores arrive", async () => {
  registerMock("SettingsProvider", {
    preferFFScouterOverEstimated: true,
    ffScouterEnabledStatus: 1,
    ffScouterEnabledStatusRemoteConfig: true,
  });
  registerMock("UserController", { apiKey: "key", alternativeFFScouterKey: "key" });
  const createScore = (id: number, fairFight: number) => ({
    ...FFScouterPlayerStats.createEmptyRecord(),
    playerId: id,
    fairFight,
    bsEstimate: 9,
  });
  const scoreResponse = Promise.withResolvers<FFScouterResult<FFScouterPlayerStats[]>>();
  const getStats = vi.spyOn(FFScouterComm, "getStats").mockReturnValue(scoreResponse.promise);
  const cachedScores = [1, 2, 3].map((id) => ({
    player_id: id,
    fair_fight: id,
    bs_estimate: 9,
    cached_at: clock.getEpochSeconds(),
  }));
  await prefs.setFFScouterStatsCache(JSON.stringify(cachedScores));
  registerAndInitInstance("FFScouterCacheController", new FFScouterCacheController({ gatherMs: 0, pauseMs: 0 }));
  await prefs.setTargetsSort("ffDes");
  const targets = await createProvider(
    createStoredTarget(1),
    createStoredTarget(3),
    createStoredTarget(4),
    createStoredTarget(2),
  );
  expect(getIds(targets)).toEqual([3, 2, 1, 4]);
  await vi.waitFor(() => expect(getStats).toHaveBeenCalledWith("key", [4]));
  scoreResponse.resolve({ success: true, data: [createScore(4, 2.5)] } as never);
  await vi.waitFor(() => expect(getIds(targets)).toEqual([3, 4, 2, 1]));
});

test("fetches missing scores when the user starts to prefer them", async () => {
  const settings = observable({
    preferFFScouterOverEstimated: false,
    ffScouterEnabledStatus: 1,
    ffScouterEnabledStatusRemoteConfig: true,
  });
  registerMock("SettingsProvider", settings);
  registerMock("UserController", { apiKey: "key", alternativeFFScouterKey: "key" });
  const ensureFresh = vi.fn(async () => 0);
  registerMock("FFScouterCacheController", { ensureFresh });
  await createProvider(createStoredTarget(1), createStoredTarget(2));
  expect(ensureFresh).not.toHaveBeenCalled();
  runInAction(() => {
    settings.preferFFScouterOverEstimated = true;
  });
  expect(ensureFresh).toHaveBeenCalledWith([2, 1]);
});

test.each<[string, AttackModel | ApiError, string]>([
  ["5", noAttacks, "Target already exists!"],
  ["007", noAttacks, "007 is not a valid ID!"],
  ["9", new ApiError({ errorId: 2 }), "incorrect Key"],
  ["404", noAttacks, "incorrect ID"],
])("returns the reason why player %s can't be added", async (id, attacks, errorReason) => {
  const targets = await createProvider(createStoredTarget(5));
  getTarget.mockResolvedValue(new ApiError({ errorId: 6 }));
  expect(await targets.addTarget(attacks, id)).toMatchObject({ success: false, errorReason });
  expect(getIds(targets)).toEqual([5]);
});

test("keeps the app's own data when a target is refreshed", async () => {
  const fights = { respectGain: 0, fairFight: 1, userWonOrDefended: true };
  const ownFields = { timeAdded: 12, noteBackup: "x", personalNote: "old", ...fights };
  const targets = await createProvider(createStoredTarget(5, ownFields));
  const status = { state: "Hospital", until: 99 };
  const basicicons = { icon13: "Bounty - On this person's head for $1,250,000" };
  getTarget.mockResolvedValue(createTarget(5, { status, basicicons, faction: { faction_id: 3 } }));
  expect(await targets.updateTarget(5)).toBe(true);
  const expectedTarget = { ...ownFields, hospitalSort: 99, bountyAmount: 1_250_000, hasFaction: true };
  expect(targets.targets).toMatchObject([expectedTarget]);
  getTarget.mockResolvedValue(new ApiError({ errorId: 6 }));
  expect(await targets.updateTarget(5)).toBe(false);
  expect(targets.targets).toMatchObject([expectedTarget]);
});

test("shows at once that a target is being refreshed, and ignores the former user's fights", async () => {
  const user = registerMock("UserController", { playerId: 1 });
  const targets = await createProvider(createStoredTarget(5));
  const attacks = Promise.withResolvers<AttackModel>();
  vi.mocked(ApiCallsV1.getAttacks).mockReturnValue(attacks.promise);
  const updating = targets.updateTarget(5);
  expect(targets.playerRefresher.getStatus(5)).toBe("running");
  Object.assign(user, { playerId: 2 });
  const attack = { attackerId: "1", defenderId: 5, respectGain: 3, result: "HOSPITALIZED" };
  attacks.resolve({ attacks: new Map([["1", attack as never]]) });
  await updating;
  expect(targets.targets).toMatchObject([{ playerId: 5, respectGain: -1, fairFight: -1 }]);
});

test("adds an online backup to the list or replaces the list with it, but never with a damaged backup", async () => {
  const targets = await createProvider(createStoredTarget(1, { rank: "mine" }));
  await expect(targets.restoreTargetsFromServerSave(["{damaged"], true)).rejects.toThrow("None of the targets");
  expect(getIds(targets)).toEqual([1]);
  const targetsWithNotes = [
    createStoredTarget(2, { noteBackup: "Slow", colorBackup: "red" }),
    createStoredTarget(3, { noteBackup: "Quick" }),
    // Backups of older versions, and of this version after the user has deleted the old note.
    createStoredTarget(4, { personalNote: "Old", personalNoteColor: "green" }),
    createStoredTarget(5, { personalNote: "Deleted", noteBackup: "", colorBackup: "" }),
  ];
  const setPlayerNotes = vi.spyOn(prefs, "setPlayerNotes");
  await targets.restoreTargetsFromServerSave([createStoredTarget(1), ...targetsWithNotes], false);
  expect(getIds(targets)).toEqual([5, 4, 3, 2, 1]);
  expect(targets.findTarget(1)).toMatchObject({ rank: "mine" });
  expect(notes.getNoteForPlayer("2")).toMatchObject({ note: "Slow", color: "red" });
  expect(notes.getNoteForPlayer("4")).toMatchObject({ note: "Old", color: "green" });
  expect(notes.getNoteForPlayer("5")).toBeUndefined();
  // Expects one save for all notes.
  expect(setPlayerNotes).toHaveBeenCalledOnce();
  await targets.restoreTargetsFromServerSave([createStoredTarget(3)], true);
  expect(await loadStoredIds()).toEqual([3]);
  await targets.restoreTargetsFromServerSave([], false);
  expect(await loadStoredIds()).toEqual([3]);
  await targets.restoreTargetsFromServerSave([], true);
  expect(await loadStoredIds()).toEqual([]);
});

test("hides targets by search text, colour and ranges", async () => {
  const targets = await createProvider(
    createStoredTarget(1),
    createStoredTarget(12),
    createStoredTarget(30, { status: { state: "Hospital", until: 1800 } }),
  );
  const { listSettings } = targets;
  const getShownIds = () => targets.getFilteredTargets(0).map(({ playerId }) => playerId);
  // Searches with a trailing space, which phone keyboards add after a completed word.
  listSettings.setFilterText("p1 ");
  expect(getShownIds()).toEqual([12, 1]);
  listSettings.setFilterText("");
  await notes.setPlayerNote("12", "", "red");
  listSettings.setFilterColorsOut(["z"]);
  expect(getShownIds()).toEqual([12]);
  listSettings.setFilterColorsOut([]);
  const noRanges = { enabled: true, levelRange: null, lifeRange: null, fairFightRange: null, hospitalTimeRange: null };
  listSettings.setFilters({ ...noRanges, hospitalTimeRange: { start: 5, end: 30 } });
  expect(getShownIds()).toEqual([30]);
  listSettings.setFilters({ ...noRanges, levelRange: { start: 1, end: 12 }, fairFightRange: { start: -1, end: 3 } });
  expect(getShownIds()).toEqual([12, 1]);
  listSettings.setFilters({ ...noRanges, enabled: false, fairFightRange: { start: 1, end: 3 } });
  expect(getShownIds()).toHaveLength(3);
  expect((await createProvider(...(await prefs.getTargetsList()))).listSettings.filters.fairFightRange).toEqual({
    start: 1,
    end: 3,
  });
});
