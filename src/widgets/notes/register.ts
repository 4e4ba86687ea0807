import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Edits the user's note about a player. */
    PlayerNotesDialog: { playerId: string; playerName: string | null };
    PlayerNotesListDialog: object;
  }
}

/** Waits until the notes are loaded, which both dialogs read when they open. */
const waitForNotes = () => the("PlayerNotesController").whenLoaded;

export const noteDialogsFeature = {
  pages: {
    PlayerNotesDialog: async () => {
      await waitForNotes();
      return import("./player_notes_dialog.tsx");
    },
    PlayerNotesListDialog: async () => {
      await waitForNotes();
      return import("./player_notes_list_dialog.tsx");
    },
  },
} satisfies Feature;
