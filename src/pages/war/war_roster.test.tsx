import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register, the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { standIn } from "../../testing.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { QuickFilters } from "./quick_filters.tsx";
import { WarPageState } from "./war_page_state.ts";
import { WarRoster } from "./war_roster.tsx";

const now = 1_900_000_000;
const openBrowserPreference = vi.fn();
let platform: TestPlatform;
let war: WarController;
let toasts: string[];

const createMember = (name: string, level: number, state: string) => ({
  name,
  level,
  status: { state, description: state, color: state === "Okay" ? "green" : "red", until: now + 90 },
  last_action: { status: "Online", relative: "0 minutes ago" },
});

beforeEach(async () => {
  platform = await testPlatform();
  clock.stopAt(now * 1000);
  register("SettingsProvider", new SettingsProvider());
  register("UserController", new UserController());
  register("PlayerNotesController", new PlayerNotesController());
  register("ChainStatusController", new ChainStatusController());
  register("WebViewProvider", { openBrowserPreference } as never);
  const members = new Map([
    ["11", createMember("Ada", 50, "Okay")],
    ["12", createMember("Bo", 40, "Hospital")],
    ["13", createMember("Cy", 30, "Okay")],
    ["14", createMember("Di", 20, "Okay")],
  ]);
  await prefs.setWarFactions([writeJson({ ID: 5, name: "Fox &amp; Thistle", leader: 13, members })]);
  war = register("WarController", new WarController());
  await war.loaded;
  toasts = recordToasts(({ text }) => text);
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
  const never = new Promise<never>(() => undefined);
  for (const call of ["getFaction", "getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, call).mockReturnValue(never);
  render(
    <>
      <QuickFilters page={new WarPageState()} />
      <WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />
    </>,
  );
  expect(getCardNames()).toEqual(["Ada", "Bo", "Cy", "Di"]);
  const okay = screen.getByRole("button", { name: "Only who is okay" });
  fireEvent.click(okay);
  expect([getCardNames(), toasts]).toEqual([["Ada", "Cy", "Di"], ["Filters: okay"]]);

  fireEvent.click(screen.getByText("Cy"));
  await vi.waitFor(() => expect(openBrowserPreference).toHaveBeenCalled());
  expect(openBrowserPreference.mock.lastCall![2].chainingPayload).toMatchObject({
    attackIdList: ["13", "14"],
    warMembers: true,
  });

  fireEvent.click(okay);
  expect([getCardNames().length, toasts.at(-1)]).toEqual([4, "Showing all targets"]);

  act(() => war.changeSettings({ filtersEnabled: true, levelRange: { start: 99, end: 100 } }));
  fireEvent.click(okay);
  fireEvent.click(okay);
  expect([getCardNames(), toasts.at(-1)]).toEqual([[], "Filters: ranges"]);
});

test("shows pinned members above the others, and hides members until the player restores them", async () => {
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  fireEvent.click(screen.getAllByText("Pin")[2]!);
  expect(getCardNames()).toEqual(["Cy", "Ada", "Bo", "Di"]);
  screen.getByText("UNPINNED");
  fireEvent.click(screen.getAllByText("Hide")[1]!);
  expect([getCardNames(), toasts]).toEqual([["Cy", "Bo", "Di"], ["Ada is hidden"]]);
  expect(war.hiddenMembers.map(({ name }) => name)).toEqual(["Ada"]);
});

test("keeps the card's layout when data is missing, and shows the faction's name only if there are several", async () => {
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  const card = () => within(screen.getByRole("article", { name: "Ada" }));
  const rows = () => [...screen.getByRole("article", { name: "Ada" }).querySelectorAll(".pc-row:not(button)")];
  const bare = rows().length;
  expect(rows()[1]!.textContent).toContain("R: unk / FF: unk");
  card().getByText("unk stats");
  act(() => war.changeMember(11, (ada) => ({ ...ada, statsEstimated: "2M - 25M", respectGain: 2, fairFight: 3 })));
  card().getByText(/2M - 25M/);
  expect([rows()[1]!.textContent, rows().length]).toEqual([expect.stringContaining("R: 2.00 / FF: 3.00"), bare]);
  expect(card().queryByText("Fox & Thistle")).toBeNull();
  const other = { ...war.factions[0]!, ID: 6, members: new Map() };
  act(() => runInAction(() => Object.assign(war, { factions: [...war.factions, other] })));
  card().getByText("Fox & Thistle");
  await act(() => war.filterFaction(6));
  expect(card().queryByText("Fox & Thistle")).toBeNull();
});

test("refreshes a visible roster every minute, and sooner after an incomplete update", async () => {
  const asked = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(war.factions[0]!);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ status: { state: "Okay" } } as never);
  const page = new WarPageState();
  const leave = page.startAutoRefresh();
  const advance = async (seconds: number) => {
    clock.step(seconds * 1000);
    ticker.tick();
    await vi.waitFor(() => expect(war.updates.isQuickRunning).toBe(false));
    return asked.mock.calls.length;
  };
  expect([await advance(0), await advance(59), await advance(1)]).toEqual([1, 1, 2]);
  // The first response of the game may correct the clock.
  expect([await advance(-3600), await advance(59), await advance(1)]).toEqual([3, 3, 4]);
  asked.mockResolvedValueOnce(new ApiError());
  expect([await advance(60), await advance(29), await advance(1), await advance(30)]).toEqual([5, 5, 6, 6]);
  leave();
  expect(await advance(60)).toBe(6);
});

