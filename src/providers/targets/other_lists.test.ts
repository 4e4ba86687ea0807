import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { UserListResponse } from "../../models/api_v2/user_responses.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { parsePlayerBackupsOrEmpty } from "../kept_players/players_backup.ts";
import { PlayerNotesController } from "../notes/player_notes_controller.ts";
import { UserController } from "../user_controller.ts";
import { fetchGameTargetList, mergeGameTargetList } from "./game_target_list.ts";
import { compareTargetsWithOvik, sendTargetsToOvik } from "./ovik_targets.ts";
import { TargetsProvider } from "./targets_provider.ts";

const createTarget = (json: object) => TargetModel.fromJson(readJsonObject(JSON.stringify(json)));
let platform: TestPlatform;
let notes: PlayerNotesController;
const sendHttpRequest = vi.fn();
const getAttacks = vi.spyOn(ApiCallsV1, "getAttacks");
const getTarget = vi.spyOn(ApiCallsV1, "getTarget");
beforeEach(async () => {
  platform = await createTestPlatform();
  platform.http.request = sendHttpRequest;
  registerAndInitInstance("UserController", new UserController()).apiKey = "a+b";
  notes = registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  getAttacks.mockResolvedValue({ attacks: null });
  getTarget.mockImplementation(async (id) => createTarget({ player_id: Number(id), name: `P${id}` }));
});
afterEach(() => platform.end());

async function createProviderWith(...ids: string[]) {
  const targets = new TargetsProvider();
  for (const id of ids) await targets.addTarget({ attacks: null }, id);
  return targets;
}
const getIds = ({ targets }: TargetsProvider) => targets.map(({ playerId }) => playerId).sort();

test("replaces the list with a backup only after a successful fetch, and keeps targets added meanwhile", async () => {
  const targets = await createProviderWith("1", "2");
  await notes.setPlayerNote("2", "mine", "red");
  const backup = [2, 3].map((id) => ({ id, notes: "", notesColor: "" }));
  getAttacks.mockResolvedValueOnce(new ApiError({ errorId: 8 }));
  expect(await targets.importTargets(backup, true)).toBeInstanceOf(ApiError);
  getTarget.mockResolvedValueOnce(new ApiError()).mockResolvedValueOnce(new ApiError());
  await targets.importTargets(backup, true);
  expect(getIds(targets)).toEqual([1, 2]);

  const run = targets.importTargets(backup, true);
  await targets.addTarget({ attacks: null }, "9");
  expect(await run).toMatchObject({ updatedCount: 2, failedCount: 0 });
  expect(getIds(targets)).toEqual([2, 3, 9]);
  expect(notes.getNoteForPlayer("2")?.note).toBe("mine");
});

test("imports the note of a target that is being refreshed", async () => {
  const targets = await createProviderWith("1");
  getTarget.mockImplementationOnce(async () => {
    await new Promise((done) => setTimeout(done, 50));
    return createTarget({ player_id: 1 });
  });
  const refreshed = targets.updateTarget(1);
  expect(await targets.importTargets([{ id: 1, notes: "Easy", notesColor: "green" }])).toMatchObject({
    updatedCount: 1,
  });
  await refreshed;
  expect(notes.getNoteForPlayer("1")?.note).toBe("Easy");
});

test("keeps the user's own notes when importing a backup, and adds missing ones", async () => {
  const targets = await createProviderWith("1");
  await notes.setPlayerNote("1", "Now in hospital until May", "red");
  await notes.setPlayerNote("3", "Helped me", "");
  // Only marked with a color.
  await notes.setPlayerNote("4", "", "orange");
  const backup = [
    { id: 1, notes: "Strong", notesColor: "green" },
    { id: 2, notes: "Easy", notesColor: "" },
    // A player who isn't in the list yet.
    { id: 3, notes: "Attacks everybody", notesColor: "red" },
    { id: 4, notes: "Sleeps at noon", notesColor: "green" },
  ];
  const getNoteTexts = () => ["1", "2", "3", "4"].map((id) => notes.getNoteForPlayer(id)?.note);
  const expectedTexts = ["Now in hospital until May", "Easy", "Helped me", "Sleeps at noon"];
  await targets.importTargets(backup);
  expect(getNoteTexts()).toEqual(expectedTexts);
  expect(notes.getNoteForPlayer("4")?.color).toBe("orange");
  await targets.importTargets(backup, true);
  expect(getNoteTexts()).toEqual(expectedTexts);
});

