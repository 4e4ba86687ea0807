import { mdiChartLine } from "@mdi/js";
import Button from "@mui/material/Button";
import { gameUrl, openLink } from "../../services/open_link.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";

/** Shows stock alerts that arrived while the app was closed. */
export default function StockAlertsDialog({ text }: { text: string }) {
  const { close } = useOpenPage();
  const openExchange = () => {
    close();
    openLink(gameUrl("page.php?sid=stocks"));
  };
  return (
    <KuvoDialog
      badge={{ path: mdiChartLine, color: "var(--green)" }}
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
