/*
 * Runs the friends list against a mocked game API and checks what is shown, stored and reported
 * when friends are added, imported, sorted or restored. `loadFriends` fills the storage and waits
 * for the provider, and the spies on `ApiCallsV1` decide how the game answers. Tests about pacing
 * stop the clock and let `measureRequestTimes` move it second by second. Tests about interruption
 * hold one response open with a promise that they resolve later. The app is created anew before
 * each test, so lists and notes don't carry over.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { targetModelFromJson } from "../../models/chaining/target_model.ts";
import { FactionModel } from "../../models/faction/faction_model.ts";
import { FriendModel } from "../../models/friends/friend_model.ts";
import type { ConnectionState } from "../../platform/host_connection.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { type JsonWritable, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { recordToasts, stubSessionStorage } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { showToastIfImportInterrupted } from "../kept_players/interrupted_import.ts";
import { parsePlayerBackupsOrEmpty, updateNoteCopiesAndCreateBackupText } from "../kept_players/players_backup.ts";
import type { AddFriendsFromFactionResult } from "./faction_import.ts";

/**
 * The empty `faction` matters: the provider turns a response without that field into an error.
 * `more` is spread last, so a test can override any default, such as the name or the faction.
 */
const createFriend = (id: number, more: Record<string, JsonWritable> = {}) =>
  FriendModel.fromJson(readJsonObject(writeJson({ player_id: id, name: `P${id}`, level: id, faction: {}, ...more })));
const createStoredFriend = (id: number, more = {}) => writeJson(FriendModel.toJson(createFriend(id, more)));
/**
 * The import waits and tries again after this error, whereas a plain `new ApiError()` makes it
 * count the member as failed after a single request.
 */
const tooManyRequestsError = new ApiError({ errorId: 5 });

let app: TestApp;
const getFriends = vi.spyOn(ApiCallsV1, "getFriends");
const getFaction = vi.spyOn(ApiCallsV1, "getFaction");
const getTarget = vi.spyOn(ApiCallsV1, "getTarget");
beforeEach(async () => {
  app = await createTestApp();
  // By default the game knows every player: a request for "4" returns a friend with id 4, level 4
  // and the name P4. Tests override this to make single ids fail or wait.
  getFriends.mockReset().mockImplementation(async (id) => createFriend(Number(id)));
  getFaction.mockReset();
});
afterEach(async () => {
  clock.reset();
  await app.end();
});

/**
 * The texts must be in storage before the provider loads its list. Waiting for `whenLoaded` keeps
 * a test from acting on a list that is still empty.
 */
async function loadFriends(...texts: string[]) {
  await prefs.setFriendsList(texts);
  const friends = the("FriendsProvider");
  await friends.friendList.whenLoaded;
  return friends;
}
const getStoredIds = async () => (await prefs.getFriendsList()).map((text) => JSON.parse(text).player_id);
/**
 * The members get the ids 1 to `members`, so `createFaction(3)` has "1", "2" and "3". Objects list
 * such integer keys in ascending order, which is why tests can predict which player is requested
 * third.
 */
const createFaction = (members: number) => {
  const memberJson = { status: {}, last_action: {} };
  const all = Object.fromEntries(Array.from({ length: members }, (_, n) => [String(n + 1), memberJson]));
  return FactionModel.fromJson(readJsonObject(writeJson({ ID: 20, name: "Crew", members: all })));
};

/** Lets time pass until `operation` is done. Returns when each player was requested, in seconds since the start. */
async function measureRequestTimes(operation: Promise<unknown>, onSecondPassed: () => void = () => undefined) {
  const start = clock.getEpochSeconds();
  const seconds: number[] = [];
  // Wraps the implementation that is set at this moment, so a test must choose its answers before
  // it calls this function. A second call in the same test wraps the first wrapper, which then
  // still adds to its own, already returned array but leaves the new one correct.
  const originalGetFriends = getFriends.getMockImplementation()!;
  getFriends.mockImplementation((id) => {
    seconds.push(clock.getEpochSeconds() - start);
    return originalGetFriends(id);
  });
  let isOperationDone = false;
  void operation.then(() => {
    isOperationDone = true;
  });
  while (!isOperationDone) {
    // Gives pending promise chains 20 turns of the event loop to settle before time moves on. With
    // too few turns, a request that belongs to this second would be recorded in a later one.
    for (let turn = 0; turn < 20; turn++) await new Promise((done) => setImmediate(done));
    onSecondPassed();
    clock.step(1000);
    // Must follow the step, since a pause that ends in the new second is due only once the clock
    // has reached it.
    taskTicker.runDueTasks();
  }
  return seconds;
}

