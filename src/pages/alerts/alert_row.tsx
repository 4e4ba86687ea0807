import { mdiInformationOutline } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import Switch from "@mui/material/Switch";
import { type ReactNode, useId } from "react";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { LongText } from "../../widgets/common/long_text.tsx";
import { NeverSent } from "../../widgets/notifications/never_sent.tsx";

interface LineProps {
  icon: string;
  title: string;
  help?: ReactNode;
  onInfo?(): void;
  /** Of the info button, where it tells a state. */
  infoTone?: "k-green" | "k-orange";
  /** The local game has nobody who sends it. */
  needsCloud?: boolean;
  /** What belongs to it. */
  children?: ReactNode;
}

interface RowProps extends LineProps {
  value: boolean;
  disabled?: boolean;
  /** It is being switched, and nobody knows yet whether that works. */
  isSwitching?: boolean;
  onChange(on: boolean): void;
}

/** An alert: icon, title over help, switch. A tap anywhere switches it. */
export function AlertRow({
  icon,
  title,
  help,
  onInfo,
  infoTone,
  needsCloud,
  value,
  disabled,
  isSwitching,
  onChange,
  children,
}: RowProps) {
  const id = useId();
  return (
    <div className="al-row">
      <label className="al-line" htmlFor={`${id}-switch`}>
        <Icon path={icon} />
        <span>
          <span className="al-title">
            <span id={id}>{title}</span>
            {onInfo && (
              <IconButton
                small
                path={mdiInformationOutline}
                label={`About: ${title}`}
                className={infoTone ?? "k-quiet"}
                onTap={onInfo}
              />
            )}
          </span>
          {help && (
            <small id={`${id}-help`}>
              {typeof help === "string" ? <LongText text={help} /> : help}
              {needsCloud && <NeverSent />}
            </small>
          )}
        </span>
        <Switch
          id={`${id}-switch`}
          checked={value}
          disabled={disabled}
          // Out of sight it stays where it is: the keyboard may be on it.
          sx={isSwitching ? { position: "absolute", opacity: 0 } : undefined}
          onChange={(_, on) => !isSwitching && onChange(on)}
          slotProps={{ input: { "aria-labelledby": id, "aria-describedby": help ? `${id}-help` : undefined } }}
        />
        {isSwitching && <CircularProgress size={20} aria-labelledby={id} className="al-wait" />}
      </label>
      {children && (
        <div className="al-under" role="group" aria-labelledby={id}>
          {children}
        </div>
      )}
    </div>
  );
}
