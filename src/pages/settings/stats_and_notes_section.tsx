/*
 * Puts the rows for battle scores first and the row for player notes last. The former are created
 * on each call, while the latter is one constant object, as nothing in it depends on a setting.
 */
import Button from "@mui/material/Button";
import { showDialog } from "../../providers/navigation.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createBattleScoreRows } from "./battle_score_rows.tsx";

/** Settings for estimates of other players' battle stats, and access to the user's notes. */
export function createStatsAndNotesSection(): SearchableSection {
  return { title: "STATS and PLAYER NOTES", rows: [...createBattleScoreRows(), managePlayerNotesRow] };
}

/**
 * May stand below the function that uses it, because that function is called only after the module
 * has loaded.
 */
const managePlayerNotesRow: SearchableRow = {
  label: "Player Notes",
  view: (
    <FormRow
      label="Player notes database"
      help="View and edit all your player notes, including those from targets, friends, stakeouts, and war members."
    >
      <Button variant="outlined" onClick={() => showDialog("PlayerNotesListDialog", {})}>
        Manage Notes
      </Button>
    </FormRow>
  ),
};
