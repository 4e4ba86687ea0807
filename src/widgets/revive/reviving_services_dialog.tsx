/*
 * Builds one switch per revive service from the list of service ids. Each id is mapped to the name
 * of its enabling setting, and the switch row receives that name, so the dialog holds no state of
 * its own and has no save button.
 */
import Button from "@mui/material/Button";
import {
  getReviveServiceLabel,
  hasReviveServiceAddress,
  reviveServiceIds,
} from "../../services/external/revive_services.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { SettingSwitchRow } from "../common/setting_switch_row.tsx";
import { enablingSettingByReviveService } from "./revive_service_settings.ts";

/** Lets the user choose which revive services the app offers while they are in hospital. */
export default function RevivingServicesDialog() {
  const { close } = usePageHandle();
  // The rows follow the order of `reviveServiceIds`. A service without a configured address keeps
  // its switch, but a help text says that it isn't offered.
  return (
    <KuvoDialog title="Reviving services" onClose={close} actions={<Button onClick={() => close()}>Close</Button>}>
      <p className="k-t12">
        Choose which reviving services you might want to use. If enabled, when you are in hospital you'll have the
        option to call one of their revivers from several places (e.g. Profile and Chaining sections).
      </p>
      {reviveServiceIds.map((name) => (
        <SettingSwitchRow
          key={name}
          settingName={enablingSettingByReviveService[name]}
          label={`${getReviveServiceLabel(name)} Reviving Services`}
          help={
            hasReviveServiceAddress(name) ? undefined : "Not offered: the app's configuration has no address for it."
          }
        />
      ))}
      <p className="k-t12" style={{ marginTop: 15 }}>
        NOTE: Zendra Kuvo is not affiliated to any of these services in any form
      </p>
    </KuvoDialog>
  );
}
