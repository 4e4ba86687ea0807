import { mdiArrowRight, mdiInformationOutline } from "@mdi/js";
import MenuItem from "@mui/material/MenuItem";
import Select from "@mui/material/Select";
import Switch from "@mui/material/Switch";
import { type ReactNode, useId } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "./icon_button.tsx";
import { LongText } from "./long_text.tsx";

/** A group of rows under its small centred title. */
export function FormSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="k-sec">{title}</h2>
      {children}
    </section>
  );
}

interface RowProps {
  label: ReactNode;
  /** Stands below in quiet italics; a long text opens on demand. */
  help?: ReactNode;
  /** The help tells what may go wrong: it stays whole. */
  warns?: boolean;
  /** Opens an explanation. */
  onInfo?(): void;
  /** Small buttons after the label. */
  beside?: ReactNode;
  /** Belongs to the row above it. */
  inner?: boolean;
  labelId?: string;
  /** The control that a tap on the label means, too. */
  controlId?: string;
  /** A tap anywhere in the row means its icon button. */
  whole?: boolean;
  children?: ReactNode;
}

export function FormRow({ label, help, warns, onInfo, beside, inner, labelId, controlId, whole, children }: RowProps) {
  const ownId = useId();
  // A button that only says "Clear" or "View" is heard with the row's name.
  const group = children && !labelId && !controlId && !whole ? { role: "group", "aria-labelledby": ownId } : {};
  return (
    <>
      <div className={`k-opt ${inner ? "k-in" : ""} ${whole ? "k-whole" : ""}`} {...group}>
        <span>
          {controlId ? (
            <label id={labelId} htmlFor={controlId}>
              {label}
            </label>
          ) : (
            <span id={labelId ?? ownId}>{label}</span>
          )}
          {onInfo && (
            <IconButton
              small
              size="s"
              path={mdiInformationOutline}
              label={typeof label === "string" ? `About "${label}"` : "What is this?"}
              className="k-quiet"
              onTap={onInfo}
            />
          )}
          {beside}
        </span>
        {children}
      </div>
      {help && (
        <p className={`k-help ${inner ? "k-in" : ""}`}>
          {typeof help === "string" && !warns ? <LongText text={help} /> : help}
        </p>
      )}
    </>
  );
}

interface OpenRowProps extends Pick<RowProps, "help" | "warns" | "inner"> {
  label: string;
  icon?: string;
  /** Only for a state; else the icon is quiet. */
  color?: string;
  disabled?: boolean;
  open(): Promise<unknown>;
}

/** A row that leads to another page. */
export function OpenRow({ label, icon = mdiArrowRight, color, disabled, open, ...row }: OpenRowProps) {
  return (
    <FormRow {...row} label={<span className={disabled ? "k-quiet" : ""}>{label}</span>} whole>
      <IconButton path={icon} color={color} label={label} disabled={disabled} onTap={() => unawaited(open, label)} />
    </FormRow>
  );
}

type ControlRowProps = Omit<RowProps, "children" | "labelId" | "controlId" | "whole">;

interface SwitchRowProps extends ControlRowProps {
  value: boolean;
  onChange(value: boolean): void;
  disabled?: boolean;
  /** On, it hides something: then it is red. */
  hides?: boolean;
}

export function SwitchRow({ value, onChange, disabled, hides, ...row }: SwitchRowProps) {
  const id = useId();
  return (
    <FormRow {...row} labelId={id} controlId={`${id}-switch`}>
      <Switch
        id={`${id}-switch`}
        className={hides ? "k-hides" : undefined}
        checked={value}
        disabled={disabled}
        onChange={(_, on) => onChange(on)}
        slotProps={{ input: { "aria-labelledby": id } }}
      />
    </FormRow>
  );
}

interface SelectRowProps<T extends string | number> extends ControlRowProps {
  value: T;
  options: readonly (readonly [T, string])[];
  onChange(value: T): void;
  disabled?: boolean;
}

export function SelectRow<T extends string | number>({
  value,
  options,
  onChange,
  disabled,
  ...row
}: SelectRowProps<T>) {
  const id = useId();
  return (
    <FormRow {...row} labelId={id}>
      <Select
        value={options.some(([option]) => option === value) ? value : ""}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value as T)}
        labelId={id}
      >
        {options.map(([option, text]) => (
          <MenuItem key={option} value={option}>
            {text}
          </MenuItem>
        ))}
      </Select>
    </FormRow>
  );
}
