import Button from "@mui/material/Button";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useOpenPage } from "../../widgets/common/open_page.ts";

export default function BrowserInfoDialog() {
  const { close } = useOpenPage();
  return (
    <KuvoDialog title="Browser type" onClose={close} actions={<Button onClick={() => close()}>Close</Button>}>
      <p>
        Choosing the in-app browser offers a better experience and additional features, such as foreign stock uploading
        to a common database in Ovik that everyone benefits from.
      </p>
      <p style={{ marginTop: 14 }}>
        Please consider using it, unless you have issues, in which case you can select you mobile phone's default
        browser (external).
      </p>
    </KuvoDialog>
  );
}
