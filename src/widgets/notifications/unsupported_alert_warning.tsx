import { mdiAlert } from "@mdi/js";
import { platform } from "../../platform/platform.ts";
import { Icon } from "../common/icon.tsx";
import "./notifications.css";

/** Warns below the switch of an alert that the local game's alert server doesn't support. */
export const UnsupportedAlertWarning = () =>
  platform().config.usesLocalCloud && (
    <span className="k-never-sent k-orange">
      <Icon path={mdiAlert} size="s" /> The local game never sends this alert.
    </span>
  );