test("loads battle scores on return to the roster after the player has enabled them", async () => {
  for (const call of ["getFaction", "getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, call).mockResolvedValue(new ApiError());
  const ensureFresh = vi.fn(async () => 0);
  standIn("FFScouterCacheController", { ensureFresh, get: () => undefined });
  const page = new WarPageState();
  await page.refreshOnShow();
  expect(ensureFresh).not.toHaveBeenCalled();
  the("SettingsProvider").preferFFScouterOverEstimated = true;
  await page.refreshOnShow();
  expect(ensureFresh).toHaveBeenCalledWith([11, 12, 13, 14]);
});

test("keeps refreshing the roster during a long full update", async () => {
  const asked = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(war.factions[0]!);
  for (const call of ["getAttacks", "getOwnProfileBasic", "getOwnPersonalStats"] as const)
    vi.spyOn(ApiCallsV1, call).mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockReturnValue(new Promise(() => undefined));
  const page = new WarPageState();
  void page.updateFully();
  const leave = page.startAutoRefresh();
  await vi.waitFor(() => expect(war.updates.currentRun).not.toBeNull());
  clock.step(60_000);
  ticker.tick();
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
  leave();
  expect(war.updates.currentRun).toMatchObject({ isStopped: false });
  war.updates.stop();
});

test("explains on the first visit and on quick updates that the sort order needs a full update", async () => {
  war.sortTargets("bounty");
  vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(war.factions[0]!);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ status: { state: "Okay" } } as never);
  const page = new WarPageState();
  await page.refreshOnShow();
  const hint =
    "our current SORT selection (Bounty Amount) requires a FULL UPDATE (LONG-PRESS) to retrieve the necessary details!";
  expect(toasts).toEqual([`Y${hint}`]);
  await page.updateQuickly();
  expect(toasts[1]).toBe("Fetching information, please wait...");
  expect(toasts[2]!.split("\n\n")).toEqual([
    "Successfully updated 4 war targets!",
    "A quick update was performed (only stats, state and online status).",
    `NOTE: y${hint}`,
  ]);
});

test("shows all members again with one tap when filters hide everybody", async () => {
  war.setOnlineFilter(2);
  war.changeSettings({ filtersEnabled: true, levelRange: { start: 90, end: 100 } });
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  screen.getByText("None of 4 members passes your filters.");
  fireEvent.click(screen.getByRole("button", { name: "Show all" }));
  expect(getCardNames()).toHaveLength(4);
  // The player's location isn't known yet, so this filter has no effect.
  act(() => war.setCountryFilterActive(true));
  expect(getCardNames()).toHaveLength(4);
  await act(() => war.filterFaction(5));
  expect(getCardNames()).toHaveLength(0);
  fireEvent.click(screen.getByRole("button", { name: "Show them" }));
  await vi.waitFor(() => expect(getCardNames()).toHaveLength(4));
});

test("treats members as available once their hospital time is over, before the game reports it", () => {
  war.setOkayRedFilter(1);
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  const advance = (seconds: number) => {
    clock.step(seconds * 1000);
    act(() => ticker.tick());
    return getCardNames();
  };
  expect([advance(94), advance(1)]).toEqual([
    ["Ada", "Cy", "Di"],
    ["Ada", "Bo", "Cy", "Di"],
  ]);
  screen.getByText("OUT");
  // The clock is set back.
  expect(advance(-50)).toEqual(["Ada", "Cy", "Di"]);
});
