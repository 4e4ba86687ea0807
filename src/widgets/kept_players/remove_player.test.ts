/*
 * Checks that undoing a removal brings back the player's note while the request that stores the
 * shortened list is still pending. The store call returns a promise that the test resolves itself,
 * so the undo falls between the removal and the end of its storing.
 */
import { expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { removePlayerWithUndo } from "./remove_player.ts";

test("keeps the note of a player who is restored before their removal is stored", async () => {
  const app = await createTestApp();
  // The identity function keeps the whole toast, so that the test can run its "Undo" action below.
  const toasts = recordToasts((toast) => toast);
  try {
    const storeTargets = vi.spyOn(prefs, "setTargetsList");
    const { targetList } = the("TargetsProvider");
    const notes = the("PlayerNotesController");
    const bob = { ...TargetModel.createEmptyRecord(), playerId: 7, name: "Bob" };
    await targetList.restorePlayer(bob);
    await notes.setPlayerNote("7", "Hits hard", "red");
    const storeRequest = Promise.withResolvers<void>();
    // Clearing forgets the calls made during the set-up, which could otherwise satisfy the wait
    // below at once. Later store calls get the same pending promise.
    storeTargets.mockClear().mockReturnValue(storeRequest.promise);
    removePlayerWithUndo(targetList, bob, true);
    await vi.waitFor(() => expect(storeTargets).toHaveBeenCalled());
    expect([targetList.players, notes.getNoteForPlayer("7")]).toEqual([[], undefined]);
    toasts[0]!.action!.run();
    await vi.waitFor(() => expect(targetList.getPlayer(7)).toBeDefined());
    // The final check must come after the storing has ended: a deletion of the note that waited
    // for the storing would otherwise go unnoticed.
    storeRequest.resolve();
    await targetList.saveList();
    expect(notes.getNoteForPlayer("7")).toMatchObject({ note: "Hits hard", color: "red" });
  } finally {
    vi.restoreAllMocks();
    await app.end();
  }
});
