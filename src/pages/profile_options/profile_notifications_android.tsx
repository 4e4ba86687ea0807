import { mdiPencilOutline } from "@mdi/js";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { Fragment, useEffect, useState } from "react";
import { hasPage, type Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { OpenRow, SelectRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { Loading } from "../../widgets/common/states.tsx";
import type { ProfileNotification } from "../profile/profile_notification.ts";
import { EnergyNerveTriggerDialog } from "./energy_nerve_trigger_dialog.tsx";
import { type Bar, eventNames, events, lowest, ProfileNotificationsState } from "./profile_notifications_state.ts";

const types = [
  ["0", "Notification"],
  ["1", "Alarm"],
  ["2", "Timer"],
] as const;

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
const ProfileNotificationsAndroid = observer(
  ({ callback, energyMax, nerveMax }: Pages["ProfileNotificationsAndroid"]) => {
    const [state] = useState(() => new ProfileNotificationsState({ energy: energyMax, nerve: nerveMax }));
    useEffect(() => analytics.screen("profile_notifications"), []);
    // However the page is left, the dashboard has to follow.
    useEffect(() => callback, [callback]);
    return (
      <PageFrame title="Notification options">
        {state.restored ? (
          <div className="k-form">
            <p style={{ padding: "4px 0 12px" }}>
              Here you can specify your preferred alerting method for each type of event.
            </p>
            {eventNames.map((event) => (
              <Event key={event} event={event} state={state} />
            ))}
          </div>
        ) : (
          <Loading />
        )}
      </PageFrame>
    );
  },
);

type StateProps = { state: ProfileNotificationsState };

const Event = observer(({ event, state }: StateProps & { event: ProfileNotification }) => {
  const [label, page] = timings[event] ?? [];
  return (
    <Fragment>
      <SelectRow
        label={events[event][0]}
        value={state.types[event]}
        options={types}
        onChange={(type) => state.changeType(event, type)}
        help={event === "travel" && travelHelp}
      />
      {(event === "energy" || event === "nerve") && <Trigger bar={event} state={state} />}
      {label && page && hasPage(page) && (
        <OpenRow inner label={label} open={() => the("Navigation").open(page, {} as never)} />
      )}
    </Fragment>
  );
});

const Trigger = observer(({ bar, state }: StateProps & { bar: Bar }) => {
  const [typing, setTyping] = useState(false);
  const [min, max] = [lowest[bar], state.max[bar]];
  // The last step ends at the maximum, which need not be a multiple of five.
  const steps = bar === "energy" ? Math.floor((max - min) / 5) : max - min;
  const off = steps < 1;
  const level = state.triggers[bar];
  return (
    <div className="k-opt k-in" style={{ gap: 16 }}>
      <span>Trigger</span>
      <b style={{ minWidth: "3rem", textAlign: "right" }}>
        {bar === "energy" ? "E" : "N"}
        {level}
      </b>
      <Slider
        aria-label={`${events[bar][0]} trigger`}
        style={{ width: "45%" }}
        value={level}
        min={min}
        max={off ? min + 1 : max}
        step={off ? 1 : (max - min) / steps}
        disabled={off}
        onChange={(_, value) => state.moveTrigger(bar, value as number)}
        onChangeCommitted={(_, value) => state.setTrigger(bar, value as number)}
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
          onSet={(value) => state.setTrigger(bar, value)}
          onClose={() => setTyping(false)}
        />
      )}
    </div>
  );
});

export default ProfileNotificationsAndroid;
