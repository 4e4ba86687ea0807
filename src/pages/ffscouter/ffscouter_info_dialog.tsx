import Dialog from "@mui/material/Dialog";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import FFScouterInfoPage from "./ffscouter_info_page.tsx";
import type { FFScouterInfoPageProps } from "./ffscouter_info_page_state.ts";

/** The page as a dialog sees it: over everything. */
export default function FFScouterInfoDialog(props: FFScouterInfoPageProps) {
  const { close } = useOpenPage();
  return (
    <Dialog
      fullScreen
      open
      onClose={() => close()}
      slotProps={{ paper: { "aria-label": "FFScouter", sx: { borderRadius: 0 } } }}
    >
      <FFScouterInfoPage {...props} />
    </Dialog>
  );
}
