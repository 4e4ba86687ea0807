/*
 * Builds a settings form with one block per entry of `allProfileNotifications`: a select for the
 * alert type, then a trigger slider for energy and nerve, then a link where the link table has
 * one. The select and slider rows are observers that read from and assign to the settings
 * provider, so an assignment both changes the setting and redraws the row. The slider and its
 * typing dialog end in the same save function. The maxima for energy and nerve arrive as page
 * parameters and don't change with the settings.
 */
import { mdiPencilOutline } from "@mdi/js";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { Fragment, useEffect, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import {
  allProfileNotifications,
  type EventWithAheadTime,
  type ProfileNotification,
  profileNotifications,
} from "../../providers/own_status/profile_notifications.ts";
import { analytics } from "../../services/analytics.ts";
import { NavigationRow, SelectRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EnergyNerveTriggerDialog } from "./energy_nerve_trigger_dialog.tsx";
import { type BarWithTriggerLevel, minTriggerLevels } from "./trigger_levels.ts";

/**
 * `as const` keeps the values as literal types, so that `onChange` hands back one of these three
 * strings instead of a plain string.
 */
const notificationTypeOptions = [
  ["notification", "Notification"],
  ["alarm", "Alarm"],
  ["timer", "Timer"],
] as const;

/** Returns the event's name with capital letters, e.g. "Ranked War". */
const getEventLabel = (event: ProfileNotification) =>
  profileNotifications[event].eventName.replace(/\b[a-z]/g, (letter) => letter.toUpperCase());

/**
 * `keyof Pages` makes a link to a page name that isn't declared a compile error.
 */
type PageLink = readonly [label: string, page: keyof Pages];

/** Link below an event to the page with its notification times. */
const notificationTimePageLinks: Partial<Record<ProfileNotification, PageLink>> & Record<EventWithAheadTime, PageLink> =
  {
    travel: ["Travel timings & text", "TravelOptionsAndroid"],
    hospital: ["Hospital notification timings", "HospitalAheadOptions"],
    jail: ["Jail notification timings", "JailAheadOptions"],
    rankedWar: ["Ranked War notification timings", "WarAheadOptions"],
    raceStart: ["Race start notification timings", "RaceStartAheadOptions"],
  };

const travelNotificationHelp =
  "This option does not apply if you are using the dedicated card for Travel in the Profile section (in that case you'll have direct access to all types of notification methods)";

/** Settings for notifications about the dashboard's events: their type and when they go off. */
function ProfileNotificationsAndroid({ energyMax, nerveMax }: Pages["ProfileNotificationsAndroid"]) {
  // The empty dependency list logs the view once per mount, not on each render.
  useEffect(() => analytics.logScreenView("profile_notifications"), []);
  return (
    <PageFrame title="Notification options">
      <div className="k-form">
        <p style={{ padding: "4px 0 12px" }}>
          Here you can specify your preferred alerting method for each type of event.
        </p>
        {allProfileNotifications.map((event) => (
          <Fragment key={event}>
            <NotificationTypeRow event={event} />
            {event === "energy" && <TriggerLevelRow bar={event} max={energyMax} />}
            {event === "nerve" && <TriggerLevelRow bar={event} max={nerveMax} />}
            <NotificationTimesLink event={event} />
          </Fragment>
        ))}
      </div>
    </PageFrame>
  );
}

const NotificationTypeRow = observer(({ event }: { event: ProfileNotification }) => {
  const settings = the("SettingsProvider");
  // The key is looked up per event, which lets one component edit a different setting for each
  // row.
  const settingKey = profileNotifications[event].notificationTypeSetting;
  return (
    <SelectRow
      label={getEventLabel(event)}
      value={settings[settingKey]}
      options={notificationTypeOptions}
      onChange={(type) => {
        settings[settingKey] = type;
      }}
      help={event === "travel" && travelNotificationHelp}
    />
  );
});

function NotificationTimesLink({ event }: { event: ProfileNotification }) {
  // Events without a link, such as booster, fall back to an empty array, so both parts are
  // undefined and nothing is drawn.
  const [label, page] = notificationTimePageLinks[event] ?? [];
  if (!label || !page) return null;
  // `page` is a union of names here, so the compiler can't tie it to one parameter type, hence the
  // cast. Pages added to the link table must therefore work with an empty parameter object.
  return <NavigationRow isIndented label={label} openPage={() => the("Navigation").openPage(page, {} as never)} />;
}

const TriggerLevelRow = observer(({ bar, max }: { bar: BarWithTriggerLevel; max: number }) => {
  const settings = the("SettingsProvider");
  // `as const` keeps the key as a literal type such as "energyNotificationValue". With a plain
  // string the settings object could not be indexed in a typed way.
  const settingKey = `${bar}NotificationValue` as const;
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  /** The slider's value while it is being moved. Saved only when the user lets go. */
  const [sliderValue, setSliderValue] = useState<number | null>(null);
  const minLevel = minTriggerLevels[bar];
  // Steps of five for energy. The step size is adjusted so that the last step ends exactly at the maximum.
  const sliderSteps = bar === "energy" ? Math.floor((max - minLevel) / 5) : max - minLevel;
  // With a minimum of 10 and a maximum of 152, energy gets floor(142 / 5) = 28 steps of about
  // 5.07. A maximum of 12 gives 0 steps and a maximum of 0 gives -2, and in both cases there is
  // nothing to choose.
  const isSliderDisabled = sliderSteps < 1;
  const savedLevel = settings[settingKey];
  // The value being dragged wins over the saved one. A saved level outside the range is shown as
  // the maximum, but it stays stored until the user sets a new one.
  const displayedLevel = sliderValue ?? (savedLevel >= minLevel && savedLevel <= max ? savedLevel : max);
  // Corrects rounding errors: a fractional step may end slightly below a whole number.
  const roundDown = (value: number) => Math.floor(value + 1e-6);
  // Serves both the released slider and the dialog. A slider value of 14.9999999 is saved as 15.
  const saveLevel = (value: number) => {
    // Without this reset the last dragged value would keep hiding the saved level, even after a
    // new one was typed in the dialog.
    setSliderValue(null);
    settings[settingKey] = roundDown(value);
  };
  // A disabled slider gets a dummy range of one step, because the real maximum may lie below the
  // minimum and dividing by zero steps gives no usable step size.
  return (
    <div className="k-opt k-in" style={{ gap: 16 }}>
      <span>Trigger</span>
      <b style={{ minWidth: "3rem", textAlign: "right" }}>
        {bar === "energy" ? "E" : "N"}
        {displayedLevel}
      </b>
      <Slider
        aria-label={`${getEventLabel(bar)} trigger`}
        style={{ width: "45%" }}
        value={displayedLevel}
        min={minLevel}
        max={isSliderDisabled ? minLevel + 1 : max}
        step={isSliderDisabled ? 1 : (max - minLevel) / sliderSteps}
        disabled={isSliderDisabled}
        onChange={(_, value) => setSliderValue(roundDown(value as number))}
        onChangeCommitted={(_, value) => saveLevel(value as number)}
      />
      <IconButton
        icon={mdiPencilOutline}
        label={`Type the ${bar} trigger`}
        disabled={isSliderDisabled}
        onTap={() => setIsDialogOpen(true)}
      />
      {isDialogOpen && (
        <EnergyNerveTriggerDialog
          currentValue={displayedLevel}
          minValue={minLevel}
          maxValue={max}
          onSet={saveLevel}
          onClose={() => setIsDialogOpen(false)}
        />
      )}
    </div>
  );
});

export default ProfileNotificationsAndroid;
