import { the } from "../../config/registry.ts";
import type { StoredPlayerList } from "../../providers/kept_players/stored_player_list.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Removes a player from a list at once, with `removesNote` also the user's note about them. Shows a toast with an
 * "Undo" button, which restores both, the player in their former place.
 */
export function removePlayerWithUndo<P extends { name: string | null }>(
  list: StoredPlayerList<P>,
  player: P,
  removesNote = false,
) {
  const { name } = player;
  const playerId = list.getId(player);
  const id = String(playerId);
  const notes = the("PlayerNotesController");
  const note = removesNote ? notes.getNoteForPlayer(id) : undefined;
  const formerIndex = list.players.findIndex((one) => list.getId(one) === playerId);
  const undoRemoval = async () => {
    if (note) await notes.restoreNote(note);
    await list.restorePlayer(player, formerIndex);
  };
  unawaited(list.removePlayer(playerId), `remove from ${list.name}`);
  // Doesn't wait until the list is stored: the user may have undone the removal by then, and the restored note would be
  // deleted.
  if (note) unawaited(notes.removePlayerNote(id), "remove note");
  showToast({
    text: `Deleted ${name ?? `[${id}]`}!`,
    color: toastPalette.orange,
    seconds: 5,
    action: { text: "Undo", run: () => unawaited(undoRemoval, `back into ${list.name}`) },
  });
}
