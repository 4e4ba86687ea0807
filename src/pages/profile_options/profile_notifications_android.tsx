import { mdiPencilOutline } from "@mdi/js";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { Fragment, useEffect, useState } from "react";
import { hasPage, type Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { kindSetting, type ProfileNotification } from "../../providers/own_status/profile_notification.ts";
import { analytics } from "../../services/analytics.ts";
import { OpenRow, SelectRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EnergyNerveTriggerDialog } from "./energy_nerve_trigger_dialog.tsx";
import { type Bar, lowest } from "./triggers.ts";

const types = [
  ["notification", "Notification"],
  ["alarm", "Alarm"],
  ["timer", "Timer"],
] as const;

/** In the page's order. */
const labels: Record<ProfileNotification, string> = {
  travel: "Travel",
  energy: "Energy",
  nerve: "Nerve",
  life: "Life",
  hospital: "Hospital",
  jail: "Jail",
  drugs: "Drugs",
  medical: "Medical",
  education: "Education",
  virus: "Virus",
  booster: "Booster",
  rankedWar: "Ranked War",
  raceStart: "Race Start",
};
const events = Object.keys(labels) as ProfileNotification[];

/** What stands under an event: the way to its times. */
const timings: Partial<Record<ProfileNotification, readonly [label: string, page: keyof Pages]>> = {
  travel: ["Travel timings & text", "TravelOptionsAndroid"],
  hospital: ["Hospital notification timings", "HospitalAheadOptions"],
  jail: ["Jail notification timings", "JailAheadOptions"],
  rankedWar: ["Ranked War notification timings", "WarAheadOptions"],
  raceStart: ["Race start notification timings", "RaceStartAheadOptions"],
};

const travelHelp =
  "This option does not apply if you are using the dedicated card for Travel in the Profile section (in that case you'll have direct access to all types of notification methods)";

/** How the player is alerted to each event of the dashboard, and how early. */
function ProfileNotificationsAndroid({ energyMax, nerveMax }: Pages["ProfileNotificationsAndroid"]) {
  useEffect(() => analytics.screen("profile_notifications"), []);
  return (
    <PageFrame title="Notification options">
      <div className="k-form">
        <p style={{ padding: "4px 0 12px" }}>
          Here you can specify your preferred alerting method for each type of event.
        </p>
        {events.map((event) => (
          <Fragment key={event}>
            <Kind event={event} />
            {event === "energy" && <Trigger bar={event} max={energyMax} />}
            {event === "nerve" && <Trigger bar={event} max={nerveMax} />}
            <Timings event={event} />
          </Fragment>
        ))}
      </div>
    </PageFrame>
  );
}

const Kind = observer(({ event }: { event: ProfileNotification }) => {
  const settings = the("SettingsProvider");
  const setting = kindSetting(event);
  return (
    <SelectRow
      label={labels[event]}
      value={settings[setting]}
      options={types}
      onChange={(type) => {
        settings[setting] = type;
      }}
      help={event === "travel" && travelHelp}
    />
  );
});

function Timings({ event }: { event: ProfileNotification }) {
  const [label, page] = timings[event] ?? [];
  if (!label || !page || !hasPage(page)) return null;
  return <OpenRow inner label={label} open={() => the("Navigation").open(page, {} as never)} />;
}

const Trigger = observer(({ bar, max }: { bar: Bar; max: number }) => {
  const settings = the("SettingsProvider");
  const setting = `${bar}NotificationValue` as const;
  const [typing, setTyping] = useState(false);
  /** While the slider moves nothing is stored. */
  const [moving, setMoving] = useState<number | null>(null);
  const min = lowest[bar];
  // The last step ends at the maximum, which need not be a multiple of five.
  const steps = bar === "energy" ? Math.floor((max - min) / 5) : max - min;
  const off = steps < 1;
  const stored = settings[setting];
  const level = moving ?? (stored >= min && stored <= max ? stored : max);
  // Steps that are no whole number may end a hair below one.
  const whole = (value: number) => Math.floor(value + 1e-6);
  const store = (value: number) => {
    setMoving(null);
    settings[setting] = whole(value);
  };
  return (
    <div className="k-opt k-in" style={{ gap: 16 }}>
      <span>Trigger</span>
      <b style={{ minWidth: "3rem", textAlign: "right" }}>
        {bar === "energy" ? "E" : "N"}
        {level}
      </b>
      <Slider
        aria-label={`${labels[bar]} trigger`}
        style={{ width: "45%" }}
        value={level}
        min={min}
        max={off ? min + 1 : max}
        step={off ? 1 : (max - min) / steps}
        disabled={off}
        onChange={(_, value) => setMoving(whole(value as number))}
        onChangeCommitted={(_, value) => store(value as number)}
      />
      <IconButton
        path={mdiPencilOutline}
        label={`Type the ${bar} trigger`}
        disabled={off}
        onTap={() => setTyping(true)}
      />
      {typing && (
        <EnergyNerveTriggerDialog
          currentValue={level}
          minValue={min}
          maxValue={max}
          onSet={store}
          onClose={() => setTyping(false)}
        />
      )}
    </div>
  );
});

export default ProfileNotificationsAndroid;