test("retries refused requests with growing pauses, and then continues with the other members", async () => {
  const friends = await loadFriends(createStoredFriend(2));
  // From here on, only the steps in `measureRequestTimes` move the time, which makes the exact
  // seconds below repeatable.
  clock.stopAt(1_700_000_000_000);
  getFaction.mockResolvedValueOnce(tooManyRequestsError).mockResolvedValue(createFaction(4));
  // Player 1 is refused every time, player 3 fails outright and player 4 is found. Player 2 is
  // already stored, so it counts as existing and is never requested.
  getFriends.mockImplementation(async (id) =>
    id === "1" ? tooManyRequestsError : id === "3" ? new ApiError() : createFriend(Number(id)),
  );
  const progressMessages = new Set<string>();
  const factionImport = friends.addFriendsFromFaction(false, "20");
  const seconds = await measureRequestTimes(factionImport, () =>
    progressMessages.add(friends.runningFactionImporter?.progressMessage ?? ""),
  );
  expect(await factionImport).toMatchObject({
    success: true,
    addedCount: 1,
    existingCount: 1,
    errorCount: 2,
    factionName: "Crew",
  });
  // Player 1 is requested six times, once plus five retries, before the import gives up on it.
  // Player 3 gets no retry.
  expect(getFriends.mock.calls.map(([id]) => id)).toEqual(["1", "1", "1", "1", "1", "1", "3", "4"]);
  // Seconds of the requests for players. The first is sent after 5 seconds, because the game refused the request for
  // the faction once.
  expect(seconds).toEqual([5, 10, 20, 35, 55, 80, 81, 81]);
  expect(progressMessages).toContain("API Limit: Waiting... (Retry 5)");
  expect(await getStoredIds()).toEqual([2, 4]);
});

test("adds nobody after the player has cancelled an import, and keeps those already added", async () => {
  const friends = await loadFriends();
  getTarget.mockResolvedValue(targetModelFromJson('{"player_id":7,"faction":{"faction_id":20}}'));
  getFaction.mockResolvedValue(createFaction(5));
  // Keeps the response for player 3 open, so that the cancellation falls between a request and its
  // answer.
  const thirdFriendResponse = Promise.withResolvers<FriendModel>();
  getFriends.mockImplementation(async (id) => (id === "3" ? thirdFriendResponse.promise : createFriend(Number(id))));
  const factionImport = friends.addFriendsFromFaction(true, "7");
  // The third request shows that players 1 and 2 have been dealt with. Cancelling earlier would
  // make the number of added friends depend on timing.
  await vi.waitFor(() => expect(getFriends).toHaveBeenCalledTimes(3));
  friends.runningFactionImporter!.cancelImport();
  thirdFriendResponse.resolve(createFriend(3));
  // A cancelled import still succeeds if it has added somebody. Player 3, whose answer came too
  // late, is neither added nor counted as an error.
  expect(await factionImport).toMatchObject({ success: true, addedCount: 2, errorCount: 0 });
  // The id passed in was that of player 7, so "20" can only come from the faction in that player's
  // data.
  expect(getFaction.mock.calls).toEqual([["20"]]);
  expect([await getStoredIds(), friends.runningFactionImporter]).toEqual([[1, 2], null]);
});

