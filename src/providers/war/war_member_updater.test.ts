import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import type { LoggedRequest } from "../../../sandbox/control.ts";
import { type RunningSandbox, startSandbox } from "../../../sandbox/main.ts";
import { provide, registerAndInitInstance, the } from "../../config/registry.ts";
import type { FactionModel } from "../../models/faction/faction_model.ts";
import { warFeature as feature } from "../../pages/war/register.ts";
import { recordGameAction } from "../../services/game_actions.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ApiCallerController } from "../api/api_caller_controller.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { ProfileCache } from "../strength/profile_cache.ts";
import { TargetsProvider } from "../targets/targets_provider.ts";
import { WarController } from "./war_controller.ts";

const enemyFactionId = "9533";
const otherEnemyFactionId = "27010";
let folder: string;
let game: RunningSandbox;
let platform: TestPlatform;
let war: WarController;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-war-"));
  game = await startSandbox({ stateFolder: folder });
  platform = await createTestPlatform({ localGameServer: game });
  clock.stopAt(Date.UTC(2026, 4, 4, 12));
  registerUser();
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("ApiCallerController", new ApiCallerController());
  registerAndInitInstance("ProfileCache", new ProfileCache());
  war = new WarController();
  expect(await war.addFaction(enemyFactionId)).toMatchObject({ success: true });
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await platform.end();
  await game.close();
  rmSync(folder, { recursive: true, force: true });
  clock.reset();
});

const registerUser = ({ isApiKeyValid = false } = {}) =>
  registerMock("UserController", {
    apiKey: game.firstPlayerApiKey,
    playerId: 7,
    isApiKeyValid,
    updateProfile: vi.fn(),
  });
const controlGame = async (path: string, body: object) => {
  const headers = { "content-type": "application/json" };
  const url = `http://127.0.0.1:${game.port}/control/${path}`;
  expect((await fetch(url, { method: "POST", headers, body: JSON.stringify(body) })).status).toBe(200);
};
const fetchVisitedPaths = async (): Promise<string[]> =>
  (await (await fetch(`http://127.0.0.1:${game.port}/control/log`)).json()).visits.map(
    ({ path }: LoggedRequest) => path,
  );
const hospitalize = (player: string, seconds: number) =>
  controlGame("player", { player, hit: { by: "MaraQuill", seconds } });

test("moves, cancels and restores a release reminder together with the member's stay and faction", async () => {
  const { memberId, name } = war.members.find(({ status }) => status.state === "Okay")!;
  const getPlannedReminders = async () =>
    (await platform.notifications.getScheduledNotifications()).map(({ id, at, title, body }) => ({
      id,
      ms: at - clock.now(),
      text: `${title}: ${body}`,
    }));
  await hospitalize(name!, 60);
  await war.memberUpdater.updateAllQuickly();
  await war.memberReleaseReminders.toggleReminder(memberId);
  expect(await getPlannedReminders()).toEqual([
    { id: memberId, ms: 45_000, text: `War target: ${name} is about to be released from hospital!` },
  ]);
  const restoreFaction = await war.removeFaction(Number(enemyFactionId));
  await vi.waitFor(async () => expect(await getPlannedReminders()).toEqual([]));
  await restoreFaction();
  expect(await getPlannedReminders()).toMatchObject([{ id: memberId, ms: 45_000 }]);

  clock.step(44_000);
  await hospitalize(name!, 20);
  await war.memberUpdater.updateAllQuickly();
  await vi.waitFor(async () => expect(await getPlannedReminders()).toMatchObject([{ id: memberId, ms: 5_000 }]));

  // Simulates that the host has postponed the reminder, while the client still has the former release time.
  const [planned] = await platform.notifications.getScheduledNotifications();
  await platform.notifications.schedule({ ...planned!, at: clock.now() + 90_000 });
  clock.step(30_000);
  await war.memberReleaseReminders.syncWithEvents();
  expect(await getPlannedReminders()).toMatchObject([{ id: memberId, ms: 60_000 }]);

  await controlGame("player", { player: name, hospital: 0 });
  await war.memberUpdater.updateAllQuickly();
  await vi.waitFor(async () => expect(await getPlannedReminders()).toEqual([]));
  expect(war.memberReleaseReminders.getEventTime(memberId)).toBeNull();
});

