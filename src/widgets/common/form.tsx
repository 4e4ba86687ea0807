import { mdiInformationOutline } from "@mdi/js";
import MenuItem from "@mui/material/MenuItem";
import Select from "@mui/material/Select";
import Switch from "@mui/material/Switch";
import { type ReactNode, useId } from "react";
import { IconButton } from "./icon_button.tsx";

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
  /** Stands below in quiet italics. */
  help?: ReactNode;
  /** Opens an explanation. */
  onInfo?(): void;
  /** Belongs to the row above it. */
  inner?: boolean;
  labelId?: string;
  children?: ReactNode;
}

export function FormRow({ label, help, onInfo, inner, labelId, children }: RowProps) {
  return (
    <>
      <div className={`k-opt ${inner ? "k-in" : ""}`}>
        <span>
          <span id={labelId}>{label}</span>
          {onInfo && (
            <IconButton
              small
              size="s"
              path={mdiInformationOutline}
              label="What is this?"
              className="k-quiet"
              onTap={onInfo}
            />
          )}
        </span>
        {children}
      </div>
      {help && <p className={`k-help ${inner ? "k-in" : ""}`}>{help}</p>}
    </>
  );
}

interface SwitchRowProps extends Omit<RowProps, "children" | "labelId"> {
  value: boolean;
  onChange(value: boolean): void;
  disabled?: boolean;
}

export function SwitchRow({ value, onChange, disabled, ...row }: SwitchRowProps) {
  const id = useId();
  return (
    <FormRow {...row} labelId={id}>
      <Switch
        checked={value}
        disabled={disabled}
        onChange={(_, on) => onChange(on)}
        slotProps={{ input: { "aria-labelledby": id } }}
      />
    </FormRow>
  );
}

interface SelectRowProps<T extends string | number> extends Omit<RowProps, "children" | "labelId"> {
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
