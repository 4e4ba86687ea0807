import { mdiChevronDown, mdiChevronUp, mdiClose, mdiContentCopy, mdiDeleteOutline, mdiPencil } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type ReactNode, useRef, useState } from "react";
import { copyText } from "../../services/copy_text.ts";
import { clock } from "../../utils/clock.ts";
import { formatLocalIsoDate, getIsoDateEndMs } from "../../utils/days.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { noAutoCorrectProps } from "../../widgets/common/no_auto_correct.ts";
import { cutToRowLength, ExpandableText } from "./expandable_text.tsx";

/** A collapsible section, closed at first. */
export function CollapsibleSection({
  title,
  subtitle,
  children,
}: {
  title: string;
  subtitle?: string;
  children: ReactNode;
}) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="k-card dt-fold">
      <button type="button" className="k-tap" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <span className="k-grow">
          <b className="dt-name">{title}</b>
          {subtitle && <span className="k-t12 k-quiet">{subtitle}</span>}
        </span>
        <Icon path={isOpen ? mdiChevronUp : mdiChevronDown} className="k-quiet" />
      </button>
      {isOpen && children}
    </section>
  );
}

interface StorageEntryRowProps {
  cellTexts: readonly string[];
  onOpen(): void;
  /** Buttons at the end of the row. */
  children: ReactNode;
}

/** A row with a stored entry. A tap opens its details. */
export const StorageEntryRow = ({ cellTexts, onOpen, children }: StorageEntryRowProps) => (
  <div className="dt-row dt-entry">
    <button type="button" className="k-tap" onClick={onOpen}>
      {cellTexts.map((text, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the cells never change their order
        <span key={index} className="k-clamp">
          {cutToRowLength(text)}
        </span>
      ))}
    </button>
    <span className="dt-end">{children}</span>
  </div>
);

interface StorageEntryDialogProps {
  title: string;
  value: string;
  expiresMs?: number;
  onEditButtonTap(): void;
  /** Undefined for entries that can't be deleted individually. */
  onDelete?(): Promise<unknown>;
  onClose(): void;
}

const copyValue = (value: string) => copyText(value, { text: "Value copied", seconds: 4, isAboutBrowser: true });

/** Maximum number of characters for editing. A text field lays out the whole text again after each key press. */
const maxEditableLength = 100_000;

/** Shows a stored entry in full, with buttons to edit, copy and delete it. */
export function StorageEntryDetailsDialog({
  title,
  value,
  expiresMs,
  onEditButtonTap,
  onDelete,
  onClose,
}: StorageEntryDialogProps) {
  const isTooLongToEdit = value.length > maxEditableLength;
  return (
    <KuvoDialog
      title={<span className="k-clamp">{cutToRowLength(title)}</span>}
      onClose={onClose}
      actions={
        <>
          <IconButton icon={mdiPencil} label="Edit" disabled={isTooLongToEdit} onTap={onEditButtonTap} />
          <IconButton
            icon={mdiContentCopy}
            label="Copy"
            onTap={() => {
              onClose();
              unawaited(copyValue(value), "copy value");
            }}
          />
          {onDelete && (
            <IconButton
              icon={mdiDeleteOutline}
              color="var(--red)"
              label="Delete"
              onTap={() => unawaited(onDelete().then(onClose), "delete entry")}
            />
          )}
          <span className="k-grow" />
          <Button onClick={onClose}>CLOSE</Button>
        </>
      }
    >
      <b>Value:</b>
      <p className="dt-value">
        <ExpandableText text={value} />
      </p>
      {isTooLongToEdit && <p className="k-quiet k-t12">This value is too long to be edited here.</p>}
      {expiresMs !== undefined && (
        <>
          <b>Expires:</b>
          <p className="dt-value">{formatLocalIsoDate(expiresMs)}</p>
        </>
      )}
    </KuvoDialog>
  );
}

interface EditStorageEntryDialogProps {
  name: string;
  value: string;
  /** Resolves to false if saving failed. The dialog then stays open with the typed value. */
  onSave(value: string): Promise<boolean>;
  onClose(): void;
  /** Further fields, shown below the text field. */
  children?: ReactNode;
}

