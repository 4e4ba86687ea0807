import { the } from "../../config/registry.ts";
import type { KeptPlayers } from "../../providers/kept_players/kept_players.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Takes somebody out of a list at once; the toast brings them back where they stood, with their note. */
export function removePlayer<P extends { name: string | null }>(list: KeptPlayers<P>, player: P, withNote = false) {
  const { name } = player;
  const playerId = list.idOf(player);
  const id = String(playerId);
  const notes = the("PlayerNotesController");
  const note = withNote ? notes.getNoteForPlayer(id) : undefined;
  const place = list.players.findIndex((one) => list.idOf(one) === playerId);
  const undo = async () => {
    if (note) await notes.putBack(note);
    await list.putBack(player, place);
  };
  unawaited(list.remove(playerId), `remove from ${list.name}`);
  // It doesn't wait until the list is written: by then the player may have brought both back.
  if (note) unawaited(notes.removePlayerNote(id), "remove note");
  showToast({
    text: `Deleted ${name ?? `[${id}]`}!`,
    color: toastColors.orange,
    seconds: 5,
    action: { text: "Undo", run: () => unawaited(undo, `back into ${list.name}`) },
  });
}
