import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { recordToasts, stubSessionStorage } from "../../utils/testing.ts";
import { isReplacementFor } from "../../utils/toasts.ts";
import { addIdAndGetToast, addPendingIdsAfterAppReload, cancelFactionImportToFriends } from "./add_id_to_list.ts";
import { getMembershipAndActionsPerList } from "./list_memberships.ts";
import { discardPendingIds } from "./pending_ids.ts";

let app: TestApp;
let toasts: string[];
beforeEach(async () => {
  stubSessionStorage();
  app = await createTestApp({ withLocalGame: true });
  the("UserController").apiKey = app.game.firstPlayerApiKey;
  toasts = recordToasts(({ text }) => text);
});
afterEach(() => app.end());

/** Calls `sendRequest` while the game never responds, as if the app was reloaded before the response. */
function callWithoutResponse(sendRequest: () => Promise<unknown>) {
  const request = vi.spyOn(app.http, "request").mockReturnValue(new Promise(() => undefined));
  void sendRequest();
  return vi.waitFor(() => expect(request).toHaveBeenCalled()).finally(() => request.mockRestore());
}
const addWithoutResponse = (...args: Parameters<typeof addIdAndGetToast>) =>
  callWithoutResponse(() => addIdAndGetToast(...args));

test.each([
  ["targets", "2431676", () => the("TargetsProvider").targetList.players],
  ["friends", "2431676", () => the("FriendsProvider").friendList.players],
  ["stakeouts", "2431676", () => the("StakeoutsController").stakeoutList.players],
  ["panic", "2431676", () => the("ChainStatusController").panicTargets],
  ["war", "9533", () => the("WarController").factions],
  ["warByPlayer", "2423757", () => the("WarController").factions],
  ["allies", "9533", () => the("SettingsProvider").friendlyFactions],
] as const)("adds an id to %s once after a reload, if it was still pending", async (list, id, getEntries) => {
  await addWithoutResponse(list, id);
  expect(getEntries()).toEqual([]);
  await addPendingIdsAfterAppReload();
  await vi.waitFor(() => expect(getEntries()).toHaveLength(1));
  expect(toasts).toEqual([expect.stringMatching(/^Added /)]);
  await addPendingIdsAfterAppReload();
  expect(toasts).toHaveLength(1);
});

test.each(["targets", "friends", "stakeouts", "panic"] as const)(
  "replaces the message about a failure when an id is added to %s",
  async (list) => {
    const request = vi.spyOn(app.http, "request").mockRejectedValue(new Error("no connection"));
    const failureToast = await addIdAndGetToast(list, "2431676");
    request.mockRestore();
    const successToast = await addIdAndGetToast(list, "2431676");
    expect([failureToast.text, successToast.text]).toEqual([
      expect.not.stringMatching(/^Added/),
      expect.stringMatching(/^Added/),
    ]);
    expect(isReplacementFor(successToast, failureToast)).toBe(true);
  },
);

test("doesn't add ids after a reload if they were cancelled or the user has signed out", async () => {
  const abortController = new AbortController();
  await addWithoutResponse("targets", "2431676", abortController.signal);
  abortController.abort();
  await addWithoutResponse("targets", "2431676");
  discardPendingIds();
  await addPendingIdsAfterAppReload();
  expect([the("TargetsProvider").targets, toasts]).toEqual([[], []]);
});

test("adds a player to all lists after a reload, if the ids were still pending", async () => {
  const getLists = () => getMembershipAndActionsPerList({ playerId: 2431676, playerName: "Otter", factionId: 9533 });
  for (const list of getLists()) await callWithoutResponse(list.addPlayerAndGetToast);
  expect(getLists().map(({ isListed }) => isListed)).toEqual([false, false, false, false]);
  await addPendingIdsAfterAppReload();
  await vi.waitFor(() => expect(getLists().map(({ isListed }) => isListed)).toEqual([true, true, true, true]));
});

test("imports a faction into the friends after a reload, unless the import was cancelled", async () => {
  const friends = the("FriendsProvider");
  await addWithoutResponse("friendsByFaction", "9533");
  cancelFactionImportToFriends();
  await addPendingIdsAfterAppReload();
  expect([friends.friendList.players, toasts]).toEqual([[], []]);
  await addWithoutResponse("friendsByFaction", "27010");
  await addPendingIdsAfterAppReload();
  expect([friends.friendList.players.length, toasts]).toEqual([4, [expect.stringMatching(/^Imported 4 members/)]]);
});
