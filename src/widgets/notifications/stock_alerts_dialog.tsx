import { mdiChartLine } from "@mdi/js";
import Button from "@mui/material/Button";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

/** Shows stock alerts that arrived while the app was closed or hidden. */
export default function MissedStockAlertsDialog({ text }: { text: string }) {
  const { close } = usePageHandle();
  const openExchange = () => {
    close();
    openLink(getGameUrl("page.php?sid=stocks"));
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiChartLine, color: "var(--green)" }}
      title="STOCK MARKET UPDATE!"
      onClose={close}
      actions={
        <>
          <Button onClick={openExchange}>Stock Exchange</Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <p style={{ whiteSpace: "pre-line", overflowWrap: "anywhere", maxHeight: "50vh", overflowY: "auto" }}>{text}</p>
    </KuvoDialog>
  );
}
