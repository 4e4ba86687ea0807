/*
 * Checks the functions that add a player or an enemy faction by id, running them against the app
 * with a local game instead of mocked providers. Each test compares the returned toast or the
 * `isListed` flags with what the provider then holds. The first test fails a request on purpose
 * before it repeats the same call, because the second toast has to replace the first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { isReplacementFor } from "../../utils/toasts.ts";
import { addFactionOfPlayerToWarAndGetToast, addFactionToWarAndGetToast } from "../war/add_faction.ts";
import { addIdAndGetToast } from "./add_id_to_list.ts";
import { getMembershipAndActionsPerList } from "./list_memberships.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
  the("UserController").apiKey = app.game.firstPlayerApiKey;
});
afterEach(() => app.end());

test.each([
  ["targets", () => the("TargetsProvider").targetList.players],
  ["friends", () => the("FriendsProvider").friendList.players],
  ["stakeouts", () => the("StakeoutsController").stakeoutList.players],
  ["panic", () => the("ChainStatusController").panicTargets],
] as const)("adds a player to %s, and replaces the message about an earlier failure", async (list, getEntries) => {
  // Every request is rejected until `mockRestore`, so the first attempt must leave the list empty
  // and the second one reaches the local game.
  const request = vi.spyOn(app.http, "request").mockRejectedValue(new Error("no connection"));
  const failureToast = await addIdAndGetToast(list, "2431676");
  expect(getEntries()).toEqual([]);
  request.mockRestore();
  const successToast = await addIdAndGetToast(list, "2431676");
  await vi.waitFor(() => expect(getEntries()).toHaveLength(1));
  expect([failureToast.text, successToast.text]).toEqual([
    expect.not.stringMatching(/^Added/),
    expect.stringMatching(/^Added/),
  ]);
  // Both toasts carry the same subject, for example "targets 2431676", built from the list and the
  // id.
  expect(isReplacementFor(successToast, failureToast)).toBe(true);
});

test.each([
  ["its id", () => addFactionToWarAndGetToast("9533")],
  ["a member's id", () => addFactionOfPlayerToWarAndGetToast("2423757")],
])("adds an enemy faction by %s", async (_, addFaction) => {
  expect((await addFaction()).text).toMatch(/^Added /);
  expect(the("WarController").factions).toHaveLength(1);
});

test("adds a player to each list that the dialog offers", async () => {
  // A membership's `isListed` is fixed when it is created, so the lists are fetched anew for each
  // check. The nonzero `factionId` is what brings in the fourth one, the war list.
  const getLists = () => getMembershipAndActionsPerList({ playerId: 2431676, playerName: "Otter", factionId: 9533 });
  for (const list of getLists()) await list.addPlayerAndGetToast();
  await vi.waitFor(() => expect(getLists().map(({ isListed }) => isListed)).toEqual([true, true, true, true]));
});
