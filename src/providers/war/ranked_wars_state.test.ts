/*
 * Checks how ranked wars are parsed, split into tabs, ordered and searched, using a fixed reply
 * instead of the network. Both fetch tests turn `responseText` into a `RankedWarsModel` and return
 * it from a spy on `ApiCallsV1.getRankedWars`, which must be in place before `fetchWars` runs.
 * Each test gets its own platform, because the state reads and writes its sort orders through
 * `prefs`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { RankedWarsModel } from "../../models/chaining/ranked_wars_model.ts";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { parseSorts, RankedWarsState, type WarStatus } from "./ranked_wars_state.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await platform.end();
});

// An order that the tab doesn't offer, such as progress for upcoming wars, becomes that tab's
// default, and the later of two entries for one tab wins. Entries with no order, an extra part or
// an unknown tab are skipped.
test.each([
  ["active#timeAsc-upcoming#timeAsc-finished#timeDes", "timeAsc timeAsc timeDes"],
  ["upcoming#progressAsc-active#bogus", "progressDes timeDes timeDes"],
  ["finished#timeAsc-finished#timeDes", "progressDes timeDes timeDes"],
  ["active-upcoming#timeAsc#x--soon#timeAsc", "progressDes timeDes timeDes"],
])("parses the stored orders %s as %s", (text, expected) => {
  expect(Object.values(parseSorts(text)).join(" ")).toBe(expected);
});

const now = 1000;
/**
 * Faction ids are the war's id followed by 1 or 2, so war 3 is fought by 31 and 32.
 */
const createWarJson = (id: number, names: [string, string], scores: [number, number], times: string) =>
  `"${id}":{"factions":{"${id}1":{"name":"${names[0]}","score":${scores[0]}},"${id}2":{"name":"${names[1]}","score":${scores[1]}}},"war":{${times},"target":100}}`;
/**
 * War 6 has no `end`, so it gets no status and shows up in no tab, yet it counts among the stored
 * wars.
 */
const responseText = `{"rankedwars":{${[
  createWarJson(5, ["Fox &amp; Thistle", "B"], [10, 20], '"start":900,"end":0'),
  createWarJson(4, ["C", "D"], [90, 0], '"start":800,"end":0'),
  createWarJson(3, ["Ours", "E"], [0, 0], '"start":990,"end":0'),
  createWarJson(2, ["F", "G"], [0, 0], '"start":1001,"end":0'),
  createWarJson(1, ["H", "I"], [120, 0], '"start":1,"end":500'),
  createWarJson(6, ["J", "K"], [0, 0], '"start":900'),
].join()}}}`;

test("lists wars by status, the user's own war separately, and finds factions by their displayed name", async () => {
  vi.spyOn(ApiCallsV1, "getRankedWars").mockResolvedValue(RankedWarsModel.fromJson(readJsonObject(responseText)));
  const state = new RankedWarsState();
  await state.fetchWars();
  const formatWarList = (status: WarStatus) => {
    state.selectStatus(status);
    const { ownWar, otherWars } = state.getShownOwnAndOtherWars(31, now);
    return `${ownWar?.[0] ?? ""}|${otherWars.map(([id]) => id).join(" ")}`;
  };
  expect([formatWarList("active"), formatWarList("upcoming"), formatWarList("finished")]).toEqual([
    "3|4 5",
    "|2",
    "|1",
  ]);
  state.selectStatus("active");
  state.setSortOfSelectedStatus("timeDes");
  expect(formatWarList("active")).toBe("3|5 4");
  // The setter doesn't wait for the write, so the stored text is polled.
  await vi.waitFor(async () =>
    expect(await prefs.getRankerWarSortPerTab()).toBe("active#timeDes-upcoming#timeAsc-finished#timeAsc"),
  );
  // Faction 11 has no enemy because its war ended at 500.
  expect([31, 21, 11].map((faction) => state.findEnemyFaction(faction, now)?.name)).toEqual(["E", "G", undefined]);
  // The search hides the user's own war too if it doesn't match.
  state.setSearchText("fox & THIS ");
  expect(formatWarList("active")).toBe("|5");
});

test("keeps the wars when a fetch fails, and reports the error", async () => {
  const getRankedWars = vi.spyOn(ApiCallsV1, "getRankedWars").mockResolvedValue(new ApiError({ errorId: 5 }));
  const state = new RankedWarsState();
  await state.fetchWars();
  expect([state.warsById, state.lastError?.errorId]).toEqual([null, 5]);
  getRankedWars.mockResolvedValue(RankedWarsModel.fromJson(readJsonObject(responseText)));
  await state.fetchWars();
  // A later failure sets only the error; the six wars stay.
  getRankedWars.mockResolvedValue(new ApiError({ errorId: 9 }));
  await state.fetchWars();
  expect([state.warsById?.size, state.lastError?.errorId]).toEqual([6, 9]);
});
