import { mdiLock } from "@mdi/js";
import { ExplanationDialog } from "../../common/explanation_dialog.tsx";

export default function TabsLockDialog() {
  return (
    <ExplanationDialog
      icon={mdiLock}
      title="You locked your first tab!"
      paragraphs={[
        "But how does it work...?",
        "You can lock your tabs (except for the first one) by using the lock icon in the tab menu.",
        "There are two ways in which you can lock your tabs.",
        "POSITIONAL LOCK:",
        "Activated by a single tap in the lock icon: this will lock your tab so that it can't be moved (you can still exchange its position with other locked tabs) or closed. The tab will move to the first position available in your tab list, and a small orange lock icon will appear.",
        "FULL LOCK:",
        "Activated by a long-press in the lock icon: on top of the behavior you get with the positional lock, your tab will be locked in the current website/section you are visiting and you will not be able to browse to other web sections. You will be able to reload the page and still be able to browse through the pages of multi-page sections (e.g.: forums, hospital, jail, items...) and such.",
        "When the full lock is active, a red lock will appear in your tab.",
        "You can override this behavior without unlocking the tab: tap the 'Override!' button in the warning that shows if you try to browse with a full lock.",
        "You can also configure exceptions in Settings / Advanced Browser Settings, to allow navigation between specific pairs of URLs.",
      ]}
    />
  );
}
