/*
 * Explains retaliation hits in a dialog: what they are, which players the list contains and why
 * refreshing by hand too often can exhaust the API limits.
 */
import { mdiSword } from "@mdi/js";
import { ExplanationDialog } from "../../widgets/common/explanation_dialog.tsx";

/**
 * The five minutes and the 1.5x are plain text, not derived from values in the code, so a change
 * of those rules has to be made here by hand.
 */
const RetalsInfoDialog = () => (
  <ExplanationDialog
    icon={mdiSword}
    title="Retaliation"
    closeLabel="Understood"
    paragraphs={[
      "A retaliation hit is an attack (hospitalisation only) made on someone that has attacked one of your faction members within the last 5 minutes. Retaliations provide a multiplier of 1.5x, and can only be claimed once on a player until they attack your faction again.",
      "This section shows targets that:",
      "- Attacked your faction in the last 5 minutes",
      "- Won the attack",
      "- Have not been retaliated yet",
      "IMPORTANT: Please note that this section can potentially make an intensive use of the API if there are lots of targets available to retaliate.",
      "It will auto-update every few seconds; any attempt to manually update at lower intervals could result in the API limits being reached in this or other sections.",
    ]}
  />
);
export default RetalsInfoDialog;