test("restores a removed faction at once, even during a slow save", async () => {
  vi.spyOn(prefs, "setWarFactions").mockReturnValue(new Promise(() => undefined));
  const restoreFaction = await war.removeFaction(Number(enemyFactionId));
  expect(war.isFactionAdded(Number(enemyFactionId))).toBe(false);
  void restoreFaction();
  expect(war.isFactionAdded(Number(enemyFactionId))).toBe(true);
});

test("shows a new hospital time, and adds and removes members who joined or left", async () => {
  const [first, second] = war.members.filter(({ status }) => status.state === "Okay");
  const getSecondsToRelease = () => war.getMember(first!.memberId)!.hospitalSort - clock.getEpochSeconds();
  await hospitalize(first!.name!, 3);
  await war.memberUpdater.updateAllQuickly();
  expect(getSecondsToRelease()).toBe(3);
  clock.step(4_000);
  await hospitalize(first!.name!, 600);
  await war.memberUpdater.updateAllQuickly();
  expect(getSecondsToRelease()).toBe(600);

  const others = war.members.filter(({ memberId }) => memberId !== second!.memberId);
  war.replaceFaction(war.factions[0]!, [{ ...first!, memberId: 9 }, ...others]);
  const { updatedCount: updated } = await war.memberUpdater.updateAllQuickly();
  expect([updated, war.members.length, war.getMember(9)]).toEqual([99, 100, undefined]);
  await vi.waitFor(() => expect(war.getMember(second!.memberId)!.lifeMaximum).toBeGreaterThan(0));
});

test("sends no request about members of a faction that is removed during an update", async () => {
  const { members } = war;
  const updating = war.memberUpdater.updateSilentlyIfOlderThan(0);
  await war.removeFaction(Number(enemyFactionId));
  await updating;
  expect(members.filter(({ memberId }) => war.playerRefresher.getStatus(memberId))).toEqual([]);
});

test("keeps a pinned member pinned after a move to another enemy faction", async () => {
  expect(await war.addFaction(otherEnemyFactionId)).toMatchObject({ success: true });
  const [first, second] = war.factions.map(({ members }) => [...members.values()]);
  const [movedMember, ...others] = second!;
  war.replaceFaction(war.factions[1]!, others);
  war.replaceFaction(war.factions[0]!, [...first!, { ...movedMember!, pinned: true }]);
  await war.memberUpdater.updateSilentlyIfOlderThan(0);
  expect(war.factions[1]!.members.get(String(movedMember!.memberId))).toMatchObject({ pinned: true });
});

test("adds fight results from the target list to new members, even if that list wasn't loaded yet", async () => {
  const faction = (await ApiCallsV1.getFaction(otherEnemyFactionId)) as FactionModel;
  const [playerId] = faction.members.keys();
  await prefs.setTargetsList([`{"player_id":${playerId},"respectGain":2.5,"fairFight":1.5}`]);
  provide("TargetsProvider", () => new TargetsProvider());
  await war.addFaction(otherEnemyFactionId);
  expect(war.getMember(Number(playerId))).toMatchObject({ respectGain: 2.5, fairFight: 1.5 });
});

test("updates a faction's name and leader, and keeps the faction hidden", async () => {
  await war.filterFaction(Number(enemyFactionId));
  const [leader] = war.members;
  const { getFaction } = ApiCallsV1;
  vi.spyOn(ApiCallsV1, "getFaction").mockImplementation(async (id) => ({
    ...((await getFaction(id)) as FactionModel),
    name: "Fox & Thorn",
    leader: leader!.memberId,
  }));
  await war.memberUpdater.updateAllQuickly();
  expect(war.factions).toMatchObject([{ name: "Fox & Thorn", hidden: true }]);
  expect(war.members[5]).toMatchObject({ factionName: "Fox & Thorn", factionLeader: leader!.memberId });
});

