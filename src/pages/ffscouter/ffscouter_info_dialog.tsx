import Dialog from "@mui/material/Dialog";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import FFScouterInfoPage from "./ffscouter_info_page.tsx";
import type { FFScouterInfoPageProps } from "./ffscouter_info_page_state.ts";

/** Shows the FFScouter info page as a full-screen dialog, for use above other open dialogs. */
export default function FFScouterInfoPageDialog(props: FFScouterInfoPageProps) {
  const { close } = usePageHandle();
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
