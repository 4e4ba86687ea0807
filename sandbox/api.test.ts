/*
 * Plays requests against an in-process API backed by a simulated game world, and checks that the
 * app's own record classes can read the replies. The tests share one `World`, kept in a temporary
 * folder, and one stopped clock. `callApi` builds the address and credentials for a numbered
 * player and returns the parsed reply, which a record's `fromJson` then reads. Because world and
 * clock are shared, a test that moves time or changes a world setting puts it back at its end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { MarketItemMarketResponse, UserItemMarketResponse } from "../src/models/api_v2/market_responses.ts";
import {
  UserCalendarResponse,
  UserListResponse,
  UserOrganizedCrimeResponse,
  UserVirus,
  ZendraCalendarResponse,
} from "../src/models/api_v2/user_responses.ts";
import { AppWidgetApiModel } from "../src/models/appwidget/appwidget_api_model.ts";
import { AttackModel } from "../src/models/chaining/attack_model.ts";
import { BarsStatusCooldownsModel } from "../src/models/chaining/bars_status_cooldowns_model.ts";
import { ChainModel } from "../src/models/chaining/chain_model.ts";
import { RankedWarsModel } from "../src/models/chaining/ranked_wars_model.ts";
import { TargetModel } from "../src/models/chaining/target_model.ts";
import { CompanyEmployees } from "../src/models/company/company_employees.ts";
import { ZendraEducationModel } from "../src/models/education/zendra_education_model.ts";
import { FactionAttacksModel } from "../src/models/faction/faction_attacks_model.ts";
import { FactionCrimesModel } from "../src/models/faction/faction_crimes_model.ts";
import { FactionModel } from "../src/models/faction/faction_model.ts";
import { FriendModel } from "../src/models/friends/friend_model.ts";
import { ItemsModel } from "../src/models/items/items_model.ts";
import { BasicProfileModel } from "../src/models/profile/basic_profile_model.ts";
import { OtherProfileAdapter } from "../src/models/profile/other_profile_kuvo.ts";
import { OwnPersonalStatsModel } from "../src/models/profile/own_personal_stats_model.ts";
import { OwnProfileBasic } from "../src/models/profile/own_profile_basic.ts";
import { OwnProfileExtended } from "../src/models/profile/own_profile_extended.ts";
import { OwnProfileMisc } from "../src/models/profile/own_profile_misc.ts";
import { UserPerksModel } from "../src/models/profile/user_perks_model.ts";
import { StockMarketModel } from "../src/models/stock_market/stock_market_model.ts";
import { StockMarketUserModel } from "../src/models/stock_market/stock_market_user_model.ts";
import { TravelModel } from "../src/models/travel/travel_model.ts";
import { StatsCalculator } from "../src/services/stats_calculator.ts";
import { clock } from "../src/utils/clock.ts";
import { type JsonObject, readJsonObject } from "../src/utils/exact_json.ts";
import { HtmlParser } from "../src/utils/html_parser.ts";
import { redirectLogTo } from "../src/utils/log.ts";
import { ApiServer } from "./api.ts";
import { getTotalStats } from "./subjects/gym.ts";
import { World } from "./world.ts";

/**
 * `Date.UTC` counts months from zero, so the second argument 4 means May. The value is in
 * milliseconds, the unit that `clock.stopAt` gets throughout these tests.
 */
const startMs = Date.UTC(2026, 4, 4, 12, 0, 0);
/**
 * `mkdtempSync` appends random characters to the prefix, so runs at the same time don't share a
 * world file.
 */
const stateFolder = mkdtempSync(join(tmpdir(), "kuvo-sandbox-"));
let world: World;
let api: ApiServer;

// The clock is stopped before the world is built from it, so that world creation doesn't depend on
// the real time of the test run.
beforeAll(() => {
  clock.stopAt(startMs);
  world = new World({ clock, file: join(stateFolder, "world.json") });
  api = new ApiServer(world);
});
afterAll(() => {
  clock.reset();
  rmSync(stateFolder, { recursive: true, force: true });
});