test("names a faction that no longer exists, and keeps its members until the user removes it", async () => {
  registerUser({ isApiKeyValid: true });
  expect(await war.addFaction(otherEnemyFactionId)).toMatchObject({ success: true });
  const { getFaction } = ApiCallsV1;
  const emptyFaction = { ...war.factions[0]!, ID: 0, members: new Map() };
  vi.spyOn(ApiCallsV1, "getFaction").mockImplementation(async (id) =>
    id === enemyFactionId ? emptyFaction : getFaction(id),
  );
  await war.memberUpdater.updateAllQuickly();
  expect(war.memberUpdater.lastQuickUpdateError?.zendraErrorDetails).toBe(
    "the game doesn't know the faction Fox & Thistle any more",
  );
  expect(war.members).toHaveLength(104);
  await war.removeFaction(Number(enemyFactionId));
  await vi.waitFor(() => expect(war.memberUpdater.lastQuickUpdateError).toBeNull());
});

test("keeps details from a full update in background updates, until the member's state changes or the details are old", async () => {
  const [first, second] = war.members.filter(({ status }) => status.state === "Okay");
  for (const { memberId } of [first!, second!]) await war.memberUpdater.updateMember(memberId);
  await hospitalize(second!.name!, 600);
  await war.memberUpdater.updateSilentlyIfOlderThan(0);
  const hasDetails = (member: typeof first) => war.getMember(member!.memberId)!.overrideEasyLife;
  expect([hasDetails(first), hasDetails(second)]).toEqual([true, false]);
  clock.step(6 * 60_000);
  await war.memberUpdater.updateSilentlyIfOlderThan(0);
  expect(hasDetails(first)).toBe(false);
  await war.memberUpdater.updateMember(first!.memberId);
  await war.memberUpdater.updateAllQuickly();
  expect(hasDetails(first)).toBe(false);
});

test("cancels a release reminder although no roster is open when the member leaves hospital early", async () => {
  const { memberId, name } = war.members.find(({ status }) => status.state === "Okay")!;
  registerUser({ isApiKeyValid: true });
  provide("WarController", () => war);
  await feature.onAppStarted();
  await hospitalize(name!, 3000);
  await war.memberUpdater.updateAllQuickly();
  await war.memberReleaseReminders.toggleReminder(memberId);
  expect(await platform.notifications.getScheduledNotifications()).toHaveLength(1);
  await controlGame("player", { player: name, hospital: 0 });
  clock.step(61_000);
  taskTicker.runDueTasks();
  await vi.waitFor(async () => expect(await platform.notifications.getScheduledNotifications()).toEqual([]), 5000);
});

test("updates the members for release reminders at most once a minute, even if the game refuses", async () => {
  const { memberId, name } = war.members.find(({ status }) => status.state === "Okay")!;
  registerUser({ isApiKeyValid: true });
  provide("WarController", () => war);
  await feature.onAppStarted();
  await hospitalize(name!, 3000);
  await war.memberUpdater.updateAllQuickly();
  await war.memberReleaseReminders.toggleReminder(memberId);
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(new ApiError({ errorId: 5 }));
  for (let seconds = 0; seconds < 120; seconds += 10) {
    clock.step(10_000);
    taskTicker.runDueTasks();
    // Isn't due itself, but ends after the reminders' own check, which may have started an update.
    await war.memberUpdater.updateMembershipIfDue();
    await vi.waitFor(() => expect(war.memberUpdater.isQuickUpdateRunning).toBe(false));
  }
  expect(getFaction).toHaveBeenCalledTimes(2);
});

test("requests the user's own data again in the next update after that request has failed", async () => {
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValueOnce(new ApiError());
  await war.memberUpdater.updateSilentlyIfOlderThan(0);
  expect(war.memberUpdater.lastQuickUpdateError).not.toBeNull();
  clock.step(15_000);
  await war.memberUpdater.updateSilentlyIfOlderThan(15);
  expect(war.memberUpdater.lastQuickUpdateError).toBeNull();
});

test("an action in the game never delays the next update", async () => {
  expect(await war.addFaction(otherEnemyFactionId)).toMatchObject({ success: true });
  registerMock("WebViewProvider", { isBrowserOnScreen: true, currentTabUrl: () => null });
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(new ApiError({ errorId: 5 }));
  await war.memberUpdater.updateSilentlyIfOlderThan(15);
  recordGameAction();
  clock.step(15_000);
  await war.memberUpdater.updateSilentlyIfOlderThan(15);
  expect(getFaction).toHaveBeenCalledTimes(4);
});

