import Button from "@mui/material/Button";
import { find, the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../common/form.tsx";
import { useStreamValue } from "../common/use_stream.ts";
import "./notifications.css";

export const deviceNotificationsLabel = "Show on this device";

/** Shows whether alerts also appear as notifications of this device, and how the user can enable that. */
export function DeviceNotificationsRow({ isHiddenWhenOn = false }: { isHiddenWhenOn?: boolean }) {
  return find("DeviceNotifications") ? <DeviceNotificationsContent isHiddenWhenOn={isHiddenWhenOn} /> : null;
}

const permissionLabels = {
  on: "On",
  "while open": "While the app is open",
  refused: "Blocked",
  impossible: "Not possible here",
};

function DeviceNotificationsContent({ isHiddenWhenOn }: { isHiddenWhenOn: boolean }) {
  const deviceNotifications = the("DeviceNotifications");
  const state = useStreamValue(deviceNotifications.availabilityStream);
  if (state.is === "on" && isHiddenWhenOn) return null;
  const help =
    "why" in state
      ? state.why
      : "Alerts also appear among this device's own notifications, so that you see them while you do something else, and with the app closed.";
  const row = (
    <FormRow label={deviceNotificationsLabel} help={help}>
      {state.is === "ask" ? (
        <Button
          variant="outlined"
          onClick={() => unawaited(deviceNotifications.requestPermissionAndSubscribe(), "notification permission")}
        >
          Allow
        </Button>
      ) : "remedy" in state ? (
        <Button variant="outlined" href={state.remedy}>
          Show how
        </Button>
      ) : (
        <span className="k-quiet">{permissionLabels[state.is]}</span>
      )}
    </FormRow>
  );
  return isHiddenWhenOn ? <div className="k-device">{row}</div> : row;
}