/** Sends a request. Each uses a new `ApiServer`, so that the rate limit doesn't apply. */
function callApi(address: string, player = 1): JsonObject {
  // The base address only makes the relative address parseable. No request goes over the network.
  const url = new URL(address, "http://api");
  const key = `KuvoLocalPlayer${player}`;
  // Version 1 reads the key from the query, version 2 from the authorization header. The header is
  // passed for both, but the server ignores it on version 1 paths.
  if (!url.pathname.startsWith("/v2/")) url.searchParams.set("key", key);
  api = new ApiServer(world);
  return readJsonObject(
    api.handleRequest(url.pathname, url.searchParams, `ApiKey ${key}`, "http://www.zendra.localhost:1"),
  );
}

/**
 * The limit is for the list in this request, the messages. The other selections return single
 * objects or values.
 */
const profileSelections =
  "/user/?selections=profile,bars,networth,cooldowns,notifications,travel,icons,money,education,messages&limit=25";
/**
 * Ends in an open `legacy=` so that a test can append a value. Left as it is, the world's own
 * setting decides the format; with `*` appended, each selection that has an old format uses it.
 */
const miscSelections =
  "/v2/user?selections=money,education,workstats,battlestats,jobpoints,properties,skills,bazaar,itemmarket&legacy=";

// Each address is paired with the record that the app reads it with. Every pair runs for several
// players and at several times, because the shape of a reply can depend on state, such as having
// no faction or no current flight.
test("returns responses that the app's records can read, for each player at any time", () => {
  const [, tobias] = world.state.players;
  const otherPlayerAddress = `/user/${tobias!.id}?selections=profile`;
  const recordReaders: [string, (reply: JsonObject) => unknown][] = [
    [
      "/user/?selections=profile,icons,bars,cooldowns,newevents,newmessages,travel,money&limit=0",
      AppWidgetApiModel.fromJson,
    ],
    ["/user/?selections=money,travel", TravelModel.fromJson],
    [profileSelections, OwnProfileExtended.fromJson],
    [otherPlayerAddress, BasicProfileModel.fromJson],
    [`${otherPlayerAddress},discord`, TargetModel.fromJson],
    [`${otherPlayerAddress},discord`, FriendModel.fromJson],
    ["/user/?selections=attacks", AttackModel.fromJson],
    ["/user/?selections=bars,profile,travel,cooldowns,money,icons", BarsStatusCooldownsModel.fromJson],
    ["/user/?selections=perks", UserPerksModel.fromJson],
    ["/user/?selections=stocks", StockMarketUserModel.fromJson],
    ["/user/?selections=personalstats&stat=xantaken,refills", OwnPersonalStatsModel.fromJson],
    ["/zendra/?selections=stocks", StockMarketModel.fromJson],
    ["/zendra/?selections=items", ItemsModel.fromJson],
    ["/zendra/?selections=education", ZendraEducationModel.fromJson],
    ["/zendra/?selections=rankedwars", RankedWarsModel.fromJson],
    [`/faction/${tobias!.faction}?selections=`, FactionModel.fromJson],
    ["/faction/77?selections=", FactionModel.fromJson],
    [`${miscSelections}`, OwnProfileMisc.fromJson],
    [`${miscSelections}*`, OwnProfileMisc.fromJson],
    [
      `/v2/user?selections=profile,personalstats,bazaar,faction,job,icons&id=${tobias!.id}&cat=all&legacy=`,
      OtherProfileAdapter.fromJson,
    ],
    ["/v2/user/itemmarket", UserItemMarketResponse.fromJson],
    ["/v2/user/list?cat=Targets&limit=50&offset=0&sort=ASC", UserListResponse.fromJson],
    ["/v2/user/organizedcrime", UserOrganizedCrimeResponse.fromJson],
    ["/v2/user/calendar", UserCalendarResponse.fromJson],
    ["/v2/zendra/calendar", ZendraCalendarResponse.fromJson],
    ["/v2/market/12/itemmarket", MarketItemMarketResponse.fromJson],
  ];
  // Collects logged errors, because some records log errors instead of throwing them.
  const loggedErrors: string[] = [];
  const stopLogging = redirectLogTo(({ text }) => loggedErrors.push(text));
  // The steps reach from the start to more than 16 days later, so that timed states can begin and
  // run out. An offset of 26 hours, for example, is 93,600,000 ms after the start.
  for (const hours of [0, 1, 9, 26, 50, 400]) {
    clock.stopAt(startMs + hours * 3_600_000);
    for (const player of [1, 2, 3, 4, 5]) {
      for (const [address, read] of recordReaders) {
        const reply = callApi(address, player);
        // Game errors arrive as ordinary JSON, which a lenient record might read without
        // complaint. The reply is therefore checked for an error before it is read.
        expect(reply.get("error"), `${address} for player ${player}`).toBeUndefined();
        expect(() => read(reply), `${address} for player ${player} after ${hours} hours`).not.toThrow();
      }
    }
  }
  stopLogging();
  expect(loggedErrors).toEqual([]);
  // Returns to the start time, since the checks below and the later tests expect it.
  clock.stopAt(startMs);
  // These run for player 1 alone, because they need a faction with access or a company. Player 3,
  // for instance, is refused faction attacks with code 7.
  for (const [address, read] of [
    ["/faction/?selections=attacks", FactionAttacksModel.fromJson],
    ["/faction/?selections=chain", ChainModel.fromJson],
    ["/company/?selections=employees", CompanyEmployees.fromJson],
  ] as const) {
    expect(() => read(callApi(address)), address).not.toThrow();
  }
  // A successful read alone wouldn't show whether any crimes arrived, so the number is checked
  // too.
  expect(FactionCrimesModel.fromJson(callApi("/faction/?selections=crimes", 2)).crimes?.size).toBe(2);
  expect(UserVirus.fromJson(callApi("/v2/user/virus").object("virus")).until).toBeGreaterThan(clock.getEpochSeconds());
});

