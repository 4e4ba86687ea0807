import Button from "@mui/material/Button";
import { useEffect, useId, useState } from "react";
import { the } from "../../config/registry.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import { CardProblem, Loading } from "../../widgets/common/states.tsx";

interface Quiet {
  isOn: boolean;
  start: string;
  end: string;
}

/** The hours in which no chat message comes, as the chat service keeps them for all of the player's devices. */
export default function SendbirdDoNotDisturbDialog() {
  const { close } = useOpenPage();
  const chat = the("SendbirdController");
  const [quiet, setQuiet] = useState<Quiet | "loading" | "unknown">("loading");
  const [isSaving, setIsSaving] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once an opening
  useEffect(() => {
    const load = async () => {
      const isKnown = await chat.getDoNotDisturbSettings();
      const { doNotDisturbEnabled: isOn, doNotDisturbStart: start, doNotDisturbEnd: end } = chat;
      setQuiet(isKnown ? { isOn, start, end } : "unknown");
    };
    unawaited(load, "do not disturb");
  }, []);
  const known = typeof quiet === "string" ? null : quiet;
  const save = async ({ isOn, start, end }: Quiet) => {
    setIsSaving(true);
    const isSaved = await chat.setDoNotDisturbSettings(isOn, start, end);
    setIsSaving(false);
    if (isSaved) close();
    else showToast({ text: "Failed to save settings. Please try again.", color: toastColors.red, seconds: 4 });
  };
  return (
    <KuvoDialog
      title="Do Not Disturb"
      onClose={close}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button disabled={!known || isSaving} onClick={() => known && unawaited(save(known), "do not disturb")}>
            Save
          </Button>
        </>
      }
    >
      {quiet === "loading" && <Loading text="Fetching settings..." />}
      {quiet === "unknown" && (
        <section className="k-none">
          <CardProblem text="Failed to load settings from the server." />
          <p>Please try again later.</p>
        </section>
      )}
      {known && (
        <>
          <p className="k-help">
            Here you can specify the time intervals where you don't want to be notified about chat messages.
          </p>
          <SwitchRow label="Enable" value={known.isOn} onChange={(isOn) => setQuiet({ ...known, isOn })} />
          <TimeRow
            label="Start time"
            value={known.start}
            disabled={!known.isOn}
            onChange={(start) => setQuiet({ ...known, start })}
          />
          <TimeRow
            label="End time"
            value={known.end}
            disabled={!known.isOn}
            onChange={(end) => setQuiet({ ...known, end })}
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
        // Emptied, it has no time to keep.
        onChange={({ target }) => target.value && onChange(target.value)}
      />
    </FormRow>
  );
}
