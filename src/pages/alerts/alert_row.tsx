import { mdiInformationOutline } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import Switch from "@mui/material/Switch";
import { type ReactNode, useId } from "react";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import { LocalGameLacksAlertWarning } from "../../widgets/notifications/unsupported_alert_warning.tsx";

interface AlertRowContentProps {
  icon: string;
  title: string;
  help?: ReactNode;
  onInfoTap?(): void;
  /** CSS class for the color of the info button. Default: grey. */
  infoButtonColorClass?: "k-green" | "k-orange";
  /** Whether only the real cloud sends this alert. With the local game, the row says that it never arrives. */
  needsRealCloud?: boolean;
  /** Further settings of the alert, shown below its row. */
  children?: ReactNode;
}

interface AlertRowProps extends AlertRowContentProps {
  value: boolean;
  disabled?: boolean;
  /** Whether the alert is being switched on or off. A progress indicator then replaces the switch. */
  isTogglePending?: boolean;
  onChange(on: boolean): void;
}

/** Row with an alert's icon, title, help text and switch. A tap anywhere in the row toggles the switch. */
export function AlertRow({
  icon,
  title,
  help,
  onInfoTap,
  infoButtonColorClass,
  needsRealCloud,
  value,
  disabled,
  isTogglePending,
  onChange,
  children,
}: AlertRowProps) {
  const id = useId();
  return (
    <div className="al-row">
      <label className="al-line" htmlFor={`${id}-switch`}>
        <Icon path={icon} />
        <span>
          <span className="al-title">
            <span id={id}>{title}</span>
            {onInfoTap && (
              <IconButton
                isSmall
                icon={mdiInformationOutline}
                label={`About: ${title}`}
                className={infoButtonColorClass ?? "k-quiet"}
                onTap={onInfoTap}
              />
            )}
          </span>
          {help && (
            <small id={`${id}-help`}>
              {typeof help === "string" ? <TextWithMoreButton text={help} /> : help}
              {needsRealCloud && <LocalGameLacksAlertWarning />}
            </small>
          )}
        </span>
        <Switch
          id={`${id}-switch`}
          checked={value}
          disabled={disabled}
          // Only hides the switch while it is replaced, because removing it would lose the keyboard focus.
          sx={isTogglePending ? { position: "absolute", opacity: 0 } : undefined}
          onChange={(_, on) => !isTogglePending && onChange(on)}
          slotProps={{ input: { "aria-labelledby": id, "aria-describedby": help ? `${id}-help` : undefined } }}
        />
        {isTogglePending && <CircularProgress size={20} aria-labelledby={id} className="al-wait" />}
      </label>
      {children && (
        <div className="al-under" role="group" aria-labelledby={id}>
          {children}
        </div>
      )}
    </div>
  );
}
