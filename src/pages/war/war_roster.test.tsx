import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { ProfileCache } from "../../providers/strength/profile_cache.ts";
import { UserController } from "../../providers/user_controller.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { recordGameAction } from "../../services/game_actions.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { QuickFilters } from "./quick_filters.tsx";
import { WarPageState } from "./war_page_state.ts";
import { WarRoster } from "./war_roster.tsx";

const now = 1_900_000_000;
const openBrowserPreference = vi.fn();
let platform: TestPlatform;
let warController: WarController;
let toasts: string[];

const createMember = (name: string, level: number, state: string) => ({
  name,
  level,
  status: { state, description: state, color: state === "Okay" ? "green" : "red", until: now + 90 },
  last_action: { status: "Online", relative: "0 minutes ago" },
});

beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(now * 1000);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("ProfileCache", new ProfileCache());
  registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  registerAndInitInstance("ChainStatusController", new ChainStatusController());
  registerAndInitInstance("WebViewProvider", { openBrowserPreference, currentTabUrl: () => null } as never);
  const members = new Map([
    ["11", createMember("Ada", 50, "Okay")],
    ["12", createMember("Bo", 40, "Hospital")],
    ["13", createMember("Cy", 30, "Okay")],
    ["14", createMember("Di", 20, "Okay")],
  ]);
  await prefs.setWarFactions([writeJson({ ID: 5, name: "Fox &amp; Thistle", leader: 13, members })]);
  warController = registerAndInitInstance("WarController", new WarController());
  await warController.whenLoaded;
  toasts = recordToasts(({ text }) => text);
  vi.spyOn(ApiCallsV1, "getOwnPersonalStats").mockResolvedValue(new ApiError());
  openBrowserPreference.mockReset();
});
afterEach(async () => {
  cleanup();
  clock.reset();
  vi.restoreAllMocks();
  await platform.end();
});

const getCardNames = () => screen.queryAllByRole("article").map((card) => card.getAttribute("aria-label"));