test("reports an import that a reload or another device has interrupted, but not a finished one", async () => {
  // Has to come before the import, whose traces must outlast the simulated reload for
  // `showToastIfImportInterrupted` to find them.
  stubSessionStorage();
  const toasts = recordToasts(({ text }) => text);
  const friends = await loadFriends();
  const reloadApp = () => showToastIfImportInterrupted("friends", () => friends.friendList);
  getFaction.mockResolvedValue(createFaction(3));
  const thirdFriendResponse = Promise.withResolvers<FriendModel>();
  getFriends.mockImplementation(async (id) => (id === "3" ? thirdFriendResponse.promise : createFriend(Number(id))));
  const factionImport = friends.addFriendsFromFaction(false, "20");
  await vi.waitFor(() => expect(getFriends).toHaveBeenCalledTimes(3));
  // Player 3 is still awaited here, so the import looks interrupted with two of its three friends
  // stored.
  await reloadApp();
  expect(toasts).toEqual([expect.stringContaining("2 of 3 friends are in your list")]);
  thirdFriendResponse.resolve(createFriend(3));
  await factionImport;
  // All three friends exist by now. This import ends normally, so the reload after it must not add
  // a second message.
  await friends.addFriendsFromFaction(false, "20");
  await reloadApp();
  expect(toasts).toHaveLength(1);
  // With the connection "elsewhere", even an import that has run to its end is reported after a
  // reload, this time with all 3 friends in the list.
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("elsewhere") });
  await friends.addFriendsFromFaction(false, "20");
  await reloadApp();
  expect(toasts.slice(1)).toEqual([
    expect.stringMatching(/all 3 friends are in your list\. Nobody was removed from it\.$/),
  ]);
});

test("stops the import of a large faction at once if the API key is paused", async () => {
  const friends = await loadFriends();
  getFaction.mockResolvedValue(createFaction(100));
  getFriends.mockResolvedValue(new ApiError({ errorId: 18 }));
  // All 100 members count as errors although only the first was requested. With 100 members the
  // import is also paced, so going on would have taken more than a minute.
  expect(await friends.addFriendsFromFaction(false, "20")).toMatchObject({ addedCount: 0, errorCount: 100 });
  expect(getFriends).toHaveBeenCalledOnce();
});

test("sends one request per second for a large faction", async () => {
  const friends = await loadFriends();
  clock.stopAt(1_700_000_000_000);
  const getLastRequestSecond = async (members: number) => {
    // Friends from the run before would count as existing and not be requested, which would spoil
    // the measurement for 91 members.
    await friends.friendList.wipeList();
    getFaction.mockResolvedValue(createFaction(members));
    return (await measureRequestTimes(friends.addFriendsFromFaction(false, "20"))).at(-1);
  };
  // Up to 90 members, the provider's `maxPlayersWithoutPacing`, are requested without pauses, so
  // the last request falls in second 0. With 91 they go out one per second from second 0, so the
  // last one falls in second 90.
  expect([await getLastRequestSecond(90), await getLastRequestSecond(91)]).toEqual([0, 90]);
});

// Each case gives its name, the answers of the game, whether "20" is the id of a player instead of
// a faction, and the fields expected in the result.
test.each<[string, () => void, boolean, Partial<AddFriendsFromFactionResult>]>([
  [
    "a member without a faction",
    () => getTarget.mockResolvedValue(targetModelFromJson('{"player_id":7,"name":"Ann","faction":{"faction_id":0}}')),
    true,
    { message: "Ann does not belong to a faction!" },
  ],
  [
    "an unknown member",
    () => getTarget.mockResolvedValue(new ApiError({ errorId: 6 })),
    true,
    { message: "incorrect ID" },
  ],
  [
    "an unknown faction",
    () => getFaction.mockResolvedValue({ ...createFaction(0), ID: null }),
    false,
    { message: "Can't locate the given faction!" },
  ],
  [
    "an empty faction",
    () => getFaction.mockResolvedValue(createFaction(0)),
    false,
    { message: "No members found for this faction!", factionName: "Crew" },
  ],
  [
    "members whom the game doesn't return",
    () => {
      getFaction.mockResolvedValue(createFaction(2));
      // A plain error isn't retried, so the import ends quickly with both members counted as
      // errors.
      getFriends.mockResolvedValue(new ApiError());
    },
    false,
    { message: "No members could be added.", errorCount: 2 },
  ],
])("reports why an import has added nobody: %s", async (_, prepare, isPlayerId, result) => {
  prepare();
  const friends = await loadFriends();
  expect(await friends.addFriendsFromFaction(isPlayerId, "20")).toMatchObject({ success: false, ...result });
});

