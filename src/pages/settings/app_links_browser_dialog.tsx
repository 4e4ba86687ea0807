import Button from "@mui/material/Button";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useOpenPage } from "../../widgets/common/open_page.ts";

/** Told when links are to open outside. A browser page can't open the device's settings, so it says where they are. */
export default function AppLinksBrowserDialog() {
  const { close } = useOpenPage();
  return (
    <KuvoDialog
      title="Important! External browser and default Zendra links"
      onClose={close}
      dismissible={false}
      actions={<Button onClick={() => close()}>Disregard</Button>}
    >
      <p style={{ fontSize: "0.8125rem" }}>
        Please be aware that Zendra Kuvo will open Zendra links by default, unless you change this behavior in your
        device's system settings.
        <br />
        <br />
        This is part of a native integration that is made possible by the Zendra developers.
        <br />
        <br />
        If you prefer to use an external browser, you WILL NEED to change your device app's settings and deselect the{" "}
        <i>'open supported links'</i> option inside of the <i>'open by default'</i> section, so that Zendra Kuvo no
        longer tries to open Zendra links by default.
        <br />
        <br />
        Otherwise, Zendra Kuvo won't be able to redirect to any other browser (and the in-app browser will also fail to
        open).
      </p>
    </KuvoDialog>
  );
}
