import { mdiMessageTextOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type FormEvent, useId, useState } from "react";
import { the } from "../../config/registry.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";

/** Edits the title and text of the landing notification. */
export function TravelNotificationTextDialog({ onClose }: { onClose(): void }) {
  const settings = the("SettingsProvider");
  const [notificationTitle, setNotificationTitle] = useState(settings.travelNotificationTitle);
  const [notificationBody, setNotificationBody] = useState(settings.travelNotificationBody);
  const [wasSubmitted, setWasSubmitted] = useState(false);
  const formId = useId();
  const isBlankText = (text: string) => text.trim() === "";
  const saveTexts = (event: FormEvent) => {
    event.preventDefault();
    setWasSubmitted(true);
    if (isBlankText(notificationTitle) || isBlankText(notificationBody)) return;
    onClose();
    settings.travelNotificationTitle = notificationTitle;
    settings.travelNotificationBody = notificationBody;
    showToast({ text: "Notification details changed!", color: toastPalette.green, seconds: 3 });
  };
  const renderField = (label: string, text: string, maxLength: number, onChange: (text: string) => void) => (
    <TextField
      fullWidth
      margin="normal"
      label={label}
      value={text}
      error={wasSubmitted && isBlankText(text)}
      helperText={wasSubmitted && isBlankText(text) && "Cannot be empty!"}
      autoComplete="off"
      multiline={maxLength > 20}
      maxRows={2}
      slotProps={{ htmlInput: { maxLength } }}
      onChange={(event) => onChange(event.target.value)}
    />
  );
  return (
    <KuvoDialog
      isForTyping
      title="Travel notification"
      badge={{ icon: mdiMessageTextOutline }}
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        <>
          <Button type="submit" form={formId}>
            Change
          </Button>
          <Button onClick={onClose}>Cancel</Button>
        </>
      }
    >
      <form id={formId} noValidate onSubmit={saveTexts}>
        {renderField("Notification title", notificationTitle, 15, setNotificationTitle)}
        {renderField("Notification description", notificationBody, 50, setNotificationBody)}
      </form>
    </KuvoDialog>
  );
}
