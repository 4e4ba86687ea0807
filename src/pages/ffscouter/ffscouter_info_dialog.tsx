import Dialog from "@mui/material/Dialog";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import FFScouterInfoPage from "./ffscouter_info_page.tsx";

/** The page as a dialog sees it: over everything. */
export default function FFScouterInfoDialog({ openKeySetup }: { openKeySetup?: boolean }) {
  const { close } = useOpenPage();
  return (
    <Dialog
      fullScreen
      open
      onClose={() => close()}
      aria-label="FFScouter"
      slotProps={{ paper: { sx: { borderRadius: 0 } } }}
    >
      <FFScouterInfoPage openKeySetup={openKeySetup} />
    </Dialog>
  );
}
