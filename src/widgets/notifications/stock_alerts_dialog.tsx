import { mdiChartLine } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

/** Shows stock alerts that arrived while the app was closed or hidden. */
export default function MissedStockAlertsDialog({ text }: { text: string }) {
  const { close } = usePageHandle();
  const openExchange = async () => {
    const { notificationAndLinkRouter } = the("DrawerPageState");
    if (await notificationAndLinkRouter.openDestination({ game: "page.php?sid=stocks" }, "short")) close();
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiChartLine, color: "var(--green)" }}
      title="STOCK MARKET UPDATE!"
      onClose={close}
      actions={
        <>
          <Button onClick={() => unawaited(openExchange(), "stock exchange")}>Stock Exchange</Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <p style={{ whiteSpace: "pre-line", overflowWrap: "anywhere", maxHeight: "50vh", overflowY: "auto" }}>{text}</p>
    </KuvoDialog>
  );
}
