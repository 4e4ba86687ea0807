/*
 * Shows help on stakeouts together with one setting, the greatest age in minutes of a change that
 * may still cause an alert. The number field checks the typed value against the rules below and
 * writes accepted numbers to SettingsProvider. Closing the dialog submits the field first, so no
 * separate save button is needed.
 */
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useNumberField } from "../../widgets/common/number_field.tsx";
import { LimitField } from "./limit_field.tsx";

/**
 * The unit is minutes: 2880 / 60 = 48 hours, the 2 days in the message.
 */
const maxAlertedChangeAgeRules = {
  min: 1,
  max: 2880,
  tooHighError: "Max 2 days (2880)!",
  tooLowError: "Min 1 minute!",
};
/**
 * Used for the visible row label and for the accessible name of the field, which keeps the two the
 * same.
 */
const maxAlertedChangeAgeLabel = "Max alert delay (minutes)";

/** Explains stakeouts, and sets the maximum age of a change that still triggers an alert. */
export function StakeoutsInfoDialog({ onClose }: { onClose(): void }) {
  const settings = the("SettingsProvider");
  // The field starts from the stored setting. This callback receives the number on submit and
  // assigns it; the typed text isn't written to the settings before that.
  const limitField = useNumberField(settings.stakeoutsFetchDelayLimit, maxAlertedChangeAgeRules, (minutes) => {
    settings.stakeoutsFetchDelayLimit = minutes;
  });
  // Submits explicitly: the "back" button removes the dialog before its field receives a blur event.
  const saveAndClose = () => {
    // Must run before onClose, which lets the parent remove the dialog and its field. A rejected
    // number doesn't keep the dialog open: typing 3000 closes it with the old setting in place.
    limitField.submitNumber();
    onClose();
  };
  // The dialog's own closing and the button share saveAndClose, so both keep what was typed. Taps
  // outside don't close it.
  return (
    <KuvoDialog
      title="Stakeouts...?"
      closesOnOutsideTap={false}
      onClose={saveAndClose}
      actions={<Button onClick={saveAndClose}>Sounds good!</Button>}
    >
      <div className="st-info">
        <b>GENERAL</b>
        <p>The Stakeouts section allows you configure specific alerts for players of your choice.</p>
        <p>
          Please be aware that these alerts are only active while using Zendra Kuvo. They will NOT generate
          notifications if the app is in the background or closed.
        </p>
        <p>
          There is a maximum of 15 slots for targets and each one of them is updated every 30 seconds, minimizing API
          usage as much as practicable
        </p>
        <b>DELAYED ALERTS</b>
        <p>
          Whenever you launch the application, or when stakeouts are re-enabled (using the main switch), some of your
          targets might be out of date. If this situation, you might get instant alert for a condition that is no longer
          true (e.g.: you relaunch Zendra Kuvo after 12 hours of no use, and some of your targets cause alerts for
          changes that took place hours ago that are no longer useful).
        </p>
        <p>
          By default, changes that happened more than 60 minutes ago won't generate an alert, but you can change this
          setting here:
        </p>
        <FormRow label={maxAlertedChangeAgeLabel}>
          <LimitField label={maxAlertedChangeAgeLabel} limitField={limitField} />
        </FormRow>
      </div>
    </KuvoDialog>
  );
}
