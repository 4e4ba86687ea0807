/*
 * Checks that requests cut off by the end of a page are taken up by the next one. A page's end is
 * imitated by a request that never gets an answer, and the next page's start by calling `addLeft`.
 * Each list runs through the same steps, with a faction id or a player id as it requires.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { browserTab, hearToasts } from "../../utils/testing.ts";
import { addById, addLeft, forgetLeft } from "./add_by_id.ts";

let app: TestApp;
let toasts: string[];
beforeEach(async () => {
  browserTab();
  app = await testApp({ plays: true });
  the("UserController").apiKey = app.game.key;
  toasts = hearToasts(({ text }) => text);
});
afterEach(() => app.end());

/** The page ends before the game has answered. */
function askInVain(...question: Parameters<typeof addById>) {
  // The promise never settles, so the id stays pending. The mock is removed once the request has
  // gone out, so that `addLeft` can get real answers from the test game.
  const request = vi.spyOn(app.http, "request").mockReturnValue(new Promise(() => undefined));
  void addById(...question);
  return vi.waitFor(() => expect(request).toHaveBeenCalled()).finally(() => request.mockRestore());
}

test.each([
  ["targets", "2431676", () => the("TargetsProvider").list.players],
  ["friends", "2431676", () => the("FriendsProvider").list.players],
  ["stakeouts", "2431676", () => the("StakeoutsController").list.players],
  ["panic", "2431676", () => the("ChainStatusController").panicTargets],
  ["war", "9533", () => the("WarController").factions],
  ["warByPlayer", "2423757", () => the("WarController").factions],
  ["allies", "9533", () => the("SettingsProvider").friendlyFactions],
] as const)("%s: who was asked for when the page loaded anew is added by the next one, once", async (list, id, all) => {
  await askInVain(list, id);
  expect(all()).toEqual([]);
  await addLeft();
  await vi.waitFor(() => expect(all()).toHaveLength(1));
  expect(toasts).toEqual([expect.stringMatching(/^Added /)]);
  // Nothing is pending after the first success, so a second run must add no further toast.
  await addLeft();
  expect(toasts).toHaveLength(1);
});

test("who was cancelled in time, or whose player has signed out, isn't added by the next page either", async () => {
  const cancelling = new AbortController();
  await askInVain("targets", "2431676", cancelling.signal);
  // Covers both ways to drop a pending id: aborting its signal, then forgetting all lists.
  cancelling.abort();
  await askInVain("targets", "2431676");
  forgetLeft();
  await addLeft();
  expect([the("TargetsProvider").targets, toasts]).toEqual([[], []]);
});
