import { mdiArrowRight, mdiInformationOutline } from "@mdi/js";
import MenuItem from "@mui/material/MenuItem";
import Select from "@mui/material/Select";
import Switch from "@mui/material/Switch";
import { type ReactNode, useId } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "./icon_button.tsx";
import { TextWithMoreButton } from "./long_text.tsx";

/** A group of form rows below a small centred title. */
export function FormSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="k-sec">{title}</h2>
      {children}
    </section>
  );
}

interface FormRowProps {
  label: ReactNode;
  /** Help text below the row. Long strings are shortened, with a "More" button. */
  help?: ReactNode;
  /** Whether the help text is never shortened, because it is a warning. */
  isHelpShownInFull?: boolean;
  /** Shows an info button after the label, which calls this function. */
  onInfoTap?(): void;
  /** Small buttons after the label. */
  buttonsAfterLabel?: ReactNode;
  /** Whether the row belongs to the row above and is indented. */
  isIndented?: boolean;
  labelId?: string;
  /** Id of the control that a tap on the label activates. */
  controlId?: string;
  /** Whether a tap anywhere in the row activates its icon button. */
  isRowTappable?: boolean;
  children?: ReactNode;
}

export function FormRow({
  label,
  help,
  isHelpShownInFull,
  onInfoTap,
  buttonsAfterLabel,
  isIndented,
  labelId,
  controlId,
  isRowTappable,
  children,
}: FormRowProps) {
  const defaultLabelId = useId();
  // Groups the row's elements, so that screen readers announce the label together with buttons that only say "Clear" or
  // "View".
  const groupAttributes =
    children && !labelId && !controlId && !isRowTappable ? { role: "group", "aria-labelledby": defaultLabelId } : {};
  return (
    <>
      <div className={`k-opt ${isIndented ? "k-in" : ""} ${isRowTappable ? "k-whole" : ""}`} {...groupAttributes}>
        <span>
          {controlId ? (
            <label id={labelId} htmlFor={controlId}>
              {label}
            </label>
          ) : (
            <span id={labelId ?? defaultLabelId}>{label}</span>
          )}
          {onInfoTap && (
            <IconButton
              isSmall
              iconSize="s"
              icon={mdiInformationOutline}
              label={typeof label === "string" ? `About "${label}"` : "What is this?"}
              className="k-quiet"
              onTap={onInfoTap}
            />
          )}
          {buttonsAfterLabel}
        </span>
        {children}
      </div>
      {help && (
        <p className={`k-help ${isIndented ? "k-in" : ""}`}>
          {typeof help === "string" && !isHelpShownInFull ? <TextWithMoreButton text={help} /> : help}
        </p>
      )}
    </>
  );
}

interface NavigationRowProps extends Pick<FormRowProps, "help" | "isHelpShownInFull" | "isIndented"> {
  label: string;
  icon?: string;
  /** Only for icons that show a state. Other icons are grey. */
  color?: string;
  disabled?: boolean;
  openPage(): Promise<unknown>;
}

/** A form row that opens another page. */
export function NavigationRow({ label, icon = mdiArrowRight, color, disabled, openPage, ...row }: NavigationRowProps) {
  return (
    <FormRow {...row} label={<span className={disabled ? "k-quiet" : ""}>{label}</span>} isRowTappable>
      <IconButton
        icon={icon}
        color={color}
        label={label}
        disabled={disabled}
        onTap={() => unawaited(openPage, label)}
      />
    </FormRow>
  );
}

type ControlRowProps = Omit<FormRowProps, "children" | "labelId" | "controlId" | "isRowTappable">;

interface SwitchRowProps extends ControlRowProps {
  value: boolean;
  onChange(value: boolean): void;
  disabled?: boolean;
  /** Whether the switch is red while it is on, because the setting then hides something. */
  isRedWhenOn?: boolean;
}

export function SwitchRow({ value, onChange, disabled, isRedWhenOn, ...row }: SwitchRowProps) {
  const id = useId();
  return (
    <FormRow {...row} labelId={id} controlId={`${id}-switch`}>
      <Switch
        id={`${id}-switch`}
        className={isRedWhenOn ? "k-hides" : undefined}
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