test("requests the user's own data twice a minute at most while the game refuses requests as too many", async () => {
  const getOwnProfile = vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue(new ApiError({ errorId: 5 }));
  for (let seconds = 0; seconds < 60; seconds++) {
    await war.memberUpdater.updateSilentlyIfOlderThan(1);
    clock.step(1000);
  }
  expect(getOwnProfile).toHaveBeenCalledTimes(2);
});

test("keeps the details of members whom a full update doesn't reach", async () => {
  const { memberId } = war.members.find(({ status }) => status.state === "Okay")!;
  await war.memberUpdater.updateMember(memberId);
  war.setOkayRedFilter(2);
  expect((await war.memberUpdater.updateFilteredMembersFully()).updatedCount).toBeGreaterThan(0);
  expect(war.getMember(memberId)!.overrideEasyLife).toBe(true);
});

test("checks for joined and left members every ten minutes, but only with a valid API key", async () => {
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction");
  const countRequestsOfCheck = async () => {
    getFaction.mockClear();
    await war.memberUpdater.updateMembershipIfDue();
    return getFaction.mock.calls.length;
  };
  expect(await countRequestsOfCheck()).toBe(0);
  registerUser({ isApiKeyValid: true });
  expect([await countRequestsOfCheck(), await countRequestsOfCheck()]).toEqual([1, 0]);
  clock.step(600_000);
  expect(await countRequestsOfCheck()).toBe(1);
});

test("ignores a response that is older than the known data", async () => {
  const { memberId, name } = war.members.find(({ status }) => status.state === "Okay")!;
  const { getFaction } = ApiCallsV1;
  const slowResponse = Promise.withResolvers<void>();
  vi.spyOn(ApiCallsV1, "getFaction").mockImplementation(async (id) => {
    const factionResponse = await getFaction(id);
    await slowResponse.promise;
    return factionResponse;
  });
  const quickUpdate = war.memberUpdater.updateAllQuickly();
  expect(war.memberUpdater.updateAllQuickly()).toBe(quickUpdate);
  await vi.waitFor(async () =>
    expect((await fetchVisitedPaths()).some((path) => path.startsWith("/faction/9533"))).toBe(true),
  );
  await hospitalize(name!, 600);
  expect(await war.memberUpdater.updateMember(memberId)).toBe(true);
  slowResponse.resolve();
  await quickUpdate;
  expect(war.getMember(memberId)).toMatchObject({ overrideEasyLife: true, status: { state: "Hospital" } });
});

test("takes only additional details from a profile that arrives after newer data", async () => {
  const [unchangedMember, hospitalizedMember] = war.members.filter(({ status }) => status.state === "Okay");
  const ids = [unchangedMember!.memberId, hospitalizedMember!.memberId];
  const profilesById = new Map<string, unknown>();
  for (const id of ids.map(String)) profilesById.set(id, await ApiCallsV2.getOtherUserProfile_v2({ id }));
  const slowResponse = Promise.withResolvers<void>();
  const getProfile = vi
    .spyOn(ApiCallsV2, "getOtherUserProfile_v2")
    .mockImplementation(async ({ id }) => slowResponse.promise.then(() => profilesById.get(id!) as never));
  const updates = ids.map(war.memberUpdater.updateMember);
  await vi.waitFor(() => expect(getProfile).toHaveBeenCalledTimes(2));
  await hospitalize(hospitalizedMember!.name!, 600);
  await war.memberUpdater.updateSilentlyIfOlderThan(0);
  slowResponse.resolve();
  expect(await Promise.all(updates)).toEqual([true, true]);
  const createExpectedMember = (state: string, overrideEasyLife: boolean) => ({
    status: { state },
    overrideEasyLife,
    statsEstimated: expect.stringMatching(/\d/),
  });
  expect(ids.map(war.getMember)).toMatchObject([
    createExpectedMember("Okay", true),
    createExpectedMember("Hospital", false),
  ]);
});

