import { mdiAlert } from "@mdi/js";
import { platform } from "../../platform/platform.ts";
import { Icon } from "../common/icon.tsx";
import "./notifications.css";

/**
 * Says below an alert's switch that the local game never sends this alert. Hidden while the app uses the real cloud.
 */
export const LocalGameLacksAlertWarning = () =>
  platform().config.usesLocalCloud && (
    <span className="k-never-sent k-orange">
      <Icon path={mdiAlert} size="s" /> The local game never sends this alert.
    </span>
  );
