import Button from "@mui/material/Button";
import { find, the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../common/form.tsx";
import { useStream } from "../common/use_stream.ts";

export const deviceNoticesLabel = "Show on this device";

/** Whether alerts also appear among this device's own notifications; the only place that asks for it. */
export function DeviceNoticesRow({ onlyUnlessOn = false }: { onlyUnlessOn?: boolean }) {
  return find("DeviceNotices") ? <Row onlyUnlessOn={onlyUnlessOn} /> : null;
}

function Row({ onlyUnlessOn }: { onlyUnlessOn: boolean }) {
  const device = the("DeviceNotices");
  const state = useStream(device.state);
  if (state.is === "on" && onlyUnlessOn) return null;
  const help =
    "why" in state
      ? state.why
      : "Alerts also appear among this device's own notifications, so that you see them while you do something else.";
  const row = (
    <FormRow label={deviceNoticesLabel} help={help}>
      {state.is === "ask" ? (
        <Button variant="outlined" onClick={() => unawaited(device.ask(), "notification permission")}>
          Allow
        </Button>
      ) : "remedy" in state ? (
        <Button variant="outlined" href={state.remedy}>
          Show how
        </Button>
      ) : (
        <span className="k-quiet">{{ on: "On", refused: "Blocked", impossible: "Not possible here" }[state.is]}</span>
      )}
    </FormRow>
  );
  return onlyUnlessOn ? <div style={{ padding: "0 12px", borderTop: "1px solid var(--line)" }}>{row}</div> : row;
}
