import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";

/** Leads back to a dialog that was open when the user opened an alert. */
export const HiddenDialogNotice = observer(() => {
  const { hasHiddenDialogs, showAgain } = the("HiddenDialogs");
  if (!hasHiddenDialogs) return null;
  return (
    <div className="k-bottom-notice k-quiet-notice" {...getLayoutPartAttribute("bottomNotice")} role="status">
      <p>Your dialog is still open.</p>
      <Button size="small" onClick={showAgain}>
        Return to it
      </Button>
    </div>
  );
});