test("keeps a member's estimated stats if the API key has no access to the statistics any more", async () => {
  const requestProfile = ApiCallsV2.getOtherUserProfile_v2;
  const { memberId } = war.members[0]!;
  await war.memberUpdater.updateMember(memberId);
  const { statsEstimated, statsComparisonSuccess } = war.getMember(memberId)!;
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockImplementation(async (options) => {
    const profile = await requestProfile(options);
    return profile instanceof ApiError ? profile : { ...profile, personalStats: null };
  });
  expect(await war.memberUpdater.updateMember(memberId)).toBe(true);
  expect([war.getMember(memberId), statsEstimated]).toMatchObject([
    { statsEstimated, statsComparisonSuccess },
    expect.stringMatching(/\d/),
  ]);
});

test("learns from the profile for an attack page that somebody else has beaten the member", async () => {
  registerAndInitInstance("WarController", war);
  const { memberId, name } = war.members.find(({ status }) => status.state === "Okay")!;
  await hospitalize(name!, 600);
  await the("ProfileCache").getProfile(memberId);
  await vi.waitFor(() => expect(war.getMember(memberId)!.status.state).toBe("Hospital"));
});

test("refreshes attacked members once the game lists the attacks", async () => {
  const { memberId } = war.members[0]!;
  const getProfile = vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2");
  void war.updateSomeMembersAfterAttack([String(memberId)]);
  clock.step(14_000);
  taskTicker.runDueTasks();
  expect(getProfile).not.toHaveBeenCalled();
  clock.step(1000);
  taskTicker.runDueTasks();
  await vi.waitFor(() => expect(war.getMember(memberId)!.overrideEasyLife).toBe(true));
  expect(getProfile).toHaveBeenCalledOnce();
});

test(`continues a full update slowly after a "too many requests" error, and says so once`, async () => {
  const toasts = recordToasts(({ text }) => text);
  const requestTimes: number[] = [];
  const [profileResponse, tooManyRequestsError] = [
    await ApiCallsV2.getOtherUserProfile_v2({ id: String(war.members[0]!.memberId) }),
    new ApiError({ errorId: 5 }),
  ];
  for (const name of ["getAttacks", "getOwnPersonalStats", "getOwnProfileBasic", "getFaction"] as const)
    vi.spyOn(ApiCallsV1, name).mockResolvedValue(
      (await (ApiCallsV1[name] as (id: string) => never)(enemyFactionId)) as never,
    );
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockImplementation(async ({ id }) => {
    requestTimes.push(Date.now());
    const isRefused = requestTimes.length >= 30 && Date.now() < requestTimes[29]! + 12_000;
    return isRefused ? tooManyRequestsError : ({ ...profileResponse, playerId: Number(id) } as never);
  });
  vi.useFakeTimers();
  clock.reset();
  const tickTimer = setInterval(() => taskTicker.runDueTasks(), 1000);
  const fullUpdate = war.memberUpdater.updateFilteredMembersFully();
  let hasFinished = false;
  void fullUpdate.finally(() => {
    hasFinished = true;
  });
  // Advances the fake timers until the update has finished, because saving takes real time.
  while (!hasFinished) await vi.advanceTimersByTimeAsync(1000);
  expect(await fullUpdate).toMatchObject({ updatedCount: 100, failedCount: 0 });
  clearInterval(tickTimer);
  const requestGaps = requestTimes.slice(1).map((at, n) => at - requestTimes[n]!);
  expect(Math.min(...requestGaps.slice(0, 28))).toBeGreaterThanOrEqual(400);
  expect(Math.min(...requestGaps.slice(30))).toBeGreaterThanOrEqual(1200);
  expect(toasts).toEqual([expect.stringMatching(/^Many targets to update.* Remaining: 71 targets \(~86s\)/)]);
});

test("stops a full update at once, even while requests are blocked", async () => {
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockResolvedValue(new ApiError({ errorId: 5 }));
  const fullUpdate = war.memberUpdater.updateFilteredMembersFully();
  await vi.waitFor(() => expect(war.memberUpdater.displayedRefreshRun?.isHoldingBackRequests).toBe(true));
  war.memberUpdater.stopDisplayedRefreshRuns();
  expect(await fullUpdate).toMatchObject({ isStopped: true, processedCount: 0 });
  expect(war.memberUpdater.displayedRefreshRun).toBeNull();
});
