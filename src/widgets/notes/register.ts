import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";

/** What the player typed before the editor was closed by the way. */
interface NoteDraft {
  text: string;
  color: string;
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Writes about one player; from wherever a name stands. */
    PlayerNotesDialog: { playerId: string; playerName: string | null; draft?: NoteDraft };
    PlayerNotesListDialog: object;
  }
}

/** They read the notes when they open. */
const notesLoaded = () => the("PlayerNotesController").loaded;

export const noteDialogs: Feature = {
  pages: {
    PlayerNotesDialog: async () => {
      await notesLoaded();
      return import("./player_notes_dialog.tsx");
    },
    PlayerNotesListDialog: async () => {
      await notesLoaded();
      return import("./player_notes_list_dialog.tsx");
    },
  },
};
