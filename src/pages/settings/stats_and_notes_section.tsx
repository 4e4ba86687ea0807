import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { battleScoreRows } from "./battle_score_rows.tsx";

/** What the app shows of other players' strength, and what the player wrote about them. */
export function statsAndNotesSection(): SearchableSection {
  return { title: "STATS and PLAYER NOTES", rows: [...battleScoreRows(), notesRow] };
}

const notesRow: SearchableRow = {
  label: "Player Notes",
  view: (
    <FormRow
      label="Player notes database"
      help="View and edit all your player notes, including those from targets, friends, stakeouts, and war members."
    >
      <Button
        variant="outlined"
        onClick={() => unawaited(the("Navigation").ask("PlayerNotesListDialog", {}), "player notes")}
      >
        Manage Notes
      </Button>
    </FormRow>
  ),
};
