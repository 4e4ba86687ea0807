/*
 * Renders a fixed list of recovery steps as an alert dialog that takes the focus when it appears.
 * It holds no state: its one button calls `acknowledge`, and the caller decides what happens then.
 */
import {
  mdiAlertCircleOutline,
  mdiArchiveOutline,
  mdiCogRefreshOutline,
  mdiKey,
  mdiKeyRemove,
  mdiRestart,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { Icon } from "../common/icon.tsx";
import "./auth.css";

/**
 * Each entry is an icon path, a title and a description, in the order in which the list below
 * takes them apart. The titles also serve as React keys, so they must differ, and their numbers
 * are plain text that has to be adapted when entries move.
 */
const recoveryInstructions = [
  [
    mdiRestart,
    "1. Kill and relaunch the app",
    "If you haven't already done it, close Zendra Kuvo completely and open it again to retry the sync.",
  ],
  [mdiKeyRemove, "2. Remove your API key", "Open Settings and use the remove option to clear the existing key."],
  [mdiKey, "3. Re-enter the same key", "Paste the same API key again to re-establish the connection."],
  [
    mdiCogRefreshOutline,
    "4. Review Settings and Alerts",
    "Confirm your preferences and notification channels are configured correctly.",
  ],
  [
    mdiArchiveOutline,
    "5. Restore a local backup",
    "If things still look wrong, import the latest local backup you created.",
  ],
] as const;

/** Focuses the message, because it appears without an action of the user and screen readers would not read it. */
const focusOnMount = (section: HTMLElement | null) => section?.focus();

/** Tells the user that their cloud account couldn't be restored, and what may help. */
export default function AuthenticationTimeoutWidget({ acknowledge }: { acknowledge(): void }) {
  // A section can take the focus from a script because of `tabIndex={-1}`. The ref callback is
  // defined outside the component so that it stays the same function: React would call a new one
  // after every render and pull the focus back from the button.
  return (
    <section
      ref={focusOnMount}
      className="k-auth"
      role="alertdialog"
      aria-label="We can't sync your settings"
      tabIndex={-1}
    >
      <Icon path={mdiAlertCircleOutline} className="k-auth-fault" />
      <h1>We can't sync your settings</h1>
      <p>
        Your Firebase session did not restore. Try relaunching the app first, then follow the steps below to get back in
        sync.
      </p>
      <p>
        <b>Follow these recovery steps:</b>
      </p>
      <ul>
        {recoveryInstructions.map(([icon, title, description]) => (
          <li key={title}>
            <Icon path={icon} />
            <span>
              <b>{title}</b>
              <br />
              <small>{description}</small>
            </span>
          </li>
        ))}
      </ul>
      <Button variant="contained" fullWidth onClick={acknowledge}>
        Understood
      </Button>
    </section>
  );
}
