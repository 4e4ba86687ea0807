import { mdiAlarm, mdiMessageText, mdiVolumeHigh } from "@mdi/js";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../config/registry.ts";
import { type BandName, bandNames, longestTimeOut } from "../../providers/chain/alert_bands.ts";
import { showChainNotification } from "../../providers/chain/chain_alarms.ts";
import { levelLooks } from "../../providers/chain/watch_levels.ts";
import { two } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";

/** Label, what it sounds like, colour. */
const looks: Record<BandName, [label: string, alarm: string, color: string]> = {
  green2: ["Green pulse", "", "#4caf50"],
  orange1: ["Orange pulse", "caution", "#ffa726"],
  orange2: ["Orange pulse", "warning", "#ef6c00"],
  red1: ["Red pulse", "caution", "#ef5350"],
  red2: ["Red pulse", "warning", "#c62828"],
};

/** "02:30" */
export const minutes = (seconds: number) => `${two((seconds / 60) % 60)}:${two(seconds % 60)}`;

/** The alert bands: what each does, and a slider with its two ends. */
export const BandRows = observer(() => bandNames.map((name) => <BandRow key={name} name={name} />));

const BandRow = observer(({ name }: { name: BandName }) => {
  const { choices } = the("ChainStatusController");
  const { enabled, min, max } = choices.bands.of(name);
  const [pulse, alarm, color] = looks[name];
  const label = alarm ? `${pulse} + ${alarm}` : pulse;
  return (
    <>
      <SwitchRow
        label={
          <span className={`c-band ${enabled ? "" : "k-quiet"}`} style={{ "--c": color } as CSSProperties}>
            {label}
          </span>
        }
        beside={alarm && <Samples name={name} label={label} />}
        value={enabled}
        onChange={(on) => choices.changeBands((bands) => (on ? bands.activate(name) : bands.deactivate(name)))}
      />
      {enabled && (
        <div className="c-range">
          <Icon path={mdiAlarm} className="k-quiet" />
          <b>{minutes(min)}</b>
          <Slider
            getAriaLabel={(end) => `${label}: ${end === 0 ? "from" : "to"}`}
            getAriaValueText={minutes}
            style={{ color }}
            value={[min, max]}
            max={longestTimeOut}
            step={10}
            disableSwap
            onChange={(_, value) => {
              const [from, to] = value as [number, number];
              choices.changeBands((bands) => bands.setRange(name, from, to));
            }}
          />
          <b>{minutes(max)}</b>
        </div>
      )}
    </>
  );
});

/** What the alarm looks and sounds like; they answer whether or not it is on. */
const Samples = observer(({ name, label }: { name: BandName; label: string }) => {
  const { choices } = the("ChainStatusController");
  const { enabled } = choices.bands.of(name);
  const notify = () => showChainNotification("CHAIN ALERT!", "XX:XX time remaining!", choices);
  return (
    <>
      <IconButton
        small
        size="s"
        path={mdiMessageText}
        label={`Show a notification of ${label}`}
        className={enabled && choices.notifications ? "c-lit" : ""}
        onTap={() => unawaited(notify, "chain notification")}
      />
      <IconButton
        small
        size="s"
        path={mdiVolumeHigh}
        label={`Play the alarm of ${label}`}
        className={enabled && choices.sound ? "c-lit" : ""}
        onTap={() => the("AudioController").play(levelLooks[name].alarm!.sound)}
      />
    </>
  );
});
