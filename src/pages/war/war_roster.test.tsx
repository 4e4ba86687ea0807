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

const member = (name: string, level: number, state: string) => ({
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
    ["11", member("Ada", 50, "Okay")],
    ["12", member("Bo", 40, "Hospital")],
    ["13", member("Cy", 30, "Okay")],
    ["14", member("Di", 20, "Okay")],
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

const names = () => screen.queryAllByRole("article").map((card) => card.getAttribute("aria-label"));

test("switches answer before the game does, and an attack leads through whom the player sees", async () => {
  const never = new Promise<never>(() => undefined);
  for (const call of ["getFaction", "getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, call).mockReturnValue(never);
  render(
    <>
      <QuickFilters page={new WarPageState()} />
      <WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />
    </>,
  );
  expect(names()).toEqual(["Ada", "Bo", "Cy", "Di"]);
  const okay = screen.getByRole("button", { name: "Only who is okay" });
  fireEvent.click(okay);
  expect([names(), toasts]).toEqual([["Ada", "Cy", "Di"], ["Filters: okay"]]);

  fireEvent.click(screen.getByText("Cy"));
  await vi.waitFor(() => expect(openBrowserPreference).toHaveBeenCalled());
  expect(openBrowserPreference.mock.lastCall![2].chainingPayload).toMatchObject({
    attackIdList: ["13", "14"],
    warMembers: true,
  });

  fireEvent.click(okay);
  expect([names().length, toasts.at(-1)]).toEqual([4, "Showing all targets"]);

  act(() => war.changeSettings({ filtersEnabled: true, levelRange: { start: 99, end: 100 } }));
  fireEvent.click(okay);
  fireEvent.click(okay);
  expect([names(), toasts.at(-1)]).toEqual([[], "Filters: ranges"]);
});

test("whom the player pins stands apart above the others, whom they hide is gone until they take it back", async () => {
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  fireEvent.click(screen.getAllByText("Pin")[2]!);
  expect(names()).toEqual(["Cy", "Ada", "Bo", "Di"]);
  screen.getByText("UNPINNED");
  fireEvent.click(screen.getAllByText("Hide")[1]!);
  expect([names(), toasts]).toEqual([["Cy", "Bo", "Di"], ["Ada is hidden"]]);
  expect(war.hiddenMembers.map(({ name }) => name)).toEqual(["Ada"]);
});

test("cards are alike whatever is known of the enemy, and tell their faction where several are seen", async () => {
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

test("a roster that the player watches follows the game each minute, and sooner when it didn't tell all", async () => {
  const asked = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(war.factions[0]!);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ status: { state: "Okay" } } as never);
  const page = new WarPageState();
  const leave = page.follow();
  const after = async (seconds: number) => {
    clock.step(seconds * 1000);
    ticker.tick();
    await vi.waitFor(() => expect(war.updates.isQuickRunning).toBe(false));
    return asked.mock.calls.length;
  };
  expect([await after(0), await after(59), await after(1)]).toEqual([1, 1, 2]);
  // The game's first answer may set the clock right.
  expect([await after(-3600), await after(59), await after(1)]).toEqual([3, 3, 4]);
  asked.mockResolvedValueOnce(new ApiError());
  expect([await after(60), await after(29), await after(1), await after(30)]).toEqual([5, 5, 6, 6]);
  leave();
  expect(await after(60)).toBe(6);
});

test("who has just come to prefer battle scores sees them when they come back to the roster", async () => {
  for (const call of ["getFaction", "getAttacks", "getOwnProfileBasic"] as const)
    vi.spyOn(ApiCallsV1, call).mockResolvedValue(new ApiError());
  const ensureFresh = vi.fn(async () => 0);
  standIn("FFScouterCacheController", { ensureFresh, get: () => undefined });
  const page = new WarPageState();
  await page.show();
  expect(ensureFresh).not.toHaveBeenCalled();
  the("SettingsProvider").preferFFScouterOverEstimated = true;
  await page.show();
  expect(ensureFresh).toHaveBeenCalledWith([11, 12, 13, 14]);
});

test("a full update that takes long doesn't keep the roster from following the game", async () => {
  const asked = vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(war.factions[0]!);
  for (const call of ["getAttacks", "getOwnProfileBasic", "getOwnPersonalStats"] as const)
    vi.spyOn(ApiCallsV1, call).mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockReturnValue(new Promise(() => undefined));
  const page = new WarPageState();
  void page.updateFully();
  const leave = page.follow();
  await vi.waitFor(() => expect(war.updates.currentRun).not.toBeNull());
  clock.step(60_000);
  ticker.tick();
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
  leave();
  expect(war.updates.currentRun).toMatchObject({ isStopped: false });
  war.updates.stop();
});

test("an order by what only a full update brings says so at the first look and with each quick update", async () => {
  war.sortTargets("bounty");
  vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(war.factions[0]!);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(new ApiError());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ status: { state: "Okay" } } as never);
  const page = new WarPageState();
  await page.show();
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

test("who sees nobody gets everybody back with one tap, whatever left them out", async () => {
  war.setOnlineFilter(2);
  war.changeSettings({ filtersEnabled: true, levelRange: { start: 90, end: 100 } });
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  screen.getByText("None of 4 members passes your filters.");
  fireEvent.click(screen.getByRole("button", { name: "Show all" }));
  expect(names()).toHaveLength(4);
  // Where the player is hasn't been told yet.
  act(() => war.setCountryFilterActive(true));
  expect(names()).toHaveLength(4);
  await act(() => war.filterFaction(5));
  expect(names()).toHaveLength(0);
  fireEvent.click(screen.getByRole("button", { name: "Show them" }));
  await vi.waitFor(() => expect(names()).toHaveLength(4));
});

test("whom the hospital lets go can be hit from that moment on, before the game says so", () => {
  war.setOkayRedFilter(1);
  render(<WarRoster scroller={document.body} onAddFaction={() => undefined} onShowAll={war.showAll} />);
  const after = (seconds: number) => {
    clock.step(seconds * 1000);
    act(() => ticker.tick());
    return names();
  };
  expect([after(94), after(1)]).toEqual([
    ["Ada", "Cy", "Di"],
    ["Ada", "Bo", "Cy", "Di"],
  ]);
  screen.getByText("OUT");
  // The clock is set back.
  expect(after(-50)).toEqual(["Ada", "Cy", "Di"]);
});