test("applies filters before the game answers, and attacks only visible members", async () => {
  const pendingForever = new Promise<never>(() => undefined);
  for (const apiCall of ["getFaction", "getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, apiCall).mockReturnValue(pendingForever);
  render(
    <>
      <QuickFilters state={new WarPageState()} />
      <WarRoster
        scroller={document.body}
        onAddFaction={() => undefined}
        onTurnOffFilters={warController.turnOffAllFilters}
      />
    </>,
  );
  expect(getCardNames()).toEqual(["Ada", "Bo", "Cy", "Di"]);
  const okaySwitch = screen.getByRole("button", { name: "Only who is okay" });
  fireEvent.click(okaySwitch);
  expect([getCardNames(), toasts]).toEqual([["Ada", "Cy", "Di"], ["Filters: okay"]]);

  fireEvent.click(screen.getByText("Cy"));
  await vi.waitFor(() => expect(openBrowserPreference).toHaveBeenCalled());
  expect(openBrowserPreference.mock.lastCall![2].chainingPayload).toMatchObject({
    attackIdList: ["13", "14"],
    warMembers: true,
  });

  fireEvent.click(okaySwitch);
  expect([getCardNames().length, toasts.at(-1)]).toEqual([4, "Showing all targets"]);

  act(() => warController.changeSettings({ filtersEnabled: true, levelRange: { start: 99, end: 100 } }));
  fireEvent.click(okaySwitch);
  fireEvent.click(okaySwitch);
  expect([getCardNames(), toasts.at(-1)]).toEqual([[], "Filters: ranges"]);
});

test("shows pinned members above the others, and hides members until the player restores them", async () => {
  render(
    <WarRoster
      scroller={document.body}
      onAddFaction={() => undefined}
      onTurnOffFilters={warController.turnOffAllFilters}
    />,
  );
  fireEvent.click(screen.getAllByText("Pin")[2]!);
  expect(getCardNames()).toEqual(["Cy", "Ada", "Bo", "Di"]);
  screen.getByText("UNPINNED");
  fireEvent.click(screen.getAllByText("Hide")[1]!);
  expect([getCardNames(), toasts]).toEqual([["Cy", "Bo", "Di"], ["Ada is hidden"]]);
  expect(warController.hiddenMembers.map(({ name }) => name)).toEqual(["Ada"]);
});

test("keeps the card's layout when data is missing, and shows the faction's name only if there are several", async () => {
  render(
    <WarRoster
      scroller={document.body}
      onAddFaction={() => undefined}
      onTurnOffFilters={warController.turnOffAllFilters}
    />,
  );
  const getAdaCard = () => within(screen.getByRole("article", { name: "Ada" }));
  const rows = () => [...screen.getByRole("article", { name: "Ada" }).querySelectorAll(".pc-row:not(button)")];
  const rowCountBefore = rows().length;
  expect(rows()[1]!.textContent).toContain("R: unk / FF: unk");
  getAdaCard().getByText("unk stats");
  act(() =>
    warController.changeMember(11, (ada) => ({ ...ada, statsEstimated: "2M - 25M", respectGain: 2, fairFight: 3 })),
  );
  getAdaCard().getByText(/2M - 25M/);
  expect([rows()[1]!.textContent, rows().length]).toEqual([
    expect.stringContaining("R: 2.00 / FF: 3.00"),
    rowCountBefore,
  ]);
  expect(getAdaCard().queryByText("Fox & Thistle")).toBeNull();
  const otherFaction = { ...warController.factions[0]!, ID: 6, members: new Map() };
  act(() => runInAction(() => Object.assign(warController, { factions: [...warController.factions, otherFaction] })));
  getAdaCard().getByText("Fox & Thistle");
  await act(() => warController.filterFaction(6));
  expect(getAdaCard().queryByText("Fox & Thistle")).toBeNull();
});

test("refreshes a visible roster every minute, and sooner after an incomplete update", async () => {
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(warController.factions[0]!);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ status: { state: "Okay" } } as never);
  const page = new WarPageState();
  const stopAutoRefresh = page.startAutoRefresh();
  /** Lets seconds pass, and returns whether the roster was requested then. */
  const isRequestedAfter = async (seconds: number) => {
    getFaction.mockClear();
    clock.step(seconds * 1000);
    taskTicker.runDueTasks();
    await vi.waitFor(() => expect(warController.memberUpdater.isQuickUpdateRunning).toBe(false));
    return getFaction.mock.calls.length > 0;
  };
  const expectRequestAfterAMinute = async () => {
    const areRequested = { after59Seconds: await isRequestedAfter(59), after60Seconds: await isRequestedAfter(1) };
    expect(areRequested).toEqual({ after59Seconds: false, after60Seconds: true });
  };
  expect(await isRequestedAfter(0)).toBe(true);
  await expectRequestAfterAMinute();
  // Simulates a correction of the clock by the game's first response.
  expect(await isRequestedAfter(-3600)).toBe(true);
  await expectRequestAfterAMinute();
  getFaction.mockResolvedValueOnce(new ApiError());
  expect(await isRequestedAfter(60)).toBe(true);
  const areRequestedAfterError = {
    after14Seconds: await isRequestedAfter(14),
    after15Seconds: await isRequestedAfter(1),
  };
  expect(areRequestedAfterError).toEqual({ after14Seconds: false, after15Seconds: true });
  expect(await isRequestedAfter(30)).toBe(false);
  stopAutoRefresh();
  expect(await isRequestedAfter(60)).toBe(false);
});