test("stops an import when the list is cleared or the user changes, and ignores the former user's fights", async () => {
  const targets = await createProviderWith("1");
  const backup = [2, 3, 4].map((id) => ({ id, notes: "", notesColor: "" }));
  const attack = { attackerId: "7", defenderId: 2, respectGain: 3, result: "HOSPITALIZED" };
  getAttacks.mockResolvedValueOnce({ attacks: new Map([["1", attack as never]]) });
  const targetResponses = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  getTarget.mockImplementation(async (id) => {
    await targetResponses[Number(id) - 2]!.promise;
    return createTarget({ player_id: Number(id) });
  });
  const waitForRefresh = (id: number) =>
    vi.waitFor(() => expect(targets.playerRefresher.getStatus(id)).toBe("running"));
  const user = the("UserController");
  const signInAs = (playerId: number) => {
    runInAction(() => Object.assign(user, { playerId }));
    targets.stopRefreshAndImport();
  };
  signInAs(7);
  const run = targets.importTargets(backup);
  await waitForRefresh(2);
  signInAs(8);
  targetResponses[0]!.resolve();
  expect(await run).toMatchObject({ isStopped: true });
  await vi.waitFor(() => expect(targets.findTarget(2)).toMatchObject({ respectGain: -1 }));

  const secondImport = targets.importTargets(backup.slice(1));
  await waitForRefresh(3);
  await targets.wipeAllTargets();
  targetResponses[1]!.resolve();
  expect(await secondImport).toMatchObject({ isStopped: true });
  await vi.waitFor(() => expect(targets.playerRefresher.getStatus(3)).toBe("failed"));
  expect(getIds(targets)).toEqual([]);
});

test.each([
  ["[]", 0],
  ['{"target_backup":[{"id":"7","notes":"","notes_color":""}]}', 0],
  ['{"target_backup":[{"id":7,"notes":""}]}', 0],
  ['{"target_backup":[{"id":7,"notes":null,"notes_color":"pink"}]}', 1],
])("reads the backup %s as %d targets", (text, count) =>
  expect(parsePlayerBackupsOrEmpty("target_backup", text)).toHaveLength(count),
);

const createListEntry = (id: number, faction: number, state = "Okay") => ({
  id,
  name: `New${id}`,
  level: 40,
  faction_id: faction,
  last_action: { status: "Online", timestamp: 5, relative: "now" },
  status: { description: state, details: null, state, until: state === "Hospital" ? "99" : null },
});
const createListPage = (...entries: object[]) =>
  UserListResponse.fromJson(readJsonObject(JSON.stringify({ list: entries, _metadata: { links: {} } })));

test("keeps the fields that the game's own list lacks", () => {
  const life = { current: 5, maximum: 9 };
  const faction = { faction_id: 3, faction_name: "Fox", position: "Lead" };
  const oldFields = { name: "Old", respectGain: 2.5, life, faction };
  const knownTargets = [
    createTarget({ player_id: 1 }),
    createTarget({ ...oldFields, player_id: 2 }),
    createTarget({ ...oldFields, player_id: 3 }),
  ];
  const { list } = createListPage(createListEntry(3, 4, "Hospital"), createListEntry(2, 3), createListEntry(8, 0));
  const mergedTargets = mergeGameTargetList(list, knownTargets);
  expect(mergedTargets.map(({ playerId }) => playerId)).toEqual([3, 2, 8, 1]);
  const keptFields = { respectGain: 2.5, life };
  expect(mergedTargets[0]).toMatchObject({
    ...keptFields,
    name: "New3",
    hospitalSort: 99,
    faction: { factionName: null },
  });
  expect(mergedTargets[1]).toMatchObject({
    ...keptFields,
    hospitalSort: 0,
    faction: { factionName: "Fox", position: "Lead" },
  });
  expect(mergedTargets[2]).toMatchObject({ respectGain: -1, hasFaction: false, life: null });
});

