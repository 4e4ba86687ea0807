/*
 * Loads the chat's quiet hours when the dialog opens, lets the user edit a local copy and writes
 * it back only on Save. One state value holds either a marker for loading or failure or the
 * editable hours, and it decides which body appears and whether Save can be pressed. Each edit
 * replaces the whole object, so Cancel only has to close the dialog to drop the changes. The time
 * rows are locked while the switch is off, yet their values are kept and still sent on saving.
 */
import Button from "@mui/material/Button";
import { useEffect, useId, useState } from "react";
import { the } from "../../config/registry.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { CardErrorMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";

/** Daily period without chat notifications. Times have the form "23:30". */
interface ChatQuietHours {
  isOn: boolean;
  start: string;
  end: string;
}

/** Sets the hours without chat notifications. The chat service applies them to all of the user's devices. */
export default function SendbirdDoNotDisturbDialog() {
  const { close } = usePageHandle();
  const chat = the("SendbirdController");
  // The two strings stand for the states without data, so no made-up default hours can be shown,
  // or saved as if they had come from the server.
  const [quietHours, setQuietHours] = useState<ChatQuietHours | "loading" | "unknown">("loading");
  const [isSaving, setIsSaving] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads only when the dialog opens
  useEffect(() => {
    const loadQuietHours = async () => {
      const isLoaded = await chat.getDoNotDisturbSettings();
      // The awaited result only tells whether loading worked. The hours themselves are read from
      // the controller's fields, so this has to come after the await.
      const { doNotDisturbEnabled: isOn, doNotDisturbStart: start, doNotDisturbEnd: end } = chat;
      setQuietHours(isLoaded ? { isOn, start, end } : "unknown");
    };
    unawaited(loadQuietHours, "do not disturb");
  }, []);
  // Null in both states without data. Checking for a string is enough, because loaded hours are an
  // object.
  const loadedHours = typeof quietHours === "string" ? null : quietHours;
  const saveQuietHours = async ({ isOn, start, end }: ChatQuietHours) => {
    setIsSaving(true);
    const isSaved = await chat.setDoNotDisturbSettings(isOn, start, end);
    // Unlocks Save before looking at the result: if the service reports false, the dialog stays
    // open with the edits and the user can press Save again.
    setIsSaving(false);
    if (isSaved) close();
    else showToast({ text: "Failed to save settings. Please try again.", color: toastPalette.red, seconds: 4 });
  };
  return (
    <KuvoDialog
      title="Do Not Disturb"
      onClose={close}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button
            disabled={!loadedHours || isSaving}
            onClick={() => loadedHours && unawaited(saveQuietHours(loadedHours), "do not disturb")}
          >
            Save
          </Button>
        </>
      }
    >
      {quietHours === "loading" && <LoadingMessage text="Fetching settings..." />}
      {quietHours === "unknown" && (
        <section className="k-none">
          <CardErrorMessage text="Failed to load settings from the server." />
          <p>Please try again later.</p>
        </section>
      )}
      {loadedHours && (
        <>
          <p className="k-help">
            Here you can specify the time intervals where you don't want to be notified about chat messages.
          </p>
          <SwitchRow
            label="Enable"
            value={loadedHours.isOn}
            onChange={(isOn) => setQuietHours({ ...loadedHours, isOn })}
          />
          <TimeRow
            label="Start time"
            value={loadedHours.start}
            disabled={!loadedHours.isOn}
            onChange={(start) => setQuietHours({ ...loadedHours, start })}
          />
          <TimeRow
            label="End time"
            value={loadedHours.end}
            disabled={!loadedHours.isOn}
            onChange={(end) => setQuietHours({ ...loadedHours, end })}
          />
          <FormRow label="Timezone">
            <span className="k-quiet">{chat.getLocalTimeZone()}</span>
          </FormRow>
        </>
      )}
    </KuvoDialog>
  );
}

interface TimeRowProps {
  label: string;
  value: string;
  disabled: boolean;
  /**
   * Never receives an empty string, so while the field is emptied the caller keeps the last full
   * time, such as "23:30".
   */
  onChange(time: string): void;
}

function TimeRow({ label, value, disabled, onChange }: TimeRowProps) {
  const id = useId();
  return (
    <FormRow label={label} controlId={id}>
      <input
        id={id}
        type="time"
        className="al-time"
        required
        value={value}
        disabled={disabled}
        // Ignores an emptied field, because a time is required.
        onChange={({ target }) => target.value && onChange(target.value)}
      />
    </FormRow>
  );
}
