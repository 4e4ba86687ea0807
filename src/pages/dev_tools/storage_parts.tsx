import { mdiChevronDown, mdiChevronUp, mdiClose, mdiContentCopy, mdiDeleteOutline, mdiPencil } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type ReactNode, useRef, useState } from "react";
import { copyText } from "../../services/copy_text.ts";
import { clock } from "../../utils/clock.ts";
import { dayOf, endOf } from "../../utils/days.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { asTyped } from "../../widgets/common/as_typed.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { beginningOf, PageText } from "./page_text.tsx";

/** A part of the storage under its title, folded at first. */
export function Fold({ title, more, children }: { title: string; more?: string; children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="k-card dt-fold">
      <button type="button" className="k-tap" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <span className="k-grow">
          <b className="dt-name">{title}</b>
          {more && <span className="k-t12 k-quiet">{more}</span>}
        </span>
        <Icon path={isOpen ? mdiChevronUp : mdiChevronDown} className="k-quiet" />
      </button>
      {isOpen && children}
    </section>
  );
}

interface RowProps {
  cells: readonly string[];
  onOpen(): void;
  /** At its end. */
  children: ReactNode;
}

/** What is kept under a name: a tap shows all of it. */
export const EntryRow = ({ cells, onOpen, children }: RowProps) => (
  <div className="dt-row dt-entry">
    <button type="button" className="k-tap" onClick={onOpen}>
      {cells.map((text, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the cells never move
        <span key={place} className="k-clamp">
          {beginningOf(text)}
        </span>
      ))}
    </button>
    <span className="dt-end">{children}</span>
  </div>
);

interface EntryDialogProps {
  title: string;
  value: string;
  expiresMs?: number;
  onEdit(): void;
  /** Absent: it can't be deleted by itself. */
  onDelete?(): Promise<unknown>;
  onClose(): void;
}

const copy = (value: string) => copyText(value, { text: "Value copied", seconds: 4, ofBrowser: true });

/** In letters: a field lays all of them out anew with each that is typed. */
const mostEdited = 100_000;

/** All of an entry, and what can be done with it. */
export function EntryDialog({ title, value, expiresMs, onEdit, onDelete, onClose }: EntryDialogProps) {
  const isTooLong = value.length > mostEdited;
  return (
    <KuvoDialog
      title={<span className="k-clamp">{beginningOf(title)}</span>}
      onClose={onClose}
      actions={
        <>
          <IconButton path={mdiPencil} label="Edit" disabled={isTooLong} onTap={onEdit} />
          <IconButton
            path={mdiContentCopy}
            label="Copy"
            onTap={() => {
              onClose();
              unawaited(copy(value), "copy value");
            }}
          />
          {onDelete && (
            <IconButton
              path={mdiDeleteOutline}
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
        <PageText text={value} />
      </p>
      {isTooLong && <p className="k-quiet k-t12">It is too long to be edited here.</p>}
      {expiresMs !== undefined && (
        <>
          <b>Expires:</b>
          <p className="dt-value">{dayOf(expiresMs)}</p>
        </>
      )}
    </KuvoDialog>
  );
}

interface EditDialogProps {
  name: string;
  value: string;
  /** False: it stays open, with what the player wrote. */
  onSave(value: string): Promise<boolean>;
  onClose(): void;
  /** Other things to change. */
  children?: ReactNode;
}

export function EditDialog({ name, value: first, onSave, onClose, children }: EditDialogProps) {
  const [value, setValue] = useState(first);
  const typed = useRef(first);
  const save = async () => {
    // The player may have typed on since.
    if ((await onSave(value)) && typed.current === value) onClose();
  };
  return (
    <KuvoDialog
      title={<span className="k-clamp">Edit {beginningOf(name)}</span>}
      onClose={onClose}
      dismissible={false}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button onClick={() => unawaited(save, "save entry")}>Save</Button>
        </>
      }
    >
      <TextField
        label="Value"
        fullWidth
        multiline
        maxRows={5}
        margin="dense"
        autoFocus
        value={value}
        onChange={(event) => {
          typed.current = event.target.value;
          setValue(event.target.value);
        }}
        slotProps={{ htmlInput: asTyped }}
      />
      {children}
    </KuvoDialog>
  );
}

interface NewEntryProps<F extends string> {
  fields: readonly (readonly [name: F, label: string])[];
  first: Readonly<Record<F, string>>;
  /** May stay empty. */
  optional?: F;
  /** On its button. */
  label: string;
  /** False: what the player wrote stays. */
  onAdd(texts: Readonly<Record<F, string>>): Promise<boolean>;
  /** What else belongs to it. */
  children?: ReactNode;
}

export function NewEntry<F extends string>({ fields, first, optional, label, onAdd, children }: NewEntryProps<F>) {
  const [texts, setTexts] = useState(first);
  const [isChecked, setIsChecked] = useState(false);
  const isMissing = (field: F) => field !== optional && texts[field] === "";
  const add = async () => {
    setIsChecked(true);
    if (fields.some(([field]) => isMissing(field)) || !(await onAdd(texts))) return;
    // The next one may be begun by now.
    setTexts((now) => (now === texts ? first : now));
    setIsChecked(false);
  };
  return (
    <form
      className="dt-form"
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        unawaited(add, "add entry");
      }}
    >
      {fields.map(([field, name]) => (
        <TextField
          key={field}
          label={name}
          value={texts[field]}
          error={isChecked && isMissing(field)}
          helperText={isChecked && isMissing(field) && "Required"}
          onChange={(event) => setTexts({ ...texts, [field]: event.target.value })}
          slotProps={{ htmlInput: asTyped }}
        />
      ))}
      {children}
      <Button type="submit" variant="contained">
        {label}
      </Button>
    </form>
  );
}

interface ExpiryProps {
  label: string;
  /** Undefined: with the session. */
  value: number | undefined;
  onChange(value: number | undefined): void;
}

/** The last day of a cookie. */
export const Expiry = ({ label, value, onChange }: ExpiryProps) => (
  <div className="dt-expiry">
    <label>
      <small>{label}</small>
      {value === undefined ? "Session" : dayOf(value)}
      <input
        type="date"
        aria-label={label}
        min={dayOf(clock.now())}
        max="9999-01-01"
        value={value === undefined ? "" : dayOf(value)}
        onChange={(event) => event.target.value && onChange(endOf(event.target.value))}
      />
    </label>
    {value !== undefined && (
      <IconButton path={mdiClose} label="Ends with the session" onTap={() => onChange(undefined)} />
    )}
  </div>
);