test("returns the same data in the old and the new format", () => {
  const newFormatProfile = OwnProfileMisc.fromJson(callApi(miscSelections));
  const oldFormatProfile = OwnProfileMisc.fromJson(callApi(`${miscSelections}*`));
  expect(oldFormatProfile.money?.wallet).toBe(newFormatProfile.money?.wallet);
  expect(oldFormatProfile.workstats).toEqual(newFormatProfile.workstats);
  expect(oldFormatProfile.jobpoints).toEqual(newFormatProfile.jobpoints);
  // Turns each skill into text such as "hunting 12.5" and sorts the texts, so that a different
  // order in the two formats doesn't matter.
  const getSkillLevels = (misc: typeof newFormatProfile) =>
    misc.skills?.map(({ slug, level }) => `${slug} ${level}`).sort();
  // Checking the length first keeps two missing lists from passing as equal below.
  expect(getSkillLevels(oldFormatProfile)).toHaveLength(16);
  expect(getSkillLevels(oldFormatProfile)).toEqual(getSkillLevels(newFormatProfile));
  expect(oldFormatProfile.battlestats.effectiveTotal).toBeCloseTo(newFormatProfile.battlestats.effectiveTotal);
  // Switches the format through the world's setting instead of the request. Only money is listed,
  // so the reply must mix the old `money_onhand` with `workstats` at the top level.
  world.legacyFormatApiSelectionsCsv = "money";
  expect([...callApi(miscSelections).entries.keys()]).toEqual(expect.arrayContaining(["money_onhand", "workstats"]));
  world.legacyFormatApiSelectionsCsv = "";

  const [, tobias] = world.state.players;
  const profileAddress = `/v2/user?selections=profile,personalstats,bazaar,faction,job,icons&id=${tobias!.id}&legacy=`;
  // The second address ends in `legacy=profile`, so only that selection changes its format and the
  // others stay the same in both replies.
  const [newFormatPlayer, oldFormatPlayer] = [callApi(profileAddress), callApi(`${profileAddress}profile`)].map(
    (reply) => OtherProfileAdapter.fromJson(reply),
  );
  // Every field read from the new format must match, except two texts whose wording may differ
  // between the formats. Those need only be present here.
  expect(oldFormatPlayer).toMatchObject({
    ...newFormatPlayer,
    bountyText: expect.anything(),
    lastActionRelative: expect.anything(),
  });
  // The bounty text was exempt from the comparison above, so its content is checked here, after
  // `HtmlParser.fix` because it arrives as HTML.
  for (const { bountyText } of [newFormatPlayer!, oldFormatPlayer!]) {
    expect(HtmlParser.fix(bountyText!)).toContain(`for $250,000 : "Ate Mara's sandwich"`);
  }
});

