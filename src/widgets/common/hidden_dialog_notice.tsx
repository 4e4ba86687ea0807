import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";

/** Leads back to the dialog that was open, or the page with unsubmitted text, when the user opened an alert. */
export const HiddenDialogNotice = observer(() => {
  const { hasHiddenDialogs, hasOnlyHiddenPages, showAgain } = the("HiddenDialogs");
  if (!hasHiddenDialogs) return null;
  return (
    <div className="k-bottom-notice k-quiet-notice" {...getLayoutPartAttribute("bottomNotice")} role="status">
      <p>{hasOnlyHiddenPages ? "The page where you typed is still open." : "Your dialog is still open."}</p>
      <Button size="small" onClick={showAgain}>
        Return to it
      </Button>
    </div>
  );
});