test("refreshes a roster that is only seconds old once the game has carried out the player's attack", async () => {
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockReturnValue(new Promise(() => undefined));
  for (const apiCall of ["getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, apiCall).mockResolvedValue(new ApiError());
  const page = new WarPageState();
  void page.refreshOnShow();
  void page.refreshOnShow();
  await vi.waitFor(() => expect(getFaction).toHaveBeenCalledTimes(1));
  // The first request is still running, but its response won't include the fight.
  recordGameAction();
  const stopAutoRefresh = page.startAutoRefresh();
  const ada = warController.getMember(11)!;
  const members = new Map([["11", { ...ada, status: { ...ada.status!, state: "Hospital" } }]]);
  getFaction.mockResolvedValue({ ...warController.factions[0]!, members });
  clock.step(1000);
  taskTicker.runDueTasks();
  await vi.waitFor(() => expect(warController.getMember(11)?.status?.state).toBe("Hospital"));
  stopAutoRefresh();
  await page.refreshOnShow();
  expect(getFaction).toHaveBeenCalledTimes(2);
});

test("refreshes a roster soon after each click in a fight, mostly with one request for each faction", async () => {
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(warController.factions[0]!);
  const getAttacks = vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  const getOwnProfile = vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({} as never);
  const stopAutoRefresh = new WarPageState().startAutoRefresh();
  for (let seconds = 0; seconds < 60; seconds++) {
    if (seconds % 5 < 2) recordGameAction();
    clock.step(1000);
    taskTicker.runDueTasks();
    await vi.waitFor(() => expect(warController.memberUpdater.isQuickUpdateRunning).toBe(false));
  }
  stopAutoRefresh();
  expect({
    factionRequests: getFaction.mock.calls.length,
    attackListRequests: getAttacks.mock.calls.length,
    ownProfileRequests: getOwnProfile.mock.calls.length,
  }).toEqual({ factionRequests: 25, attackListRequests: 2, ownProfileRequests: 2 });
});

test("refreshes a fought enemy's faction beside the game at once, and all factions more rarely", async () => {
  const [foughtFaction] = warController.factions;
  const otherFaction = { ...foughtFaction!, ID: 6, members: new Map([["21", warController.members[0]!]]) };
  runInAction(() => Object.assign(warController, { factions: [foughtFaction, otherFaction] }));
  const getFaction = vi
    .spyOn(ApiCallsV1, "getFaction")
    .mockImplementation(async (id) => (id === "6" ? otherFaction : foughtFaction!));
  for (const apiCall of ["getAttacks", "getOwnProfileBasic", "getOwnPersonalStats"] as const)
    vi.spyOn(ApiCallsV1, apiCall).mockResolvedValue(new ApiError());
  const stopAutoRefresh = new WarPageState().startAutoRefresh();
  await vi.waitFor(() => expect(getFaction).toHaveBeenCalledTimes(2));
  const countRequestsInTwentySeconds = async (gamePath: string) => {
    registerMock("WebViewProvider", { isBrowserOnScreen: true, currentTabUrl: () => getGameUrl(gamePath) });
    getFaction.mockClear();
    for (let seconds = 0; seconds < 20; seconds++) {
      clock.step(1000);
      recordGameAction();
      taskTicker.runDueTasks();
      await vi.waitFor(() => expect(warController.memberUpdater.isQuickUpdateRunning).toBe(false));
    }
    const requestedIds = getFaction.mock.calls.map(([id]) => id);
    return ["5", "6"].map((id) => requestedIds.filter((one) => one === id).length);
  };
  // The first click only starts the fight.
  expect(await countRequestsInTwentySeconds("page.php?sid=attack&user2ID=11")).toEqual([19, 1]);
  expect(await countRequestsInTwentySeconds("item.php")).toEqual([1, 1]);
  stopAutoRefresh();
});

test("refreshes a roster beside the game after a single click in a fight, as somebody else may have won it", async () => {
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(warController.factions[0]!);
  for (const apiCall of ["getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, apiCall).mockResolvedValue(new ApiError());
  const currentTabUrl = () => getGameUrl("page.php?sid=attack&user2ID=14");
  registerMock("WebViewProvider", { isBrowserOnScreen: true, currentTabUrl });
  const stopAutoRefresh = new WarPageState().startAutoRefresh();
  await vi.waitFor(() => expect(getFaction).toHaveBeenCalledOnce());
  clock.step(3000);
  recordGameAction();
  clock.step(1000);
  taskTicker.runDueTasks();
  expect(warController.memberUpdater.isQuickUpdateRunning).toBe(false);
  clock.step(1000);
  taskTicker.runDueTasks();
  expect(warController.memberUpdater.isQuickUpdateRunning).toBe(true);
  stopAutoRefresh();
});

test("loads battle scores on return to the roster after the player has enabled them", async () => {
  for (const apiCall of ["getFaction", "getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, apiCall).mockResolvedValue(new ApiError());
  const ensureFresh = vi.fn(async () => 0);
  registerMock("FFScouterCacheController", { ensureFresh, get: () => undefined });
  const page = new WarPageState();
  await page.refreshOnShow();
  expect(ensureFresh).not.toHaveBeenCalled();
  the("SettingsProvider").preferFFScouterOverEstimated = true;
  await page.refreshOnShow();
  expect(ensureFresh).toHaveBeenCalledWith([11, 12, 13, 14]);
});

test("keeps refreshing the roster during a long full update", async () => {
  const getFaction = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(warController.factions[0]!);
  for (const apiCall of ["getAttacks", "getOwnProfileBasic", "getOwnPersonalStats"] as const)
    vi.spyOn(ApiCallsV1, apiCall).mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockReturnValue(new Promise(() => undefined));
  const page = new WarPageState();
  void page.updateFilteredMembersFully();
  const stopAutoRefresh = page.startAutoRefresh();
  await vi.waitFor(() => expect(warController.memberUpdater.displayedRefreshRun).not.toBeNull());
  clock.step(60_000);
  taskTicker.runDueTasks();
  await vi.waitFor(() => expect(getFaction).toHaveBeenCalledTimes(2));
  stopAutoRefresh();
  expect(warController.memberUpdater.displayedRefreshRun).toMatchObject({ isStopped: false });
  warController.memberUpdater.stopDisplayedRefreshRuns();
});

test("explains on the first visit and on quick updates that the sort order needs a full update", async () => {
  warController.sortTargets("bounty");
  vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(warController.factions[0]!);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ status: { state: "Okay" } } as never);
  const page = new WarPageState();
  await page.refreshOnShow();
  const expectedHint =
    "our current SORT selection (Bounty Amount) requires a FULL UPDATE (LONG-PRESS) to retrieve the necessary details!";
  expect(toasts).toEqual([`Y${expectedHint}`]);
  await page.runQuickUpdateAndShowResult();
  expect(toasts[1]).toBe("Fetching information, please wait...");
  expect(toasts[2]!.split("\n\n")).toEqual([
    "Successfully updated 4 war targets!",
    "A quick update was performed (only stats, state and online status).",
    `NOTE: y${expectedHint}`,
  ]);
});

test("shows all members again with one tap when filters hide everybody", async () => {
  warController.setOnlineFilter(2);
  warController.changeSettings({ filtersEnabled: true, levelRange: { start: 90, end: 100 } });
  render(
    <WarRoster
      scroller={document.body}
      onAddFaction={() => undefined}
      onTurnOffFilters={warController.turnOffAllFilters}
    />,
  );
  screen.getByText("None of 4 members passes your filters.");
  fireEvent.click(screen.getByRole("button", { name: "Show all" }));
  expect(getCardNames()).toHaveLength(4);
  // Switches on a filter that has no effect, because the user's location isn't known yet.
  act(() => warController.setCountryFilterActive(true));
  expect(getCardNames()).toHaveLength(4);
  await act(() => warController.filterFaction(5));
  expect(getCardNames()).toHaveLength(0);
  fireEvent.click(screen.getByRole("button", { name: "Show them" }));
  await vi.waitFor(() => expect(getCardNames()).toHaveLength(4));
});

test("treats members as available once their hospital time is over, before the game reports it", () => {
  warController.setOkayRedFilter(1);
  render(
    <WarRoster
      scroller={document.body}
      onAddFaction={() => undefined}
      onTurnOffFilters={warController.turnOffAllFilters}
    />,
  );
  const advanceClock = (seconds: number) => {
    clock.step(seconds * 1000);
    act(() => taskTicker.runDueTasks());
    return getCardNames();
  };
  expect([advanceClock(94), advanceClock(1)]).toEqual([
    ["Ada", "Cy", "Di"],
    ["Ada", "Bo", "Cy", "Di"],
  ]);
  screen.getByText("OUT");
  // Simulates a clock that is set back.
  expect(advanceClock(-50)).toEqual(["Ada", "Cy", "Di"]);
});