test("returns the same data about a player in different responses", () => {
  for (const player of world.state.players.slice(0, 40)) {
    const profile = OtherProfileAdapter.fromJson(callApi(`/v2/user?selections=profile,personalstats&id=${player.id}`));
    const stats = profile.personalStats!;
    // The number of limits that a total reaches is the index of its range. A total of 30,000
    // reaches 2,000 and 25,000, which gives index 2, "20k - 250k". The labels overlap, but the
    // limits don't, so each total has exactly one expected label.
    const statsLimits = [2_000, 25_000, 250_000, 2_500_000, 25_000_000, 250_000_000];
    const statsRanges = ["< 2k", "2k - 25k", "20k - 250k", "200k - 2.5M", "2M - 25M", "20M - 250M", "> 200M"];
    const totalStats = getTotalStats(player);
    // The calculator estimates from crimes, level, networth and rank, without seeing the battle
    // stats. This holds only if the world gives each player public figures that fit the real
    // total.
    expect(StatsCalculator.calculateStats(stats.criminalOffenses, profile.level, stats.networth, profile.rank)).toBe(
      statsRanges[statsLimits.filter((step) => totalStats >= step).length],
    );
    if (!player.faction) continue;
    const member = FactionModel.fromJson(callApi(`/faction/${player.faction}?selections=`)).members.get(
      String(player.id),
    );
    expect(member?.status?.description).toBe(profile.statusDescription);
  }
  const basicProfile = OwnProfileBasic.fromJson(callApi("/user/?selections=profile,battlestats,bars"));
  expect(basicProfile).toMatchObject({ name: "MaraQuill", total: getTotalStats(world.state.players[0]!) });
});

test("refuses unknown ids and keys, missing permissions and too many requests", () => {
  const getErrorCode = (reply: JsonObject) => reply.object("error", null)?.int("code");
  // Each line provokes one refusal: an unknown key, an unknown player, private data of somebody
  // else, an unknown selection, a lack of faction access and an unknown path. The name
  // "constructor" is one that every plain object inherits, so it shows that selections are looked
  // up among own properties only.
  expect(getErrorCode(callApi("/user/?selections=profile", 9))).toBe(2);
  expect(getErrorCode(callApi("/user/1?selections=profile"))).toBe(6);
  expect(getErrorCode(callApi(`/user/${world.state.players[1]!.id}?selections=bars`))).toBe(7);
  expect(getErrorCode(callApi("/user/?selections=constructor"))).toBe(4);
  expect(getErrorCode(callApi("/faction/?selections=attacks", 3))).toBe(7);
  expect(getErrorCode(callApi("/v2/user/nothing"))).toBe(3);

  // The call times are stored in the server, so the requests below must all go through this one
  // instance instead of `callApi`.
  api = new ApiServer(world);
  const requestTravel = () =>
    api.handleRequest("/user/", new URLSearchParams("selections=travel&key=KuvoLocalPlayer1"), undefined, "");
  // Uses up the whole allowance of 100 calls. The clock stands still, so all of them fall into the
  // same minute.
  for (let n = 0; n < 100; n++) expect(requestTravel()).not.toContain("error");
  expect(requestTravel()).toBe('{"error":{"code":5,"error":"Too many requests"}}');
  // After 61 seconds the recorded calls lie outside the 60-second window, and the key works again.
  clock.step(61_000);
  expect(requestTravel()).not.toContain("error");
  clock.stopAt(startMs);
});

test("splits lists into pages that are linked", () => {
  const firstPage = callApi("/v2/user/list?cat=Targets&limit=50&offset=0&sort=ASC");
  const nextPageAddress = firstPage.object("_metadata").object("links").text("next");
  // The link is a complete address that carries just an offset. The pattern drops everything
  // before "/v2", and the category and limit are added again.
  const secondPage = callApi(`${nextPageAddress.replace(/^.*(?=\/v2)/, "")}&cat=Targets&limit=50`);
  const ids = [firstPage, secondPage].flatMap((reply) => reply.objectList("list").map((player) => player.int("id")));
  // No id may occur twice, and together the two pages must hold all targets. This works for up to
  // 100 targets, two pages of 50.
  expect(new Set(ids).size).toBe(ids.length);
  expect(ids.length).toBe(world.state.players[0]!.targets.length);
});