export function EditStorageEntryDialog({
  name,
  value: initialValue,
  onSave,
  onClose,
  children,
}: EditStorageEntryDialogProps) {
  const [value, setValue] = useState(initialValue);
  const latestValue = useRef(initialValue);
  const saveValue = async () => {
    // Keeps the dialog open if the user has changed the text while it was being saved.
    if ((await onSave(value)) && latestValue.current === value) onClose();
  };
  return (
    <KuvoDialog
      isForTyping
      title={<span className="k-clamp">Edit {cutToRowLength(name)}</span>}
      onClose={onClose}
      closesOnOutsideTap={false}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button onClick={() => unawaited(saveValue, "save entry")}>Save</Button>
        </>
      }
    >
      <TextField
        label="Value"
        fullWidth
        multiline
        maxRows={5}
        margin="dense"
        value={value}
        onChange={(event) => {
          latestValue.current = event.target.value;
          setValue(event.target.value);
        }}
        slotProps={{ htmlInput: noAutoCorrectProps }}
      />
      {children}
    </KuvoDialog>
  );
}

interface NewStorageEntryFormProps<F extends string> {
  fields: readonly (readonly [name: F, label: string])[];
  initialTexts: Readonly<Record<F, string>>;
  /** Name of the field that may stay empty. */
  fieldThatMayBeEmpty?: F;
  buttonLabel: string;
  /** Resolves to false if adding failed. The typed texts then stay. */
  onAdd(texts: Readonly<Record<F, string>>): Promise<boolean>;
  /** Further fields, shown above the button. */
  children?: ReactNode;
}

export function NewStorageEntryForm<F extends string>({
  fields,
  initialTexts,
  fieldThatMayBeEmpty,
  buttonLabel,
  onAdd,
  children,
}: NewStorageEntryFormProps<F>) {
  const [texts, setTexts] = useState(initialTexts);
  const [hasSubmitted, setHasSubmitted] = useState(false);
  const isFieldMissing = (field: F) => field !== fieldThatMayBeEmpty && texts[field] === "";
  const submitEntry = async () => {
    setHasSubmitted(true);
    if (fields.some(([field]) => isFieldMissing(field)) || !(await onAdd(texts))) return;
    // Keeps text that the user has typed for the next entry in the meantime.
    setTexts((now) => (now === texts ? initialTexts : now));
    setHasSubmitted(false);
  };
  return (
    <form
      className="dt-form"
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        unawaited(submitEntry, "add entry");
      }}
    >
      {fields.map(([field, name]) => (
        <TextField
          key={field}
          label={name}
          value={texts[field]}
          error={hasSubmitted && isFieldMissing(field)}
          helperText={hasSubmitted && isFieldMissing(field) && "Required"}
          onChange={(event) => setTexts({ ...texts, [field]: event.target.value })}
          slotProps={{ htmlInput: noAutoCorrectProps }}
        />
      ))}
      {children}
      <Button type="submit" variant="contained">
        {buttonLabel}
      </Button>
    </form>
  );
}

interface ExpiryDateFieldProps {
  label: string;
  /** Epoch milliseconds. Undefined: the cookie expires with the session. */
  expiresMs: number | undefined;
  onChange(value: number | undefined): void;
}

/** Selects the day on which a cookie expires. */
export const ExpiryDateField = ({ label, expiresMs, onChange }: ExpiryDateFieldProps) => (
  <div className="dt-expiry">
    <label>
      <small>{label}</small>
      {expiresMs === undefined ? "Session" : formatLocalIsoDate(expiresMs)}
      <input
        type="date"
        aria-label={label}
        min={formatLocalIsoDate(clock.now())}
        max="9999-01-01"
        value={expiresMs === undefined ? "" : formatLocalIsoDate(expiresMs)}
        onChange={(event) => event.target.value && onChange(getIsoDateEndMs(event.target.value))}
      />
    </label>
    {expiresMs !== undefined && (
      <IconButton icon={mdiClose} label="Ends with the session" onTap={() => onChange(undefined)} />
    )}
  </div>
);
