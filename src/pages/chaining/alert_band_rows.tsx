import { mdiAlarm, mdiMessageText, mdiVolumeHigh } from "@mdi/js";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../config/registry.ts";
import { type AlertBandName, alertBandNames, maxBandEndSeconds } from "../../providers/chain/alert_bands.ts";
import { colorsAndAlarmByAlertLevel } from "../../providers/chain/alert_level_signals.ts";
import { showChainNotification } from "../../providers/chain/chain_alarms.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";

/** Label, alarm name and color of each alert level. The alarm name is empty for a level without an alarm. */
const alertBandTextsAndColors: Record<AlertBandName, [label: string, alarm: string, color: string]> = {
  green2: ["Green pulse", "", "#4caf50"],
  orange1: ["Orange pulse", "caution", "#ffa726"],
  orange2: ["Orange pulse", "warning", "#ef6c00"],
  red1: ["Red pulse", "caution", "#ef5350"],
  red2: ["Red pulse", "warning", "#c62828"],
};

/** Formats seconds as "02:30". */
export const formatMinutesAndSeconds = (seconds: number) =>
  `${padToTwoDigits((seconds / 60) % 60)}:${padToTwoDigits(seconds % 60)}`;

/** Settings of the chain watcher's alert levels: a switch and a time range for each. */
export const AlertBandRows = observer(() => alertBandNames.map((name) => <AlertBandRow key={name} name={name} />));

const AlertBandRow = observer(({ name }: { name: AlertBandName }) => {
  const { watcherSettings } = the("ChainStatusController");
  const { enabled, min, max } = watcherSettings.alertBands.getBand(name);
  const [pulse, alarm, color] = alertBandTextsAndColors[name];
  const label = alarm ? `${pulse} + ${alarm}` : pulse;
  return (
    <>
      <SwitchRow
        label={
          <span className={`c-band ${enabled ? "" : "k-quiet"}`} style={{ "--c": color } as CSSProperties}>
            {label}
          </span>
        }
        buttonsAfterLabel={alarm && <SampleNotificationAndSoundButtons name={name} label={label} />}
        value={enabled}
        onChange={(on) =>
          watcherSettings.changeBands((bands) => (on ? bands.enableBand(name) : bands.disableBand(name)))
        }
      />
      {enabled && (
        <div className="c-range">
          <Icon path={mdiAlarm} className="k-quiet" />
          <b>{formatMinutesAndSeconds(min)}</b>
          <Slider
            getAriaLabel={(end) => `${label}: ${end === 0 ? "from" : "to"}`}
            getAriaValueText={formatMinutesAndSeconds}
            style={{ color }}
            value={[min, max]}
            max={maxBandEndSeconds}
            step={10}
            disableSwap
            onChange={(_, value) => {
              const [from, to] = value as [number, number];
              watcherSettings.changeBands((bands) => bands.setBandRange(name, from, to));
            }}
          />
          <b>{formatMinutesAndSeconds(max)}</b>
        </div>
      )}
    </>
  );
});

/** Buttons that show a sample notification and play the alarm sound, even if the alert level is off. */
const SampleNotificationAndSoundButtons = observer(({ name, label }: { name: AlertBandName; label: string }) => {
  const { watcherSettings } = the("ChainStatusController");
  const { enabled } = watcherSettings.alertBands.getBand(name);
  const showSampleNotification = () => showChainNotification("CHAIN ALERT!", "XX:XX time remaining!", watcherSettings);
  return (
    <>
      <IconButton
        isSmall
        iconSize="s"
        icon={mdiMessageText}
        label={`Show a notification of ${label}`}
        className={enabled && watcherSettings.notifications ? "c-lit" : ""}
        onTap={() => unawaited(showSampleNotification, "chain notification")}
      />
      <IconButton
        isSmall
        iconSize="s"
        icon={mdiVolumeHigh}
        label={`Play the alarm of ${label}`}
        className={enabled && watcherSettings.sound ? "c-lit" : ""}
        onTap={() => the("AudioController").play(colorsAndAlarmByAlertLevel[name].alarmSoundAndTitle!.soundUrl)}
      />
    </>
  );
});