test("changes the order only by sorting, and keeps friends without a faction last in both directions", async () => {
  const faction = (faction_name: string) => ({ hasFaction: true, faction: { faction_id: 5, faction_name } });
  const friends = await loadFriends(
    createStoredFriend(1, faction("Beta")),
    createStoredFriend(3, { name: "ann" }),
    createStoredFriend(2, faction("alpha")),
  );
  const getShownIds = () => friends.friendList.players.map(({ playerId }) => playerId);
  // The default order is only noted on loading, not applied: by descending level the list would be
  // 3, 2, 1, but it stays as stored.
  expect([getShownIds(), friends.currentSort]).toEqual([[1, 3, 2], "levelDes"]);
  const orders = [];
  for (const sort of ["factionDes", "factionAsc", "nameAsc"] as const) {
    await friends.sortTargets(sort);
    orders.push(getShownIds());
  }
  // Friend 3 has no faction and stays last in both faction orders, while alpha and Beta swap
  // places. By name it comes first, as "ann" precedes "p1" and "p2".
  expect(orders).toEqual([
    [2, 1, 3],
    [1, 2, 3],
    [3, 1, 2],
  ]);
  await friends.addFriend("0");
  await friends.addFriend("4");
  // The refresh changes the name of friend 3 from "ann" to "P3". Sorting by name again would now
  // put it after 1 and 2, so its unchanged first place proves that a refresh doesn't sort. Id 0
  // was not added, and 4 went to the end.
  await friends.friendList.refreshAllPlayers();
  expect([await getStoredIds(), await prefs.getFriendsSort()]).toEqual([[3, 1, 2, 4], "nameAsc"]);
});

test("restores notes and colours from a backup, and keeps friends whom the game doesn't return", async () => {
  const notes = the("PlayerNotesController");
  const friends = await loadFriends(createStoredFriend(1), createStoredFriend(2), createStoredFriend(3));
  await notes.setPlayerNote("1", "Pays", "orange");
  await notes.setPlayerNote("2", "", "green");
  const backup = updateNoteCopiesAndCreateBackupText("friend_backup", friends.friendList);
  // The notes are removed after the backup was made, so whatever note is found later must have
  // come out of the backup.
  for (const id of ["1", "2"]) await notes.removePlayerNote(id);
  const importedFriends = parsePlayerBackupsOrEmpty("friend_backup", backup).map(({ id, notes, notesColor }) => ({
    id: id!,
    notes: notes!,
    notesColor,
  }));

  // Expects that existing friends aren't fetched.
  expect(await friends.importFriends(importedFriends, false)).toMatchObject({ updatedCount: 0, totalCount: 0 });
  expect(getFriends).not.toHaveBeenCalled();
  await friends.friendList.removePlayer(1);
  await friends.addFriend("9");
  // The rank marks the records that were fetched again: whoever still has none afterwards kept the
  // old record.
  getFriends.mockImplementation(async (id) =>
    id === "2" ? new ApiError() : createFriend(Number(id), { rank: "fresh" }),
  );
  expect(await friends.importFriends(importedFriends, true)).toMatchObject({ updatedCount: 2, failedCount: 1 });
  // The list was 2, 3, 9 before this import. Friend 9 isn't in the backup and disappears, 2 stays
  // with its old record because its request failed, 3 is updated in place, and 1 is new and goes
  // to the end.
  expect(friends.friendList.players.map(({ playerId, rank }) => [playerId, rank])).toEqual([
    [2, null],
    [3, "fresh"],
    [1, "fresh"],
  ]);
  expect(notes.getNoteForPlayer("1")).toMatchObject({ note: "Pays", color: "orange" });

  await friends.friendList.wipeList();
  getFriends.mockImplementation(async (id) => createFriend(Number(id)));
  await friends.importFriends(importedFriends, false);
  // The note of player 2 has a colour but no text, and must be restored all the same.
  expect(notes.getNoteForPlayer("2")).toMatchObject({ note: "", color: "green" });
  expect(await getStoredIds()).toEqual([1, 2, 3]);
});
