/*
 * Edits a copy of a shortcut's fields and hands the result to the caller on submit. Typing,
 * pasting and the icon picker all change the copy through `updateFields`, and the badge shows the
 * chosen icon at once. Submitting checks the name, then the URL, and calls `onSubmit` and
 * `onClose` only if both pass. Closing without submitting discards the copy.
 */
import { mdiContentPaste } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type FormEvent, useId, useState } from "react";
import type { EditableShortcutFields } from "../../models/shortcuts/shortcut.ts";
import { readClipboardOrShowToast } from "../../services/read_clipboard.ts";
import {
  completeTypedAddress,
  getAddressFormatError,
  toHttpsUnlessConfiguredAsHttp,
} from "../../services/secure_address.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../common/icon_button.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { noAutoCorrectProps } from "../common/no_auto_correct.ts";
import { ShortcutIcon } from "./shortcut_icon.tsx";
import { ShortcutIconPicker } from "./shortcut_icon_picker.tsx";

/**
 * A name made only of spaces counts as empty.
 */
const isBlank = (text: string) => text.replaceAll(" ", "") === "";

/**
 * An empty string means "no error", so the result can serve directly as the field's helper text.
 */
const getNameErrorOrEmpty = (name: string): string => (isBlank(name) ? "Cannot be empty!" : "");

/**
 * Returns an error message if the URL is invalid or doesn't use HTTPS. Only a game server on this computer may use
 * HTTP.
 */
function getUrlErrorOrEmpty(url: string): string {
  // Lower case, so that a scheme typed in capitals is recognised as well.
  const text = url.trim().toLowerCase();
  // A text that contains both schemes, such as an HTTPS address with an HTTP one in its query,
  // isn't treated as plain HTTP.
  const isPlainHttp = text.includes("http://") && !text.includes("https://");
  // If the conversion leaves the HTTP address unchanged, HTTP is allowed for it, and only its
  // format is checked.
  return isPlainHttp && toHttpsUnlessConfiguredAsHttp(text) !== text
    ? "Invalid, HTTPS needed!"
    : getAddressFormatError(url);
}

interface Props {
  /** Initial values of the fields. */
  initialValues: EditableShortcutFields;
  /** Label of the submit button. */
  submitLabel: "Add" | "Save";
  maxNameLength: number;
  /** Help text below the URL field. */
  urlHelp?: string;
  onSubmit(fields: EditableShortcutFields): void;
  onClose(): void;
}

/** Dialog for a shortcut's name, URL, icon and colours. */
export function ShortcutDialog({ initialValues, submitLabel, maxNameLength, urlHelp, onSubmit, onClose }: Props) {
  // The initial values are read in the first render only. Later changes of the prop don't reach
  // the fields.
  const [fields, setFields] = useState(initialValues);
  const [errors, setErrors] = useState({ name: "", url: "" });
  // Links the submit button to the form through its `form` attribute, because the button is in the
  // dialog's actions and thus outside the form element.
  const formId = useId();
  const updateFields = (changes: Partial<EditableShortcutFields>) => {
    // Merges into the latest state, not into that of the render which created the function.
    // Pasting needs this: what the user types while the clipboard is being read would otherwise be
    // lost.
    setFields((current) => ({ ...current, ...changes }));
    // An edit to any field removes both messages. The next check happens on submit.
    setErrors({ name: "", url: "" });
  };

  const submitShortcut = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load a page.
    event.preventDefault();
    const name = getNameErrorOrEmpty(fields.name);
    // The URL is checked only when the name is fine, so the user sees one error at a time.
    const url = name ? "" : getUrlErrorOrEmpty(fields.url);
    setErrors({ name, url });
    if (name || url) return;
    // Stores the completed address, not the text as typed.
    onSubmit({ ...fields, url: completeTypedAddress(fields.url) ?? "" });
    onClose();
  };
  const pasteUrl = async () => {
    const text = await readClipboardOrShowToast();
    // Cut by hand to the field's limit of 300, because `maxLength` restricts typing but not values
    // set by code. Without any text, the current URL stays.
    if (text) updateFields({ url: text.slice(0, 300) });
  };

  // `noValidate` on the form turns off the browser's own messages, so errors appear in the fields'
  // helper texts.
  return (
    <KuvoDialog
      isForTyping
      name="Custom shortcut"
      onClose={onClose}
      closesOnOutsideTap={false}
      badge={<ShortcutIcon iconUrl={fields.iconUrl} color={fields.iconColor} size="l" />}
      actions={
        <>
          <Button type="submit" form={formId}>
            {submitLabel}
          </Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <form id={formId} noValidate onSubmit={submitShortcut}>
        <p className="k-t12">Add a name and URL for your custom shortcut.</p>
        <TextField
          label="Name"
          fullWidth
          margin="dense"
          value={fields.name}
          error={errors.name !== ""}
          helperText={errors.name}
          autoComplete="off"
          slotProps={{ htmlInput: { maxLength: maxNameLength, autoCapitalize: "sentences" } }}
          onChange={(event) => updateFields({ name: event.target.value })}
        />
        <div className="k-line" style={{ gap: 0, marginRight: -12 }}>
          <TextField
            label="URL"
            fullWidth
            margin="dense"
            value={fields.url}
            error={errors.url !== ""}
            helperText={errors.url}
            autoComplete="off"
            slotProps={{
              htmlInput: { maxLength: 300, inputMode: "url", ...noAutoCorrectProps },
            }}
            onChange={(event) => updateFields({ url: event.target.value })}
          />
          <IconButton icon={mdiContentPaste} label="Paste" onTap={() => unawaited(pasteUrl, "paste")} />
        </div>
        {urlHelp && (
          <p className="k-help" style={{ margin: "4px 0 12px" }}>
            {urlHelp}
          </p>
        )}
        <ShortcutIconPicker
          selectedIconUrl={fields.iconUrl}
          iconColor={fields.iconColor}
          borderColor={fields.color}
          onIconOptionChange={({ path }) => updateFields({ iconUrl: path })}
          onIconColorChange={(iconColor) => updateFields({ iconColor })}
          onBorderColorChange={(color) => updateFields({ color })}
        />
      </form>
    </KuvoDialog>
  );
}