test("fetches the game's list page by page, and returns null if a page fails", async () => {
  const getListPage = vi.spyOn(ApiCallsV2, "getUserTargetsList_v2");
  const fullPage = createListPage(...Array.from({ length: 50 }, (_, n) => createListEntry(n + 1, 0)));
  getListPage.mockImplementation(async (offset) => (offset < 100 ? fullPage : createListPage(createListEntry(999, 0))));
  const reportedCounts: number[] = [];
  expect(
    await fetchGameTargetList(
      (count) => reportedCounts.push(count),
      () => true,
    ),
  ).toHaveLength(101);
  expect([reportedCounts, getListPage.mock.calls]).toEqual([
    [50, 100, 101],
    [[0], [50], [100]],
  ]);
  getListPage.mockResolvedValue(fullPage);
  expect(
    await fetchGameTargetList(
      () => undefined,
      () => true,
    ),
  ).toHaveLength(500);
  getListPage.mockResolvedValueOnce(fullPage).mockResolvedValue(new ApiError());
  expect(
    await fetchGameTargetList(
      () => undefined,
      () => true,
    ),
  ).toBeNull();
});

const mockResponse = (status: number, body: string) =>
  sendHttpRequest.mockResolvedValueOnce({
    status,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: new TextEncoder().encode(body),
  });

test("compares the Ovik site's list with the app's, and sends all of the app's targets", async () => {
  const targets = await createProviderWith("1", "2");
  await notes.setPlayerNote("2", "x".repeat(129), "orange");
  mockResponse(
    200,
    '{"targets":{"7":{"name":"Seven","note":null,"color":3},"2":{"name":"P2","note":"Hi","color":1},"../x":{}}}',
  );
  const rows = await compareTargetsWithOvik(targets.targets);
  expect(sendHttpRequest.mock.lastCall![0].url).toContain("/api/v1/targets/export/?key=a%2Bb");
  expect(rows).toMatchObject([
    { id: "7", ovikNote: { note: "", ovikColor: 3 }, localNote: null },
    { id: "2", ovikNote: { note: "Hi", ovikColor: 1 }, localNote: { ovikColor: 2 } },
    { id: "1", ovikNote: null, localNote: { note: "", ovikColor: 0 } },
  ]);
  mockResponse(200, '{"message":"You added 1 targets"}');
  expect(await sendTargetsToOvik(rows as never)).toMatchObject({
    success: true,
    text: expect.stringContaining("overwritten"),
  });
  const note = "x".repeat(127);
  expect(JSON.parse(sendHttpRequest.mock.lastCall![0].body)).toEqual({
    targets: { 1: { note: "", color: 0 }, 2: { note, color: 2 } },
    key: "a+b",
  });
});

test.each([
  [404, "Player not found", "Do you have an account there?"],
  [500, "oops", "Error code: 500"],
  [200, "<html>", "There was a problem contacting Ovik"],
  [200, "{}", "There was a problem contacting Ovik"],
  [200, '{"error":"Incorrect key"}', "There was a problem contacting Ovik"],
])("explains an unusable response of the Ovik site: %d %s", async (status, body, problem) => {
  mockResponse(status, body);
  expect(await compareTargetsWithOvik([])).toEqual({ problem: expect.stringContaining(problem) });
  mockResponse(status, body);
  expect((await sendTargetsToOvik([])).success).toBe(false);
});
