import Dialog from "@mui/material/Dialog";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import FFScouterInfoPage from "./ffscouter_info_page.tsx";
import type { KeySetupAsked } from "./ffscouter_info_page_state.ts";

/** The page as a dialog sees it: over everything. */
export default function FFScouterInfoDialog(asked: KeySetupAsked) {
  const { close } = useOpenPage();
  return (
    <Dialog
      fullScreen
      open
      onClose={() => close()}
      slotProps={{ paper: { "aria-label": "FFScouter", sx: { borderRadius: 0 } } }}
    >
      <FFScouterInfoPage {...asked} />
    </Dialog>
  );
}
